#include "src/windows/preview/preview_layer.h"

#include <GL/glcorearb.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>

#include "src/windows/preview/preview_log.h"

namespace qv::windows {

namespace {

using platform::now_ms;
using platform::Picture;
using platform::PixelFormat;
using platform::SwapChain;

class HostLayer : public host::Layer {
public:
    explicit HostLayer(std::shared_ptr<PreviewLayer> layer) : layer_(std::move(layer)) {}

    void attach(const host::LayerSite& site) override { layer_->attach(site); }
    void place(const std::optional<host::Place>& place, double) override { layer_->place(place); }
    void frame(const platform::ShownFrame&) override {}

private:
    const std::shared_ptr<PreviewLayer> layer_;
};

std::size_t row_bytes(const Picture& picture) {
    return static_cast<std::size_t>(picture.size.width) * bytes_per_pixel(picture.format);
}

void copy_to_canvas(platform::GraphicsDevice& device, const platform::Texture& texture,
                    const platform::Canvas& canvas) {
    const auto bind = reinterpret_cast<PFNGLBINDFRAMEBUFFERPROC>(device.function("glBindFramebuffer"));
    const auto blit = reinterpret_cast<PFNGLBLITFRAMEBUFFERPROC>(device.function("glBlitFramebuffer"));
    const auto [width, height] = canvas.size;
    const int top = canvas.upside_down ? height : 0;
    bind(GL_READ_FRAMEBUFFER, device.framebuffer(texture));
    bind(GL_DRAW_FRAMEBUFFER, canvas.framebuffer);
    blit(0, 0, width, height, 0, top, width, height - top, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    bind(GL_FRAMEBUFFER, 0);
}

std::string rectangle_text(const std::optional<host::Place>& place) {
    if (!place) return "None";
    const auto text = [](double value) { return shortest_decimal_with_point(value); };
    return fmt::format("Some(({}, {}, {}, {}))", text(place->x), text(place->y), text(place->width),
                       text(place->height));
}

}  // namespace

std::unique_ptr<host::Layer> PreviewLayer::host_layer(std::shared_ptr<PreviewLayer> layer) {
    return std::make_unique<HostLayer>(std::move(layer));
}

void PreviewLayer::attach(const host::LayerSite& site) {
    const std::scoped_lock lock(mutex_);
    site_ = site;
    visual_ = site.composition ? site.composition->create_visual() : nullptr;
    trace_preview("t={:.0f}ms attach {}: visuals made {}", now_ms(), ++attaches_, visual_ != nullptr);
    if (visual_) site.parent->add(visual_);
    update_visual();
}

void PreviewLayer::place(const std::optional<host::Place>& place) {
    const std::scoped_lock lock(mutex_);
    const platform::Size size = swap_chain_ ? swap_chain_->size() : platform::Size();
    trace_preview("t={:.0f}ms place {}: {} (frame {}x{})", now_ms(), ++places_, rectangle_text(place),
                  size.width, size.height);
    place_ = place;
    update_visual();
}

void PreviewLayer::release_when_hidden() {
    const std::scoped_lock lock(mutex_);
    release_pending_ = true;
    update_visual();
}

void PreviewLayer::update_visual() {
    if (release_pending_ && !place_) {
        release_pending_ = false;
        if (std::exchange(swap_chain_, nullptr)) trace_preview("t={:.0f}ms layer chain released", now_ms());
    }
    if (!visual_) return;
    if (!place_ || !swap_chain_) return visual_->set_content({});
    const platform::Size size = swap_chain_->size();
    visual_->set_content(swap_chain_);
    visual_->set_offset(place_->x, place_->y);
    visual_->set_scale(place_->width / size.width, place_->height / size.height);
}

void PreviewLayer::note_asked(PreviewTicket ticket) {
    const std::scoped_lock lock(mutex_);
    asked_ = std::max(asked_, ticket.number);
    if (ticket.exact) asked_exact_ = std::max(asked_exact_, ticket.number);
}

void PreviewLayer::present_frame(const Picture& picture) {
    const std::scoped_lock lock(mutex_);
    last_present_ = {};
    if (asked_ > asked_exact_) return;
    release_pending_ = false;
    last_present_ = present(picture);
    if (!last_present_) log_preview("the layer: {}", last_present_.error().message());
}

Result<> PreviewLayer::last_present() const {
    const std::scoped_lock lock(mutex_);
    return last_present_;
}

bool PreviewLayer::is_superseded(PreviewTicket cell) const {
    const std::scoped_lock lock(mutex_);
    return superseded(cell);
}

bool PreviewLayer::superseded(PreviewTicket cell) const {
    return (!cell.exact && cell.number < asked_exact_) || cell.number < newest_cell_;
}

Result<> PreviewLayer::present_cell(const Picture& picture, PreviewTicket ticket) {
    const std::scoped_lock lock(mutex_);
    if (superseded(ticket)) return {};
    newest_cell_ = ticket.number;
    auto presented = present(picture);
    if (!presented) log_preview("the layer, a cell: {}", presented.error().message());
    return presented;
}

Result<> PreviewLayer::present(const Picture& picture) {
    if (picture.size.empty()) return fail("an empty frame");
    const bool hdr = picture.format == PixelFormat::rgb10a2;
    auto filled = hdr ? present_as_hdr(picture) : present_in_memory(picture);
    if (!filled) {
        if (hdr && filled.error().kind() == ErrorKind::closed) {  // the card is lost, and its pictures
            swap_chain_.reset();
            update_visual();
            device_.reset();
        }
        return fail(filled.error());
    }
    if (*filled == swap_chain_) return {};
    trace_preview("t={:.0f}ms layer chain {}x{} {}", now_ms(), picture.size.width, picture.size.height,
                  hdr ? "R10G10B10A2, HDR10" : "R8G8B8A8, sRGB (8-bit)");
    swap_chain_ = *std::move(filled);
    update_visual();
    if (site_.composition) site_.composition->commit();
    return {};
}

bool PreviewLayer::swap_chain_fits(const Picture& picture) const {
    return swap_chain_ && swap_chain_->size() == picture.size && swap_chain_->format() == picture.format;
}

Result<std::shared_ptr<SwapChain>> PreviewLayer::present_in_memory(const Picture& picture) {
    QV_TRY(auto swap_chain, swap_chain_fits(picture) ? swap_chain_ : SwapChain::in_memory(picture.size));
    QV_TRY(const auto canvas, with_context(swap_chain->begin(), "GetBuffer"));
    const std::size_t row = row_bytes(picture);
    for (std::size_t y = 0; y < static_cast<std::size_t>(picture.size.height); ++y)
        std::memcpy(&canvas.pixels[y * canvas.stride], &picture.pixels[y * row], row);
    QV_TRY(with_context(swap_chain->present(), "Present"));
    return swap_chain;
}

Result<std::shared_ptr<SwapChain>> PreviewLayer::present_as_hdr(const Picture& picture) {
    if (!device_) {
        QV_TRY(device_, platform::GraphicsDevice::create());
    }
    QV_TRY(const auto use, device_->use());
    QV_TRY(auto swap_chain,
           swap_chain_fits(picture)
               ? swap_chain_
               : SwapChain::drawn(*device_, picture.size, picture.format, platform::ColourSpace::hdr10));
    QV_TRY(const auto texture, device_->create_texture(picture.size, picture.format));
    QV_TRY(device_->upload(*texture, picture.pixels, row_bytes(picture)));
    QV_TRY(const auto canvas, with_context(swap_chain->begin(), "GetBuffer"));
    copy_to_canvas(*device_, *texture, canvas);
    QV_TRY(with_context(swap_chain->present(), "Present"));
    return swap_chain;
}

}  // namespace qv::windows
