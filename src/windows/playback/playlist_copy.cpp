#include "src/windows/playback/playlist_copy.h"

#include <chrono>
#include <cstddef>
#include <utility>

#include "src/windows/playback/own_observers.h"
#include "src/windows/playback/player_state.h"

namespace qv::windows {

namespace {

constexpr std::size_t short_list = 10'000;  // bytes: some 80 films, written within 0.1 ms
constexpr double without_end = -1;

}  // namespace

PlaylistFollower::PlaylistFollower(const CoreTask& task) : task_(task) {
    if (const auto held = task.lease.hold()) task.player.playlist.kept_.set({});  // it was another core's
    task.mpv.lib().mpv_observe_property(task.mpv.handle(), playlist_change_observer, "playlist",
                                        MPV_FORMAT_NONE);
}

double PlaylistFollower::follow() {
    if (is_observed_ || !has_changed_) return without_end;
    if (!rest_.passed()) return std::chrono::duration<double>(rest_.remaining()).count();
    if (const auto held = task_.lease.hold())
        task_.player.playlist.kept_.with([](auto& kept) { kept.is_followed = !kept.is_loading; });
    task_.mpv.lib().mpv_observe_property(task_.mpv.handle(), playlist_text_observer, "playlist",
                                         MPV_FORMAT_STRING);
    is_observed_ = true;
    has_changed_ = false;
    return without_end;
}

bool PlaylistFollower::take(const mpv_event& event) {
    if (event.reply_userdata == playlist_change_observer) return has_changed_ = true;
    if (event.reply_userdata != playlist_text_observer) return false;
    const auto& playlist = *static_cast<mpv_event_property*>(event.data);
    std::string text = playlist.format == MPV_FORMAT_STRING ? *static_cast<char**>(playlist.data) : "";
    const std::size_t size = text.size();
    auto held = task_.lease.hold();
    if (!held) return true;
    const bool is_current = task_.player.playlist.kept_.with([&](auto& kept) {
        if (kept.is_followed) kept.text = std::move(text);
        return kept.is_followed;
    });
    held.unlock();
    if (is_current && size < short_list) return true;
    if (!is_current) has_changed_ = true;
    task_.mpv.lib().mpv_unobserve_property(task_.mpv.handle(), playlist_text_observer);
    is_observed_ = false;
    rest_ = std::chrono::microseconds(size / 5);  // mpv writes over 50 bytes in one
    return true;
}

void PlaylistFollower::pause() {
    if (!std::exchange(is_observed_, false)) return;
    task_.mpv.lib().mpv_unobserve_property(task_.mpv.handle(), playlist_text_observer);
    has_changed_ = true;
}

}  // namespace qv::windows
