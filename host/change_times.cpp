#include "host/change_times.h"

#include <cstdint>
#include <utility>

#include <fmt/core.h>

#include "base/digest.h"
#include "base/json_members.h"
#include "platform/machine.h"

namespace qv::host {
namespace {

constexpr const char* member_name = "changed";

std::string hash_of(std::string_view key) { return fmt::format("{:016x}", SipHash13().update(key).finish()); }

Json to_json(ChangeTimes::Time time) { return std::int64_t{time.time_since_epoch().count()}; }

ChangeTimes::Time to_time(const Json& json) {
    const ChangeTimes::Time time(ChangeTimes::Time::duration(json.as_i64().value_or(0)));
    return time <= platform::Clock::now() ? time : ChangeTimes::Time();
}

}  // namespace

ChangeTimes::ChangeTimes(const JsonObject& members) {
    const Json* known = members.find(member_name);
    if (!known || member_text(*known, "boot") != platform::boot_id()) return;
    rewritten = to_time(member(*known, "rewritten"));
    const Json& keys = member(*known, "keys");
    if (!keys.is_object()) return;
    for (const JsonMember& key : keys.object()) times_[key.key] = to_time(key.value);
}

void ChangeTimes::put_into(JsonObject& members) const {
    JsonObject keys;
    for (const auto& [hash, time] : times_) keys.append(hash, to_json(time));
    members.set(member_name, JsonObject{{"boot", platform::boot_id()},
                                        {"rewritten", to_json(rewritten)},
                                        {"keys", std::move(keys)}});
}

ChangeTimes::Time ChangeTimes::of(std::string_view key) const {
    const auto found = times_.find(hash_of(key));
    return found == times_.end() ? Time() : found->second;
}

void ChangeTimes::set(std::string_view key, Time time) { times_[hash_of(key)] = time; }

}  // namespace qv::host
