// Where emit_module_event delivers. At most one receiver stands here at a time: the running host.
#pragma once

#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/json.h"

namespace qv::host {

class EventSink {
public:
    virtual ~EventSink() = default;
    // Any thread; never waits.
    virtual void emit(std::string_view module, std::string_view event, Json payload) = 0;
    // See when_events_are_heard below. A sink without a script never calls it.
    virtual void when_heard(std::move_only_function<void()> /*heard*/) {}
    // See when_storage_is_saved. A sink without a storage never calls it.
    virtual void when_saved(std::move_only_function<void()> /*saved*/) {}
    // See the functions of the same names below.
    virtual void record_with_turn(std::string /*name*/, Json /*record*/) {}
    virtual std::stop_token closing_token() { return {}; }
};

// Makes `sink` the receiver, or with nullptr leaves none. An emission under way may still reach the old one.
void set_event_sink(std::shared_ptr<EventSink> sink);

// Calls `heard` on some thread once the interface's script has heard all that was sent before. Never, when
// the host ends before.
void when_events_are_heard(std::move_only_function<void()> heard);

// For at-once commands, on the script's thread: sets a member of the storage file (HostStorageFile::others)
// in one write with everything that the script stores in the rest of its present turn. The disk has both or
// neither.
void record_with_turn(std::string name, Json record);

// For by-promise commands that may wait for long: a stop is requested when the window has closed. Any thread.
std::stop_token closing_token();

}  // namespace qv::host
