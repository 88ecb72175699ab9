// The answer of "castStatus", which other kinds of receiver share.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json_record.h"

namespace qv::cast {

// As it is made, it stands for no receiver.
struct StatusAnswer {
    std::string state = "idle";
    std::optional<std::string> error;
    std::optional<double> time = 0;  // nothing when it is not finite
    double duration = 0;
    double volume = 0;
    bool muted = false;
    bool volume_known = false;
    bool volume_fixed = false;
    std::uint64_t fetches = 0;
    std::optional<std::string> device;

    static constexpr JsonField json[] = {
        json_field<&StatusAnswer::state>("state"),
        json_field<&StatusAnswer::error>("error"),
        json_field<&StatusAnswer::time>("time"),
        json_field<&StatusAnswer::duration>("duration"),
        json_field<&StatusAnswer::volume>("volume"),
        json_field<&StatusAnswer::muted>("muted"),
        json_field<&StatusAnswer::volume_known>("volume_known"),
        json_field<&StatusAnswer::volume_fixed>("volume_fixed"),
        json_field<&StatusAnswer::fetches>("fetches"),
        json_field<&StatusAnswer::device>("device"),
    };
};

}  // namespace qv::cast
