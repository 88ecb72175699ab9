// What was read and written reads back as the same value.
#include "base/json.h"
#include "fuzz/fuzz_target.h"

void qv::fuzz::run(std::string_view input) {
    const auto value = parse_json(input);
    if (!value) return;
    QV_ASSERT(parse_json(write_json(*value)).value() == *value);
    QV_ASSERT(parse_json(write_json_pretty(*value)).value() == *value);
}
