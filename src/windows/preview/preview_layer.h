// Shows the newest preview in the element "preview": an exact frame, or a thumbnail's cell as HDR.
//
// The host cuts, rounds, fades and hides the element; this only scales the picture to its place. A picture
// that comes before the first placing shows with it. Any thread.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>

#include "base/result.h"
#include "host/window.h"
#include "platform/composition.h"
#include "platform/graphics.h"

namespace qv::windows {

// A request of the interface. Its numbers rise.
struct PreviewTicket {
    std::uint64_t number = 0;
    bool exact = false;
};

class PreviewLayer {
public:
    // For host::Window::provide_layer.
    static std::unique_ptr<host::Layer> host_layer(std::shared_ptr<PreviewLayer> layer);
    void attach(const host::LayerSite& site);
    void place(const std::optional<host::Place>& place);

    void note_asked(PreviewTicket ticket);

    // Pictures are bgra8 for sRGB or rgb10a2 for HDR10. After a failure the old one stays.

    // Shows nothing while the newest request is not for an exact frame.
    void present_frame(const platform::Picture& picture);
    // How the last `present_frame` went.
    Result<> last_present() const;
    // Succeeds without showing a cell that a newer request has superseded.
    Result<> present_cell(const platform::Picture& picture, PreviewTicket ticket);
    bool is_superseded(PreviewTicket cell) const;

    // Lets go of the picture as soon as the element is hidden, unless another frame comes first.
    void release_when_hidden();

private:
    // With mutex_ held.
    bool superseded(PreviewTicket cell) const;
    Result<> present(const platform::Picture& picture);
    Result<std::shared_ptr<platform::SwapChain>> present_in_memory(const platform::Picture& picture);
    Result<std::shared_ptr<platform::SwapChain>> present_as_hdr(const platform::Picture& picture);
    bool swap_chain_fits(const platform::Picture& picture) const;
    void update_visual();

    mutable std::mutex mutex_;  // held while a picture is copied; taken before the device
    std::uint64_t asked_ = 0;
    std::uint64_t asked_exact_ = 0;
    std::uint64_t newest_cell_ = 0;
    Result<> last_present_;

    std::unique_ptr<platform::GraphicsDevice> device_;  // for HDR alone
    std::shared_ptr<platform::SwapChain> swap_chain_;
    bool release_pending_ = false;

    host::LayerSite site_;
    std::shared_ptr<platform::Visual> visual_;
    std::optional<host::Place> place_;
    unsigned attaches_ = 0;
    unsigned places_ = 0;
};

}  // namespace qv::windows
