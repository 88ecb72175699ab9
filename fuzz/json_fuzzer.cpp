// What was read and written reads back as the same value, and counting the values in the text agrees with
// reading them.
#include <algorithm>

#include "base/json.h"
#include "base/json_size.h"
#include "fuzz/fuzz_target.h"

namespace {

// An empty array or object counts twice.
std::size_t values_in(const qv::Json& value) {
    std::size_t inside = 0;
    if (value.is_array()) {
        for (const qv::Json& item : value.array()) inside += values_in(item);
    } else if (value.is_object()) {
        for (const qv::JsonMember& member : value.object()) inside += values_in(member.value);
    } else {
        return 1;
    }
    return 1 + std::max<std::size_t>(inside, 1);
}

}  // namespace

void qv::fuzz::run(std::string_view input) {
    const std::size_t counted = count_json_values(input);
    const auto value = parse_json(input);
    if (!value) return;
    QV_ASSERT(counted >= values_in(*value));  // more where a key is repeated
    QV_ASSERT(count_json_values(write_json(*value)) == values_in(*value));
    QV_ASSERT(parse_json(write_json(*value)).value() == *value);
    QV_ASSERT(parse_json(write_json_pretty(*value)).value() == *value);
}
