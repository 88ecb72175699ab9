#include "src/plugins/disk/state.h"

#include <algorithm>

#include "base/digest.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/random.h"
#include "src/plugins/disk/primitives.h"

namespace qv {

template <>
struct JsonForm<plugins::Record> {
    using Record = plugins::Record;
    static constexpr JsonField fields[] = {
        json_field<&Record::enabled>("enabled", json_may_miss),
        json_field<&Record::approved>("approved", json_may_miss),
        json_field<&Record::hosts>("hosts", json_may_miss),
        json_field<&Record::user_hosts>("userHosts", json_may_miss),
        json_field<&Record::media_hosts>("mediaHosts", json_may_miss),
        json_field<&Record::permissions>("permissions", json_may_miss),
        json_field<&Record::level>("level", json_may_miss),
        json_field<&Record::source>("source"),
        json_field<&Record::origins>("origins", json_may_miss),
        json_field<&Record::addresses>("addresses", json_may_miss),
        json_field<&Record::pins>("pins", json_may_miss),
        json_field<&Record::secrets>("secrets", json_may_miss),
        json_field<&Record::vault>("vault", json_may_miss),
    };
    static constexpr JsonRecordView view{"Record", fields, false};

    static bool read(JsonReader& reader, const Json& from, Record& to) {
        return read_json_record(reader, from, &to, view);
    }
    static Json write(const Record& record) { return write_json_record(&record, view); }
};

template <>
struct JsonForm<plugins::Leaving> {
    using Leaving = plugins::Leaving;
    static constexpr JsonField fields[] = {
        json_field<&Leaving::generation>("generation", json_may_miss),
        json_field<&Leaving::secrets>("secrets", json_may_miss),
        json_field<&Leaving::vault>("vault", json_may_miss),
    };
    static constexpr JsonRecordView view{"Leaving", fields, false};

    // Earlier versions wrote the names of the secrets alone.
    static bool read(JsonReader& reader, const Json& from, Leaving& to) {
        const bool fits = from.is_array() ? JsonForm<std::vector<std::string>>::read(reader, from, to.secrets)
                                          : read_json_record(reader, from, &to, view);
        return fits || reader.fault("data did not match any variant of untagged enum LeavingOnDisk");
    }
    static Json write(const Leaving& leaving) { return write_json_record(&leaving, view); }
};

}  // namespace qv

namespace qv::plugins {
namespace {

constexpr std::uint32_t state_format = 1;

struct StateFile {
    std::uint32_t format = 0;
    Records plugins;
    std::map<std::string, Leaving> leaving;

    static constexpr JsonField json[] = {
        json_field<&StateFile::format>("format", json_may_miss),
        json_field<&StateFile::plugins>("plugins", json_may_miss),
        json_field<&StateFile::leaving>("leaving", json_may_miss),
    };
};

std::filesystem::path copy_of(const std::filesystem::path& file) { return file.native() + ".copy"; }

}  // namespace

bool Record::holds(Permission permission) const { return std::ranges::count(permissions, permission) > 0; }

std::optional<std::filesystem::path> Record::developer_folder() const {
    if (!source || !std::holds_alternative<DevSource>(*source)) return std::nullopt;
    return std::get<DevSource>(*source).path;
}

const Record* find_record(const Records& plugins, const std::string& id) {
    const auto found = plugins.find(id);
    return found == plugins.end() ? nullptr : &found->second;
}

Result<State> read_state(const Json& value) {
    const Json* format = value.find("format");
    if (format != nullptr && format->as_u64() > state_format) {
        return fail("a later format", ErrorKind::unsupported);
    }
    QV_TRY(StateFile file, from_json<StateFile>(value));
    return State{std::move(file.plugins), std::move(file.leaving)};
}

std::string write_state(const State& state) {
    return write_json_pretty(to_json(StateFile{state_format, state.plugins, state.leaving}));
}

Result<State> load_plugins_state(const std::filesystem::path& file, BrokenFile broken) {
    QV_TRY(const auto text, with_context(read_file_with_retry(file), "reading the plugins' state"));
    if (!text) return State();

    const auto value = parse_json(*text);
    if (!value) {
        QV_TRY(State saved, load_plugins_state(copy_of(file), BrokenFile::leave));
        if (broken == BrokenFile::leave) return saved;
        platform::log_line("[plugins] the state was not readable and {}: {}",
                           saved.plugins.empty() ? "begins empty" : "is taken from its copy",
                           value.error().message());
        QV_TRY(with_context(write_file_atomically(file.native() + ".broken", *text),
                            "the plugins' state is broken and could not be put aside"));
        QV_TRY(serialize_plugins_state(saved, file));
        return saved;
    }

    auto state = read_state(*value);
    if (state) return state;
    if (state.error().kind() != ErrorKind::unsupported) {
        platform::log_line("[plugins] the state is not one this version reads, and is left as it is: {}",
                           state.error().message());
    }
    return fail(
        "the plugins' state was written by a later version of the player; plugins stay off in this one, and "
        "nothing of theirs is changed");
}

Result<> serialize_plugins_state(const State& state, const std::filesystem::path& file) {
    const std::string text = write_state(state);
    // The copy first: it must never bring back what the viewer has withdrawn.
    for (const auto& path : {copy_of(file), file}) {
        QV_TRY(with_context(write_file_atomically(path, text), "saving the plugins' state"));
    }
    return {};
}

Result<> renew_state_copy(const State& state, const std::filesystem::path& file) {
    const std::string text = write_state(state);
    const bool is_needed = platform::path_exists(file);
    if (!is_needed || read_file_with_retry(copy_of(file)).value_or(std::nullopt) == text) return {};
    return write_file_atomically(copy_of(file), text);
}

std::string record_fingerprint(const Record* record) {
    if (record == nullptr) return "none";
    Record without_secrets = *record;
    without_secrets.secrets.clear();
    return hex(sha256(write_json(to_json(without_secrets))));
}

std::uint64_t random_nonzero() {
    return std::max<std::uint64_t>(platform::random_number<std::uint64_t>(), 1);
}

}  // namespace qv::plugins
