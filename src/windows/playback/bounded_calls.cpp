#include "src/windows/playback/bounded_calls.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "base/text.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;

// As long as a viewer believes that something is still going on.
constexpr auto patience = 5s;
// For what takes mpv no work: on a busy machine it answered within 0.4 s, even under ASan.
constexpr auto short_patience = 2s;
// An interface may ask forty things in a row. That mpv is back shows in its late answers, however short this
// is.
constexpr auto patience_with_silence = 20ms;

bool is_only_noted(const std::vector<const char*>& words) {
    if (std::string_view(words[0]) == "set" && words.size() > 1) {
        return is_one_of(words[1], "fullscreen", "pause");
    }
    return is_one_of(words[0], "keydown", "keyup", "keypress", "mouse", "show-text", "loadfile");
}

}  // namespace

int BoundedCalls::get(const std::string& property, mpv_format format,
                      const std::function<void(const void*)>& read) {
    const auto ask = [&](mpv_handle* client, std::uint64_t id) {
        return core_.lib().mpv_get_property_async(client, id, property.c_str(), format);
    };
    return call(ask, short_patience, read);
}

int BoundedCalls::set(const std::string& property, const std::string& value) {
    const int code = command({"set", property.c_str(), value.c_str()});
    if (code >= 0 || code == no_answer) return code;
    return core_.set_property(property, value);  // knows the reason for a failure
}

int BoundedCalls::command(std::vector<const char*> words) {
    const auto limit = is_only_noted(words) ? short_patience : patience;
    words.push_back(nullptr);
    const auto ask = [&](mpv_handle* client, std::uint64_t id) {
        return core_.lib().mpv_command_async(client, id, words.data());
    };
    return call(ask, limit, {});
}

std::string BoundedCalls::error_text(int code) const {
    return code == no_answer ? "mpv is waiting for a disk or server" : core_.lib().error_text(code);
}

int BoundedCalls::call(const Ask& ask, std::chrono::milliseconds limit,
                       const std::function<void(const void*)>& read) {
    auto client = idle_.with([](Clients& idle) -> std::unique_ptr<Mpv> {
        if (idle.empty()) return nullptr;
        auto last = std::move(idle.back());
        idle.pop_back();
        return last;
    });
    if (!client) {
        auto made = core_.create_client("interface", {MPV_EVENT_GET_PROPERTY_REPLY, MPV_EVENT_COMMAND_REPLY});
        if (!made) return MPV_ERROR_NOMEM;
        client = *std::move(made);
    }
    // Late answers to earlier calls: mpv is back. Until they are read, they take up room for others.
    while (core_.lib().mpv_wait_event(client->handle(), 0)->event_id != MPV_EVENT_NONE) answers_ = true;
    const std::uint64_t id = ++last_id_;
    int code = ask(client->handle(), id);
    if (code == MPV_ERROR_EVENT_QUEUE_FULL) code = no_answer;  // to a thousand calls
    if (code >= 0) {
        const mpv_event* answer = wait_for(*client, id, answers_ ? limit : patience_with_silence);
        code = answer ? answer->error : no_answer;
        if (answer && code >= 0 && read) read(static_cast<mpv_event_property*>(answer->data)->data);
    }
    idle_.with([&](Clients& idle) { idle.push_back(std::move(client)); });
    return code;
}

// Passes over late answers to earlier calls.
const mpv_event* BoundedCalls::wait_for(const Mpv& client, std::uint64_t id, platform::Deadline deadline) {
    do {
        const double seconds = std::chrono::duration<double>(deadline.remaining()).count();
        const mpv_event& event = *core_.lib().mpv_wait_event(client.handle(), std::max(seconds, 0.0));
        if (event.event_id == MPV_EVENT_NONE || event.event_id == MPV_EVENT_SHUTDOWN) continue;
        answers_ = true;
        if (event.reply_userdata == id) return &event;
    } while (!deadline.passed());
    answers_ = false;
    return nullptr;
}

}  // namespace qv::windows
