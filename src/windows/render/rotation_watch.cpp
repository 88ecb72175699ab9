#include "src/windows/render/rotation_watch.h"

#include <string_view>
#include <utility>

namespace qv::windows {

Result<RotationWatch> RotationWatch::start(const Mpv& core) {
    QV_TRY(auto client, core.create_client("rotation_watch", {MPV_EVENT_LOG_MESSAGE}));
    const int code = client->lib().mpv_request_log_messages(client->handle(), "v");
    if (code < 0) return fail("mpv_request_log_messages: " + client->lib().error_text(code));
    return RotationWatch(std::move(client));
}

void RotationWatch::update() {
    for (;;) {
        const mpv_event& event = *mpv_->lib().mpv_wait_event(mpv_->handle(), 0);
        if (event.event_id == MPV_EVENT_NONE) return;
        if (event.event_id != MPV_EVENT_LOG_MESSAGE) continue;
        const auto& message = *static_cast<const mpv_event_log_message*>(event.data);
        const std::string_view text = message.text;
        if (std::string_view(message.prefix) == "vo/libmpv" && text.starts_with("reconfig to ")) {
            rotated_ = text.contains(" rot=");
        }
    }
}

}  // namespace qv::windows
