#include "host/event_sink.h"

#include <mutex>

#include "host/module.h"

namespace qv::host {
namespace {

struct Current {
    std::mutex mutex;
    std::shared_ptr<EventSink> sink;
};
// Other threads go on sending events while the process ends, so this is never destroyed.
Current& current() {
    static auto& current = *new Current;
    return current;
}

std::shared_ptr<EventSink> current_sink() {
    const std::scoped_lock lock(current().mutex);
    return current().sink;
}

}  // namespace

void set_event_sink(std::shared_ptr<EventSink> sink) {
    const std::scoped_lock lock(current().mutex);
    current().sink.swap(sink);
}

void emit_module_event(std::string_view module, std::string_view event, Json payload) {
    if (const auto sink = current_sink()) sink->emit(module, event, std::move(payload));
}

void when_events_are_heard(std::move_only_function<void()> heard) {
    if (const auto sink = current_sink()) sink->when_heard(std::move(heard));
}

void when_storage_is_saved(std::move_only_function<void()> saved) {
    if (const auto sink = current_sink()) sink->when_saved(std::move(saved));
}

void record_with_turn(std::string name, Json record) {
    if (const auto sink = current_sink()) sink->record_with_turn(std::move(name), std::move(record));
}

std::stop_token closing_token() {
    const auto sink = current_sink();
    return sink ? sink->closing_token() : std::stop_token();
}

}  // namespace qv::host
