// Movements that begin fast and come to rest gently, for the picture's way into fullscreen and back.
//
//     visual->set_offset(make_ease_out_animation(0.3, 0, 100), 40);     // platform/composition.h
#pragma once

#include <array>
#include <cstddef>
#include <optional>

#include "platform/composition.h"

namespace qv::windows {

platform::Animation make_ease_out_animation(double seconds, float from, float to);

// A rectangle's way from one place to another. Its four numbers move apart from each other, each by an
// animation of its own.
struct BoxGlide {
    // A place on the way, reached when `share` of it is done, between 0 and 1.
    struct Middle {
        std::array<float, 4> box{};
        double share = 0.5;
    };

    std::array<float, 4> start{};
    std::array<float, 4> end{};
    double seconds = 0;
    std::optional<Middle> middle;
};

platform::Animation make_split_ease_out_animation(const BoxGlide& glide, std::size_t component);

}  // namespace qv::windows
