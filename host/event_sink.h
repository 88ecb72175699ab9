// Where emit_module_event delivers. At most one receiver stands here at a time: the running host.
#pragma once

#include <functional>
#include <memory>
#include <string_view>

#include "base/json.h"

namespace qv::host {

class EventSink {
public:
    virtual ~EventSink() = default;
    // Any thread; never waits.
    virtual void emit(std::string_view module, std::string_view event, Json payload) = 0;
    // See when_storage_is_saved. A sink without a storage never calls it.
    virtual void when_saved(std::move_only_function<void()> /*saved*/) {}
};

// Makes `sink` the receiver, or with nullptr leaves none. An emission under way may still reach the old one.
void set_event_sink(std::shared_ptr<EventSink> sink);

}  // namespace qv::host
