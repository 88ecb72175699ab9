#include "platform/audio_outputs.h"

#include <pulse/pulseaudio.h>

#include <string_view>
#include <thread>
#include <utility>

#include "base/text.h"
#include "platform/library.h"
#include "platform/log.h"
#include "platform/threads.h"

namespace qv::platform {

namespace {

// What the sound server shows when no device is left; it plays nowhere.
constexpr std::string_view no_device = "auto_null";

constexpr auto pause_before_next_try = std::chrono::seconds(2);

// The sound server's library. It brings twenty others along, so it is loaded when it is first needed.
struct Pulse {
    decltype(&::pa_mainloop_new) mainloop_new = nullptr;
    decltype(&::pa_mainloop_free) mainloop_free = nullptr;
    decltype(&::pa_mainloop_get_api) mainloop_get_api = nullptr;
    decltype(&::pa_mainloop_run) mainloop_run = nullptr;
    decltype(&::pa_mainloop_quit) mainloop_quit = nullptr;
    decltype(&::pa_context_new) context_new = nullptr;
    decltype(&::pa_context_unref) context_unref = nullptr;
    decltype(&::pa_context_connect) context_connect = nullptr;
    decltype(&::pa_context_get_state) context_get_state = nullptr;
    decltype(&::pa_context_set_state_callback) context_set_state_callback = nullptr;
    decltype(&::pa_context_set_subscribe_callback) context_set_subscribe_callback = nullptr;
    decltype(&::pa_context_subscribe) context_subscribe = nullptr;
    decltype(&::pa_context_get_server_info) context_get_server_info = nullptr;
    decltype(&::pa_context_get_sink_info_by_name) context_get_sink_info_by_name = nullptr;
    decltype(&::pa_operation_unref) operation_unref = nullptr;

    static Result<Pulse> load() {
        QV_TRY(auto library, Library::load("libpulse.so.0"));
        Pulse pulse;
        QV_TRY(library.bind(pulse.mainloop_new, "pa_mainloop_new"));
        QV_TRY(library.bind(pulse.mainloop_free, "pa_mainloop_free"));
        QV_TRY(library.bind(pulse.mainloop_get_api, "pa_mainloop_get_api"));
        QV_TRY(library.bind(pulse.mainloop_run, "pa_mainloop_run"));
        QV_TRY(library.bind(pulse.mainloop_quit, "pa_mainloop_quit"));
        QV_TRY(library.bind(pulse.context_new, "pa_context_new"));
        QV_TRY(library.bind(pulse.context_unref, "pa_context_unref"));
        QV_TRY(library.bind(pulse.context_connect, "pa_context_connect"));
        QV_TRY(library.bind(pulse.context_get_state, "pa_context_get_state"));
        QV_TRY(library.bind(pulse.context_set_state_callback, "pa_context_set_state_callback"));
        QV_TRY(library.bind(pulse.context_set_subscribe_callback, "pa_context_set_subscribe_callback"));
        QV_TRY(library.bind(pulse.context_subscribe, "pa_context_subscribe"));
        QV_TRY(library.bind(pulse.context_get_server_info, "pa_context_get_server_info"));
        QV_TRY(library.bind(pulse.context_get_sink_info_by_name, "pa_context_get_sink_info_by_name"));
        QV_TRY(library.bind(pulse.operation_unref, "pa_operation_unref"));
        return pulse;
    }
};

class Follower {
public:
    Follower(Pulse pulse, std::function<void(std::optional<AudioOutput>)> report)
        : pulse_(pulse), report_(std::move(report)) {}

    // Serves one connection to the sound server, until it breaks.
    void follow() {
        loop_ = pulse_.mainloop_new();
        server_ = pulse_.context_new(pulse_.mainloop_get_api(loop_), "Quorvane 2");
        looking_ = look_again_ = false;
        pulse_.context_set_state_callback(server_, on_state, this);
        if (pulse_.context_connect(server_, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) >= 0) {
            pulse_.mainloop_run(loop_, nullptr);
        }
        pulse_.context_set_state_callback(server_, nullptr, nullptr);
        pulse_.context_unref(server_);
        pulse_.mainloop_free(loop_);
        found({});
    }

private:
    static void on_state(pa_context* server, void* itself) {
        auto& self = *static_cast<Follower*>(itself);
        const auto state = self.pulse_.context_get_state(server);
        if (!PA_CONTEXT_IS_GOOD(state)) self.pulse_.mainloop_quit(self.loop_, 0);
        if (state != PA_CONTEXT_READY) return;
        self.pulse_.context_set_subscribe_callback(server, on_change, itself);
        constexpr auto news = pa_subscription_mask_t(PA_SUBSCRIPTION_MASK_SERVER | PA_SUBSCRIPTION_MASK_SINK);
        self.forget(self.pulse_.context_subscribe(server, news, nullptr, nullptr));
        self.look();
    }
    static void on_change(pa_context*, pa_subscription_event_type_t, std::uint32_t, void* itself) {
        static_cast<Follower*>(itself)->look();
    }
    static void on_server(pa_context* server, const pa_server_info* info, void* itself) {
        auto& self = *static_cast<Follower*>(itself);
        const std::string_view name = info && info->default_sink_name ? info->default_sink_name : "";
        self.seen_.reset();
        if (name.empty() || name == no_device) {
            self.end_look();
        } else {
            self.forget(self.pulse_.context_get_sink_info_by_name(server, info->default_sink_name, on_output,
                                                                  itself));
        }
    }
    // Called with the device, and once more when there are no further ones.
    static void on_output(pa_context*, const pa_sink_info* info, int end, void* itself) {
        auto& self = *static_cast<Follower*>(itself);
        if (end != 0) {
            self.end_look();
            return;
        }
        const std::string id = lossy_utf8(info->name);
        const std::string name = info->description ? lossy_utf8(info->description) : "";
        self.seen_ = AudioOutput{id, name.empty() ? id : name};
    }

    // Turning the volume brings a flood of changes: one look at a time, and a last one after them.
    void look() {
        look_again_ = looking_;
        if (looking_) return;
        looking_ = true;
        forget(pulse_.context_get_server_info(server_, on_server, this));
    }
    void end_look() {
        looking_ = false;
        found(seen_);
        if (look_again_) look();
    }
    void found(const std::optional<AudioOutput>& output) {
        if (reported_anything_ && reported_ == output) return;
        reported_anything_ = true;
        reported_ = output;
        report_(output);
    }
    void forget(pa_operation* operation) const {
        if (operation) pulse_.operation_unref(operation);
    }

    const Pulse pulse_;
    const std::function<void(std::optional<AudioOutput>)> report_;
    pa_mainloop* loop_ = nullptr;
    pa_context* server_ = nullptr;
    bool looking_ = false;
    bool look_again_ = false;
    std::optional<AudioOutput> seen_;
    bool reported_anything_ = false;
    std::optional<AudioOutput> reported_;
};

}  // namespace

Result<> follow_default_audio_output(std::function<void(std::optional<AudioOutput> output)> report) {
    return start_detached_thread("audio-output", [report = std::move(report)]() mutable {
        const auto pulse = Pulse::load();
        if (!pulse) {
            log_warn("audio", "{}", pulse.error().message());
            report({});
            return;
        }
        Follower follower(*pulse, std::move(report));
        for (;;) {
            follower.follow();
            std::this_thread::sleep_for(pause_before_next_try);
        }
    });
}

}  // namespace qv::platform
