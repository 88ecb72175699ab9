// The picture and its covers in the window's tree of visuals. PictureLayer holds the lock, and commits.
#pragma once

#include <array>
#include <memory>
#include <optional>

#include "host/window.h"
#include "platform/composition.h"
#include "src/windows/layer/placement.h"

namespace qv::windows {

class PictureVisuals {
public:
    // The site has a composition.
    explicit PictureVisuals(const host::LayerSite& site) : site_(site) {}

    // Makes the tree show the swap chain as placed. Whether anything changed.
    bool update(const Placement& placement, const PictureShape& shape,
                const std::shared_ptr<platform::SwapChain>& swap_chain);

private:
    // All that decides how the picture looks.
    struct Look {
        std::shared_ptr<platform::SwapChain> swap_chain;
        platform::Rect box;
        PictureTransform transform;
        std::uint32_t glide = 0;
        bool covers = false;
        bool operator==(const Look&) const = default;
    };
    // The values keep running in whatever visual they are given to.
    struct Motion {
        std::uint32_t glide = 0;
        platform::Size swap_chain;  // which the transform was made for
        std::array<platform::Value, 4> transform;
        platform::Clip clip;
    };

    static Motion at_rest(const Look& look);
    static Motion along(const Glide& glide, const PictureShape& shape, platform::Size swap_chain);
    std::shared_ptr<platform::Visual> build(const Look& look, const Motion& motion) const;
    void hang_up(const std::optional<Look>& look);
    bool update_ground(std::optional<platform::Colour> colour);
    platform::Visual& parent(bool cover) const { return cover && site_.cover ? *site_.cover : *site_.parent; }

    const host::LayerSite site_;
    std::optional<Look> look_;
    std::optional<Motion> motion_;
    std::shared_ptr<platform::Visual> picture_;
    std::optional<platform::Colour> ground_colour_;
    std::shared_ptr<platform::Visual> ground_;
};

}  // namespace qv::windows
