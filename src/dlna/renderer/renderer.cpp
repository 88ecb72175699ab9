#include "src/dlna/renderer/renderer.h"

#include "base/numbers.h"
#include "base/text.h"
#include "src/dlna/renderer/media_types.h"

namespace qv::dlna {

using net::Task;

namespace {

// The renderer may fetch the media before it answers.
constexpr std::chrono::seconds set_media_timeout{10};

std::string service_type(const std::string& name) { return "urn:schemas-upnp-org:service:" + name + ":1"; }

Task<Result<>> perform(DeviceClient client, SoapAction action) {
    QV_CO_TRY(co_await call_action(client, std::move(action)));
    co_return Result<>();
}

Task<Result<>> seek_by_any(DeviceClient client, std::vector<SoapAction> seeks) {
    bool may_take_it_later = false;
    for (const SoapAction& seek : seeks) {
        QV_CO_TRY(const SoapAnswer answer, co_await send_action(client, seek));
        if (answer.succeeded) co_return Result<>();
        // It has no such action, or does not know the unit.
        if (!is_one_of(answer.value("errorCode").value_or(""), "401", "602", "710")) may_take_it_later = true;
    }
    co_return fail("Seek: no unit accepted", may_take_it_later ? ErrorKind::other : ErrorKind::unsupported);
}

Task<Result<TransportInfo>> ask_transport(DeviceClient client, SoapAction action) {
    QV_CO_TRY(const SoapAnswer answer, co_await call_action(client, std::move(action)));
    std::string state = answer.value("CurrentTransportState").value_or("");
    const bool failed =
        state == "ERROR_OCCURRED" || answer.value("CurrentTransportStatus") == "ERROR_OCCURRED";
    co_return TransportInfo{std::move(state), failed};
}

Task<Result<PositionInfo>> ask_position(DeviceClient client, SoapAction action) {
    QV_CO_TRY(const SoapAnswer answer, co_await call_action(client, std::move(action)));
    const auto time = [&](std::string_view name) { return parse_upnp_time(answer.value(name).value_or("")); };
    PositionInfo info{time("RelTime"), time("TrackDuration").value_or(0),
                      answer.value("TrackURI").value_or("")};
    if (info.url == "NOT_IMPLEMENTED") info.url.clear();
    if (!info.position) info.position = time("AbsTime");
    co_return info;
}

Task<Result<unsigned>> ask_volume(DeviceClient client, SoapAction action) {
    QV_CO_TRY(const SoapAnswer answer, co_await call_action(client, std::move(action)));
    const auto volume = parse_number<unsigned>(answer.value("CurrentVolume").value_or(""));
    if (!volume) co_return fail("GetVolume: no volume in the answer");
    co_return *volume;
}

}  // namespace

bool TransportInfo::is_open() const {
    return is_one_of(state, "PLAYING", "PAUSED_PLAYBACK", "PAUSED_RECORDING");
}

bool TransportInfo::is_idle() const { return is_one_of(state, "STOPPED", "NO_MEDIA_PRESENT"); }

Renderer::Renderer(DeviceClient client, std::string control_url, std::optional<std::string> rendering_url)
    : client_(std::move(client)),
      control_url_(std::move(control_url)),
      rendering_url_(std::move(rendering_url)) {}

std::optional<Renderer> Renderer::of(DeviceClient client, const Device& device) {
    const Service* transport = device.service("AVTransport");
    if (transport == nullptr) return std::nullopt;
    Renderer renderer(std::move(client), transport->control_url, std::nullopt);
    if (const Service* rendering = device.service("RenderingControl")) {
        renderer.rendering_url_ = rendering->control_url;
    }
    return renderer;
}

SoapAction Renderer::transport_action(std::string name, SoapAction::Arguments arguments) const {
    arguments.emplace(arguments.begin(), "InstanceID", "0");
    return {control_url_, service_type("AVTransport"), std::move(name), std::move(arguments)};
}

SoapAction Renderer::rendering_action(std::string name, SoapAction::Arguments arguments) const {
    arguments.insert(arguments.begin(), {{"InstanceID", "0"}, {"Channel", "Master"}});
    return {rendering_url_.value_or(""), service_type("RenderingControl"), std::move(name),
            std::move(arguments)};
}

Task<Result<>> Renderer::set_media(const MediaResource& media) const {
    SoapAction action = transport_action(
        "SetAVTransportURI", {{"CurrentURI", media.url}, {"CurrentURIMetaData", didl_lite(media)}});
    action.timeout = set_media_timeout;
    return perform(client_, std::move(action));
}

Task<Result<>> Renderer::play() const { return perform(client_, transport_action("Play", {{"Speed", "1"}})); }
Task<Result<>> Renderer::pause() const { return perform(client_, transport_action("Pause")); }
Task<Result<>> Renderer::stop() const { return perform(client_, transport_action("Stop")); }

Task<Result<>> Renderer::seek_renderer(double seconds) const {
    const auto by = [&](const char* unit) {
        return transport_action("Seek", {{"Unit", unit}, {"Target", upnp_time(seconds)}});
    };
    return seek_by_any(client_, {by("REL_TIME"), by("ABS_TIME")});
}

Task<Result<TransportInfo>> Renderer::transport_info() const {
    return ask_transport(client_, transport_action("GetTransportInfo"));
}

Task<Result<PositionInfo>> Renderer::position_info() const {
    return ask_position(client_, transport_action("GetPositionInfo"));
}

Task<Result<unsigned>> Renderer::volume() const { return ask_volume(client_, rendering_action("GetVolume")); }

Task<Result<>> Renderer::set_volume(unsigned volume) const {
    return perform(client_, rendering_action("SetVolume", {{"DesiredVolume", std::to_string(volume)}}));
}

Task<Result<>> Renderer::set_mute(bool mute) const {
    return perform(client_, rendering_action("SetMute", {{"DesiredMute", mute ? "1" : "0"}}));
}

Task<Result<std::vector<std::string>>> fetch_mimes(DeviceClient client, Device device) {
    const Service* manager = device.service("ConnectionManager");
    if (manager == nullptr) co_return std::vector<std::string>();
    const SoapAction action{manager->control_url, service_type("ConnectionManager"), "GetProtocolInfo"};
    QV_CO_TRY(const SoapAnswer answer, co_await call_action(client, action));
    co_return sink_mimes(answer.value("Sink").value_or(""));
}

}  // namespace qv::dlna
