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

}  // namespace

void set_event_sink(std::shared_ptr<EventSink> sink) {
    const std::scoped_lock lock(current().mutex);
    current().sink.swap(sink);
}

void emit_module_event(std::string_view module, std::string_view event, Json payload) {
    std::shared_ptr<EventSink> sink;
    {
        const std::scoped_lock lock(current().mutex);
        sink = current().sink;
    }
    if (sink) sink->emit(module, event, std::move(payload));
}

}  // namespace qv::host
