#include <fcntl.h>
#include <xcb/shm.h>

#include <algorithm>
#include <map>
#include <span>
#include <string>

#include "platform/linux/painter.h"
#include "platform/linux/swap_chain.h"
#include "platform/linux/x11.h"
#include "platform/log.h"
#include "platform/raster.h"

namespace qv::platform {

const char* const hdr10_to_srgb = R"(
vec3 to_srgb(vec3 colour) {
    vec3 power = pow(clamp(colour, 0.0, 1.0), vec3(1.0 / 78.84375));
    vec3 light = pow(max(power - 0.8359375, 0.0) / (18.8515625 - 18.6875 * power), vec3(1.0 / 0.1593017578125));
    light = mat3(1.660491, -0.124550, -0.018151, -0.587641, 1.132900, -0.100579, -0.072850, -0.008349, 1.118730) *
            light * (10000.0 / 203.0);
    light = clamp(light, 0.0, 1.0);
    return mix(12.92 * light, 1.055 * pow(light, vec3(1.0 / 2.4)) - 0.055, step(0.0031308, light));
}
)";

namespace {

constexpr std::uint32_t opaque_black = 0xff000000U;

std::size_t row_bytes(Size size) { return static_cast<std::size_t>(size.width) * sizeof(std::uint32_t); }

PixelView view(const SharedPixels& pixels) {
    return {pixels.row(0), static_cast<std::size_t>(pixels.size().width), pixels.size()};
}

class MemoryPainter final : public Painter {
public:
    static Result<std::unique_ptr<Painter>> create(xcb_window_t window, CanvasMemory& canvas) {
        x11::Connection connection(xcb_connect(nullptr, nullptr));
        const x11::Reply<xcb_get_geometry_reply_t> geometry(
            xcb_get_geometry_reply(connection.get(), xcb_get_geometry(connection.get(), window), nullptr));
        if (!geometry) return fail("the display is gone", ErrorKind::closed);
        if (geometry->depth != 24 && geometry->depth != 32)
            return fail("the display does not take 8 bits a channel", ErrorKind::unsupported);
        return std::unique_ptr<Painter>(
            new MemoryPainter(std::move(connection), window, geometry->depth, canvas));
    }

    Result<bool> show(const std::vector<Quad>& quads, Size size) override {
        if (quads.empty()) {
            QV_TRY(clear(size));
            return true;
        }
        // A picture that alone fills the window needs no painting.
        if (const auto swap_chain = swap_chain_that_fills(quads, size)) {
            if (const auto reading =
                    LinuxSwapChain::read(std::static_pointer_cast<LinuxSwapChain>(swap_chain))) {
                if (const auto pixels = pixels_of(swap_chain, *reading)) {
                    QV_TRY(put(*pixels, size));
                    canvas_.release_if_idle();
                    return true;
                }
            }
        }
        QV_TRY(const auto canvas, canvas_.reserve(size));
        paint_all(quads, {canvas->row(0), static_cast<std::size_t>(size.width), size});
        QV_TRY(put(canvas, size));
        return true;
    }

    Result<std::optional<Picture>> picture(const std::vector<Quad>& quads, Size size) override {
        const auto count = static_cast<std::size_t>(size.width) * static_cast<std::size_t>(size.height);
        std::vector<std::uint32_t> words(count);
        paint_all(quads, {words.data(), static_cast<std::size_t>(size.width), size});
        const auto bytes = std::as_bytes(std::span(words));
        return Picture{size, PixelFormat::bgra8, {bytes.begin(), bytes.end()}};
    }

private:
    // What was last read of a drawn swap chain.
    struct Read {
        std::weak_ptr<SwapChain> swap_chain;
        std::uint64_t number = 0;
        std::shared_ptr<SharedPixels> pixels;
    };
    struct Segment {
        std::weak_ptr<SharedPixels> pixels;
        xcb_shm_seg_t id = 0;
    };

    MemoryPainter(x11::Connection connection, xcb_window_t window, std::uint8_t depth, CanvasMemory& canvas)
        : connection_(std::move(connection)),
          window_(window),
          depth_(depth),
          context_(xcb_generate_id(connection_.get())),
          canvas_(canvas) {
        xcb_create_gc(connection_.get(), context_, window_, XCB_GC_FOREGROUND, &opaque_black);
        // To ask for the version of an extension that the display lacks would end the connection.
        const auto* extension = xcb_get_extension_data(connection_.get(), &xcb_shm_id);
        if (extension == nullptr || extension->present == 0) return;
        const x11::Reply<xcb_shm_query_version_reply_t> version(xcb_shm_query_version_reply(
            connection_.get(), xcb_shm_query_version(connection_.get()), nullptr));
        // Passing the memory's file needs the extension's second edition.
        shares_memory_ = version && (version->major_version > 1 || version->minor_version >= 2);
    }

    void paint_all(const std::vector<Quad>& quads, const PixelView& target) {
        if (quads.empty() || !quads[0].opaque() || quads[0].seen.size() != target.size)
            for (int y = 0; y < target.size.height; ++y)
                std::fill_n(target.row(y), target.size.width, opaque_black);
        for (const Quad& quad : quads) {
            const auto* swap_chain = std::get_if<std::shared_ptr<SwapChain>>(&quad.content);
            if (!swap_chain) {
                paint(target, quad, {});
            } else if (auto reading =
                           LinuxSwapChain::read(std::static_pointer_cast<LinuxSwapChain>(*swap_chain))) {
                // One picture that cannot be had leaves its place as it is and the others on the screen.
                if (const auto pixels = pixels_of(*swap_chain, *reading)) {
                    paint(target, quad, view(**pixels));
                } else {
                    log_warn("window", "{}", pixels.error().message());
                }
            }
        }
    }

    Result<std::shared_ptr<SharedPixels>> pixels_of(const std::shared_ptr<SwapChain>& swap_chain,
                                                    const LinuxSwapChain::Reading& reading) {
        if (reading.memory()) return reading.memory();
        std::erase_if(reads_, [](const auto& entry) { return entry.second.swap_chain.expired(); });
        Read& read = reads_[swap_chain.get()];
        if (read.pixels && read.number == reading.number()) return read.pixels;
        auto pixels =
            read_texture(static_cast<const LinuxSwapChain&>(*swap_chain), reading, std::move(read.pixels));
        if (!pixels) {
            reads_.erase(swap_chain.get());
            return with_context(std::move(pixels), "reading a picture");
        }
        read = {swap_chain, reading.number(), *pixels};
        return pixels;
    }

    Result<std::shared_ptr<SharedPixels>> read_texture(const LinuxSwapChain& swap_chain,
                                                       const LinuxSwapChain::Reading& reading,
                                                       std::shared_ptr<SharedPixels> pixels) {
        if (!reader_ || reader_->group() != swap_chain.group()) {
            srgb_.reset();
            converted_.reset();
            QV_TRY(reader_, gl::GlDevice::create());
        }
        if (reader_->group() != swap_chain.group())
            return fail("the graphics card was reset", ErrorKind::closed);
        QV_TRY(auto use, reader_->use());
        if (!pixels) {
            QV_TRY(pixels, SharedPixels::create(swap_chain.size()));
        }
        if (reading.drawn()) reading.drawn()->wait_on_card();
        const Texture* texture = reading.texture().get();
        if (swap_chain.colours() == ColourSpace::hdr10) {
            if (!srgb_) {
                QV_TRY(srgb_, reader_->compile(std::string(hdr10_to_srgb) + R"(
uniform sampler2D input0;
out vec4 result;
void main() { result = vec4(to_srgb(texelFetch(input0, ivec2(gl_FragCoord.xy), 0).rgb), 1.0); })"));
            }
            if (!converted_ || converted_->size() != swap_chain.size()) {
                QV_TRY(converted_, reader_->create_texture(swap_chain.size(), PixelFormat::bgra8));
            }
            QV_TRY(reader_->draw(*srgb_, *converted_, {texture}, {}));
            texture = converted_.get();
        }
        QV_TRY(reader_->read_into(*texture, PixelFormat::bgra8, pixels->data()));
        return pixels;
    }

    // Black is the context's foreground. A window that shows only this and whole pictures needs no canvas.
    Result<> clear(Size size) {
        const xcb_rectangle_t all{0, 0, static_cast<std::uint16_t>(size.width),
                                  static_cast<std::uint16_t>(size.height)};
        xcb_poly_fill_rectangle(connection_.get(), window_, context_, 1, &all);
        return wait_for_display();
    }

    // Copies a picture whose rows follow each other without gaps into the window, and returns when the
    // display has read it.
    Result<> put(const std::shared_ptr<SharedPixels>& pixels, Size size) {
        xcb_connection_t* const connection = connection_.get();
        const auto width = static_cast<std::uint16_t>(size.width);
        const auto height = static_cast<std::uint16_t>(size.height);
        if (const xcb_shm_seg_t segment = segment_of(pixels); segment != 0) {
            xcb_shm_put_image(connection, window_, context_, width, height, 0, 0, width, height, 0, 0, depth_,
                              XCB_IMAGE_FORMAT_Z_PIXMAP, 0, segment, 0);
        } else {
            // The display is on another machine: the rows travel, as many at once as it takes.
            const std::size_t max_bytes = xcb_get_maximum_request_length(connection) * std::size_t{4} - 64;
            const int rows = std::max(static_cast<int>(max_bytes / row_bytes(size)), 1);
            for (int y = 0; y < height; y += rows) {
                const int count = std::min(rows, height - y);
                xcb_put_image(connection, XCB_IMAGE_FORMAT_Z_PIXMAP, window_, context_, width,
                              static_cast<std::uint16_t>(count), 0, static_cast<std::int16_t>(y), 0, depth_,
                              static_cast<std::uint32_t>(row_bytes(size) * static_cast<std::size_t>(count)),
                              reinterpret_cast<const std::uint8_t*>(pixels->data()) +
                                  row_bytes(size) * static_cast<std::size_t>(y));
            }
        }
        return wait_for_display();
    }

    // The display works in order, so any answer says that it is done.
    Result<> wait_for_display() {
        xcb_connection_t* const connection = connection_.get();
        const x11::Reply<xcb_get_input_focus_reply_t> done(
            xcb_get_input_focus_reply(connection, xcb_get_input_focus(connection), nullptr));
        while (x11::Event event{xcb_poll_for_event(connection)}) {  // errors about a window that is gone
        }
        if (!done) return fail("the display is gone", ErrorKind::closed);
        return {};
    }

    // The display's number for the memory; 0 when it cannot see it.
    xcb_shm_seg_t segment_of(const std::shared_ptr<SharedPixels>& pixels) {
        if (!shares_memory_) return 0;
        std::erase_if(segments_, [&](const Segment& segment) {
            if (!segment.pixels.expired()) return false;
            xcb_shm_detach(connection_.get(), segment.id);
            return true;
        });
        for (const Segment& segment : segments_)
            if (segment.pixels.lock() == pixels) return segment.id;
        Descriptor file(uninterrupted([&] { return fcntl(pixels->file().get(), F_DUPFD_CLOEXEC, 0); }));
        if (!file) return 0;
        const xcb_shm_seg_t id = xcb_generate_id(connection_.get());
        const auto cookie = xcb_shm_attach_fd_checked(connection_.get(), id, file.release(), 1);
        if (const x11::Reply<xcb_generic_error_t> error(xcb_request_check(connection_.get(), cookie));
            error) {
            shares_memory_ = false;
            return 0;
        }
        segments_.push_back({pixels, id});
        return id;
    }

    const x11::Connection connection_;
    const xcb_window_t window_;
    const std::uint8_t depth_;
    const xcb_gcontext_t context_;
    bool shares_memory_ = false;
    std::vector<Segment> segments_;
    CanvasMemory& canvas_;
    std::map<const SwapChain*, Read> reads_;
    std::unique_ptr<gl::GlDevice> reader_;
    std::shared_ptr<Shader> srgb_;
    std::shared_ptr<Texture> converted_;
};

}  // namespace

Result<std::unique_ptr<Painter>> make_memory_painter(std::uint32_t window, CanvasMemory& canvas) {
    return MemoryPainter::create(window, canvas);
}

}  // namespace qv::platform
