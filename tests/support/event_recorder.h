// Records the events that the interface would hear, for as long as it lives.
//
//     EventRecorder events;
//     start_something();
//     EXPECT_EQ(events.next("mpv", "preview"), R"({"id":1,"ok":true})");
#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <string>

#include "host/event_sink.h"

namespace qv::test {

class EventRecorder {
public:
    EventRecorder() { host::set_event_sink(sink_); }
    ~EventRecorder() { host::set_event_sink(nullptr); }
    EventRecorder(const EventRecorder&) = delete;
    EventRecorder& operator=(const EventRecorder&) = delete;

    // Takes the oldest such event and returns its payload as JSON text; "no event" when none comes in time.
    std::string next(std::string_view module, std::string_view event,
                     std::chrono::milliseconds timeout = std::chrono::seconds(30)) {
        std::unique_lock lock(sink_->mutex);
        auto& events = sink_->events;
        const auto find = [&] {
            return std::ranges::find_if(
                events, [&](const Event& each) { return each.module == module && each.name == event; });
        };
        if (!sink_->arrived.wait_for(lock, timeout, [&] { return find() != events.end(); }))
            return "no event";
        const auto found = find();
        std::string payload = std::move(found->payload);
        events.erase(found);
        return payload;
    }

    // How many events have not been taken.
    std::size_t waiting() const {
        const std::scoped_lock lock(sink_->mutex);
        return sink_->events.size();
    }

private:
    struct Event {
        std::string module;
        std::string name;
        std::string payload;
    };

    struct Sink final : host::EventSink {
        void emit(std::string_view module, std::string_view event, Json payload) override {
            const std::scoped_lock lock(mutex);
            events.push_back({std::string(module), std::string(event), write_json(payload)});
            arrived.notify_all();
        }

        std::mutex mutex;
        std::condition_variable arrived;
        std::deque<Event> events;
    };

    std::shared_ptr<Sink> sink_ = std::make_shared<Sink>();
};

}  // namespace qv::test
