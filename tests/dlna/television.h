// A renderer that plays: it keeps a film's place and state, and takes its time like a real one.
//
//     Television television({.buffer_time = 700ms});
//     device.answer_with("/av", [&](const std::string& request) { return television.answer(request); });
//     …
//     television.press_stop();  // on its remote control
#pragma once

#include <fmt/core.h>

#include <chrono>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

#include "base/numbers.h"
#include "src/dlna/renderer/metadata.h"
#include "tests/support/stand_in_service.h"

namespace qv::test {

class Television {
    using Clock = std::chrono::steady_clock;
    using Milliseconds = std::chrono::milliseconds;

public:
    struct Manners {
        // Behind a Play or a Seek: then it refuses controls, and says STOPPED.
        Milliseconds buffer_time{0};
        // Instead of 0:00:00 alone.
        bool tells_times = true;
        // Until it obeys a Play, also behind a Stop.
        Milliseconds play_delay{0};
    };
    explicit Television(Manners manners) : manners_(manners) {}

    std::string answer(const std::string& request) {
        const auto is = [&](const char* action) { return request.contains(std::string("#") + action + '"'); };
        if (is("Play")) std::this_thread::sleep_for(manners_.play_delay);
        const std::scoped_lock lock(mutex_);
        const std::string now = transport();
        const bool is_open = now == "PLAYING" || now == "PAUSED_PLAYBACK";
        if ((is("Seek") && !is_open) || (is("Pause") && now != "PLAYING"))
            return http_answer(500, "<e><errorCode>701</errorCode></e>");
        if (is("Stop") || is("SetAVTransportURI")) go_on("STOPPED", 0);
        if (is("SetAVTransportURI")) {
            const std::size_t film = request.find("<CurrentURI>") + 12;
            film_ = request.substr(film, request.find('<', film) - film);
        }
        if (is("Pause")) go_on("PAUSED_PLAYBACK", place());
        if (is("Play") && now != "PLAYING")
            go_on("PLAYING", place(), is_open ? Milliseconds(0) : manners_.buffer_time);
        if (is("Seek")) {
            const std::size_t target = request.find("<Target>") + 8;
            go_on(state_, *dlna::parse_upnp_time(request.substr(target, 7)), manners_.buffer_time);
        }
        return http_answer(200, fmt::format("<e><CurrentTransportState>{}</CurrentTransportState>"
                                            "<TrackURI>{}</TrackURI>"
                                            "<TrackDuration>{}</TrackDuration><RelTime>{}</RelTime></e>",
                                            transport(), film_, manners_.tells_times ? "0:10:00" : "0:00:00",
                                            dlna::upnp_time(manners_.tells_times ? place() : 0)));
    }

    void press_stop() {
        const std::scoped_lock lock(mutex_);
        go_on("STOPPED", 0);
    }

    // As another player does.
    void play_film(std::string url) {
        const std::scoped_lock lock(mutex_);
        film_ = std::move(url);
        go_on("PLAYING", 0);
    }

    // "PLAYING 100", to the last ten seconds.
    std::string shown() {
        const std::scoped_lock lock(mutex_);
        return fmt::format("{} {}", transport(), to_integer<int>(place() / 10) * 10);
    }

private:
    std::string transport() const { return Clock::now() < ready_ ? "STOPPED" : state_; }
    double place() const {
        if (state_ != "PLAYING" || Clock::now() < ready_) return place_;
        return place_ + std::chrono::duration<double>(Clock::now() - ready_).count();
    }
    void go_on(std::string state, double place, Milliseconds pause = Milliseconds(0)) {
        state_ = std::move(state);
        place_ = place;
        ready_ = Clock::now() + pause;
    }

    const Manners manners_;
    std::mutex mutex_;
    std::string state_ = "STOPPED";
    double place_ = 0;
    std::string film_;
    Clock::time_point ready_;
};

}  // namespace qv::test
