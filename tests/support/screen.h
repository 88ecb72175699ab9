// What stands on a display (DISPLAY), seen from outside of the program that draws there.
//
//     Screen screen;
//     const auto window = screen.wait_for_window();
//     const platform::Picture picture = screen.picture(window);
//
// Link PkgConfig::WINDOWS. Everything that fails throws.
#pragma once

#include <xcb/xcb.h>

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string_view>
#include <thread>
#include <vector>

#include "platform/clock.h"
#include "platform/graphics.h"

namespace qv::test {

class Screen {
    template <class Reply, class Cookie>
    auto answer(Reply reply, Cookie cookie) const {
        auto* const got = reply(connection_, cookie, nullptr);
        return std::unique_ptr<std::remove_pointer_t<decltype(got)>, decltype(&std::free)>(got, &std::free);
    }

    void set_property(xcb_window_t window, std::string_view name, std::vector<std::uint32_t> values) const {
        const auto size = static_cast<std::uint16_t>(name.size());
        const auto atom = answer(xcb_intern_atom_reply, xcb_intern_atom(connection_, 0, size, name.data()));
        xcb_change_property(connection_, XCB_PROP_MODE_REPLACE, window, atom->atom, XCB_ATOM_CARDINAL, 32,
                            static_cast<std::uint32_t>(values.size()), values.data());
    }

public:
    Screen() : connection_(xcb_connect(nullptr, nullptr)) {
        if (xcb_connection_has_error(connection_) != 0) throw std::runtime_error("no display");
        root_ = xcb_setup_roots_iterator(xcb_get_setup(connection_)).data->root;
    }
    ~Screen() { xcb_disconnect(connection_); }
    Screen(const Screen&) = delete;
    Screen& operator=(const Screen&) = delete;

    xcb_window_t root() const { return root_; }

    // The one program's window, once it can be seen.
    xcb_window_t wait_for_window(platform::Deadline deadline = std::chrono::seconds(30)) const {
        for (; !deadline.passed(); std::this_thread::sleep_for(std::chrono::milliseconds(2)))
            if (const auto window = find_window()) return *window;
        throw std::runtime_error("no window appears");
    }

    // The outermost window that is large enough for a picture and can be seen.
    std::optional<xcb_window_t> find_window() const {
        const auto tree = answer(xcb_query_tree_reply, xcb_query_tree(connection_, root_));
        for (int i = 0; tree && i < xcb_query_tree_children_length(tree.get()); ++i) {
            const xcb_window_t window = xcb_query_tree_children(tree.get())[i];
            const auto looks =
                answer(xcb_get_window_attributes_reply, xcb_get_window_attributes(connection_, window));
            const auto place = answer(xcb_get_geometry_reply, xcb_get_geometry(connection_, window));
            if (looks && place && looks->map_state == XCB_MAP_STATE_VIEWABLE && place->width > 100)
                return window;
        }
        return std::nullopt;
    }

    platform::Rect place_of(xcb_window_t window) const {
        const auto place = answer(xcb_get_geometry_reply, xcb_get_geometry(connection_, window));
        if (!place) throw std::runtime_error("the window is gone");
        return {place->x, place->y, place->width, place->height};
    }
    // As the viewer does with the window's border.
    void resize(xcb_window_t window, platform::Size size) const {
        const std::uint32_t values[] = {static_cast<std::uint32_t>(size.width),
                                        static_cast<std::uint32_t>(size.height)};
        xcb_configure_window(connection_, window, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, values);
        xcb_flush(connection_);
    }

    // From now on programs see a desktop, which does no more than the next two.
    void become_desktop() const {
        const xcb_window_t sign = xcb_generate_id(connection_);
        xcb_create_window(connection_, 0, sign, root_, -1, -1, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY, 0, 0,
                          nullptr);
        set_property(sign, "_NET_SUPPORTING_WM_CHECK", {sign});
        set_property(root_, "_NET_SUPPORTING_WM_CHECK", {sign});
        xcb_flush(connection_);
    }
    void minimise(xcb_window_t window) const {
        set_property(window, "WM_STATE", {3, 0});
        xcb_unmap_window(connection_, window);
        xcb_flush(connection_);
    }
    void restore(xcb_window_t window) const {
        xcb_map_window(connection_, window);
        set_property(window, "WM_STATE", {1, 0});
        xcb_flush(connection_);
    }

    // The colour (0xRRGGBB) that lies behind all windows.
    void paint_ground(std::uint32_t colour) const {
        xcb_change_window_attributes(connection_, root_, XCB_CW_BACK_PIXEL, &colour);
        xcb_clear_area(connection_, 0, root_, 0, 0, 0, 0);
        xcb_flush(connection_);
    }

    // A region of the window as it stands on the display; without one all of it.
    platform::Picture picture(xcb_window_t window, std::optional<platform::Rect> region = {}) const {
        const platform::Rect place = place_of(window);
        const platform::Rect area = region.value_or(platform::Rect{0, 0, place.width, place.height});
        const auto image = answer(
            xcb_get_image_reply,
            xcb_get_image(connection_, XCB_IMAGE_FORMAT_Z_PIXMAP, window, static_cast<std::int16_t>(area.x),
                          static_cast<std::int16_t>(area.y), static_cast<std::uint16_t>(area.width),
                          static_cast<std::uint16_t>(area.height), ~0U));
        if (!image && place_of(window) != place) return picture(window, region);  // it was just resized
        if (!image) throw std::runtime_error("the window cannot be read");
        const auto* bytes = reinterpret_cast<const std::byte*>(xcb_get_image_data(image.get()));
        return {area.size(),
                platform::PixelFormat::bgra8,
                {bytes, bytes + xcb_get_image_data_length(image.get())}};
    }
    // 0xRRGGBB
    std::uint32_t colour(xcb_window_t window, platform::Point at) const {
        const platform::Picture pixel = picture(window, platform::Rect{at.x, at.y, 1, 1});
        return std::to_integer<std::uint32_t>(pixel.pixels[2]) << 16U |
               std::to_integer<std::uint32_t>(pixel.pixels[1]) << 8U |
               std::to_integer<std::uint32_t>(pixel.pixels[0]);
    }

private:
    xcb_connection_t* const connection_;
    xcb_window_t root_ = 0;
};

}  // namespace qv::test
