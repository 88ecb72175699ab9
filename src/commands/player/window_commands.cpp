#include "src/commands/player/window_commands.h"

#include <charconv>
#include <chrono>
#include <optional>
#include <string>

#include "platform/environment.h"
#include "src/windows/backdrop/glass_settings.h"
#include "src/windows/effects/screen_edges.h"
#include "src/windows/effects/window_effects.h"
#include "src/windows/rz/pointer_tests.h"

namespace qv::commands {
namespace {

using Player = std::shared_ptr<windows::PlayerState>;
using std::chrono::milliseconds;
using windows::Placement;

host::Window& window_of(const Player& player) { return player->effects->window(); }
platform::WindowState state_of(const Player& player) { return window_of(player).window().state(); }
std::optional<platform::Display> display_of(const Player& player) {
    return window_of(player).system().displays().nearest(state_of(player).frame);
}

void add_fullscreen_commands(Commands& commands, const Player& player) {
    const auto length = [player] { return windows::fs_animation_length(player->route).count(); };
    const auto target = [player] { return player->layer.placement().requests.target(); };
    const auto animating = [player] {
        return player->layer.placement().fs_animation_busy(platform::Clock::now());
    };
    commands.implement("mpv", "fsAnimMs", length);
    commands.implement("mpv", "fsQueued", [length] { return length() != 0; });
    commands.implement("mpv", "fsAnimBusy", animating);
    commands.implement("mpv", "fsBusy", [target, animating] { return target() || animating(); });
    commands.implement("mpv", "fsTarget", target);
    commands.implement("mpv", "fsWanted", [target](bool on) { return target() == on; });
    commands.implement("mpv", "fsRequest", [player](bool on, bool actual) {
        return player->layer.change(
            [&](Placement& placement, auto) { return std::string(placement.requests.request(on, actual)); });
    });
    commands.implement("mpv", "fsNext", [player](bool actual) {
        return player->layer.change(
            [&](Placement& placement, auto) { return std::string(placement.requests.next(actual)); });
    });
    commands.implement("mpv", "fsAnimEnter", [player](std::uint32_t ms) {
        return player->effects->glide().record_fs_enter(milliseconds(ms));
    });
    commands.implement("mpv", "fsAnimExit", [player](std::uint32_t ms) {
        return player->effects->glide().start_fs_exit(milliseconds(ms));
    });
    commands.implement("mpv", "fsDirect", [player](bool on) {
        player->layer.change([on](Placement& placement, auto now) { placement.note_fs_direct(on, now); });
    });
    commands.implement("mpv", "fsLaidOut",
                       [player](double unit) { player->effects->glide().set_laid_out(unit); });
}

void add_morph_commands(Commands& commands, const Player& player) {
    commands.implement("mpv", "miniMorph",
                       [player](double x, double y, double width, double height, bool corner, double pad,
                                double ms, bool grow) {
                           const windows::MorphRequest request{x, y, width, height, corner, pad, ms, grow};
                           if (player->route != windows::OutputRoute::ux_layer)
                               return std::optional<host::Place>();
                           // A window that has closed starts none.
                           return window_of(player)
                               .system()
                               .call([&] { return player->effects->morph().start_mini_morph(request); })
                               .value_or(std::nullopt);
                       });
    commands.implement("mpv", "morphEase", [player](std::string kind) {
        window_of(player).system().post([player, kind] { player->effects->morph().set_next_ease(kind); });
    });
    commands.implement("mpv", "miniMorphBusy", [player] { return player->effects->morph().busy(); });
}

// "#rrggbb"
std::optional<platform::Colour> parse_colour(std::string_view text) {
    if (text.size() != 7 || text.front() != '#') return std::nullopt;
    std::uint32_t rgb = 0;
    if (std::from_chars(text.data() + 1, text.data() + text.size(), rgb, 16).ptr != text.data() + text.size())
        return std::nullopt;
    const auto channel = [rgb](unsigned shift) { return static_cast<float>(rgb >> shift & 0xffU) / 255; };
    return platform::Colour{channel(16), channel(8), channel(0)};
}

std::string variable_text(std::string_view name) { return platform::environment_text(name).value_or(""); }

void add_glass_commands(Commands& commands, const Player& player) {
    commands.implement("mpv", "glass", windows::read_glass_mode_env);
    commands.implement("mpv", "glassDrive", [] { return variable_text("QVUI_GLASS_DRIVE"); });
    commands.implement("mpv", "glassCycle", [] { return variable_text("QVUI_GLASS_CYCLE"); });
    commands.implement("mpv", "glassEnv", [](std::string name) {
        return name.starts_with("QVUI_GLASS_") || name.starts_with("QVUI_ONBOARDING") ? variable_text(name)
                                                                                      : "";
    });
    commands.implement("mpv", "glassStrip", [player](std::uint32_t css) {
        if (player->glass_strip_css.exchange(css) != css) player->render_signal.notify(windows::Redraw::yes);
    });
    commands.implement("mpv", "popupMaterial", [](bool) {});  // the host has no popups
    commands.implement("mpv", "pictureCovered", [player](bool on, std::string, double, std::string ground) {
        if (player->route != windows::OutputRoute::ux_layer) return;
        const auto colour = on ? parse_colour(ground) : std::nullopt;
        player->layer.change(
            [&](Placement& placement, auto now) { placement.ground_cover.set_colour(colour, now); });
    });
}

Json window_border(const platform::WindowState& state) {
    if (state.minimised || state.maximised) return {};
    return JsonObject{{"width", state.frame.width - state.client.width},
                      {"height", state.frame.height - state.client.height}};
}

void add_place_commands(Commands& commands, const Player& player) {
    commands.implement("mpv", "windowBorder", [player] { return window_border(state_of(player)); });
    commands.implement("mpv", "windowPlace", [player](double x, double y) {
        if (player->effects->morph().busy()) return;
        const platform::WindowState state = state_of(player);
        const double scale = windows::desktop_scale(state);
        const platform::Rect frame{windows::to_pixels(x, scale), windows::to_pixels(y, scale),
                                   state.frame.width, state.frame.height};
        window_of(player).window().set_client(windows::client_inside(frame, state));
    });
    commands.implement("mpv", "windowRole", [player](std::string role) {
        window_of(player).window().set_controls(role != "tab", role != "tab" && role != "mini");
    });
    commands.implement("mpv", "screenEdges", [player]() -> std::optional<windows::ScreenEdges> {
        const auto display = display_of(player);
        if (!display) return std::nullopt;
        return windows::screen_edges(*display, window_of(player).system().displays().list());
    });
}

void add_pointer_commands(Commands& commands, const Player& player) {
    commands.implement("mpv", "primaryButtonDown",
                       [player] { return window_of(player).system().primary_button_down(); });
    commands.implement("mpv", "doubleClickTime",
                       [player] { return window_of(player).system().double_click_time().count(); });
    commands.implement("mpv", "pointerRefresh", [player] {
        const windows::SyntheticPointer& pointer = player->effects->pointer();
        auto position = pointer.read_pointer_override();
        if (!position) position = window_of(player).window().pointer();
        if (!position) return;
        const auto point = pointer.on_desktop(*position);
        // A move without the button would end a pull at the window's edge.
        if (window_of(player).system().primary_button_down()) {
            pointer.drag(point);
        } else {
            pointer.move(point);
        }
    });
    commands.implement("mpv", "testPointer",
                       [player](std::int32_t kind, double x, double y, std::string tag) {
                           return windows::test_pointer(player->effects->pointer(), kind, x, y, tag);
                       });
}

void add_display_commands(Commands& commands, const Player& player) {
    commands.implement("mpv", "hdrStatus", [player]() -> Json {
        const auto display = display_of(player);
        if (!display || !display->colour.known) return {};
        return JsonObject{{"supported", display->colour.hdr}, {"enabled", display->colour.hdr}};
    });
    // No driver of this system offers an upscaler of its own for video.
    commands.implement("mpv", "systemUpscalers", [] {
        return JsonObject{{"rtx", false}, {"rtxHdr", false}, {"intel", false}};
    });
    commands.implement("mpv", "systemUpscalersActive", [] {
        return JsonObject{{"rtx", nullptr}, {"rtxHdr", nullptr}, {"rtxHdrPeak", nullptr}};
    });
}

}  // namespace

void add_window_commands(Commands& commands, const Player& player) {
    add_fullscreen_commands(commands, player);
    add_morph_commands(commands, player);
    add_glass_commands(commands, player);
    add_place_commands(commands, player);
    add_pointer_commands(commands, player);
    add_display_commands(commands, player);
}

}  // namespace qv::commands
