// The actions of a media renderer: UPnP AV's AVTransport, RenderingControl and ConnectionManager. All are
// sent as version 1, which later versions take. Errors are those of call_action. Tasks may outlive the
// object.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "src/dlna/renderer/metadata.h"
#include "src/dlna/upnp/description.h"
#include "src/dlna/upnp/soap.h"

namespace qv::dlna {

struct TransportInfo {
    std::string state;    // "PLAYING", "STOPPED" …
    bool failed = false;  // ERROR_OCCURRED

    bool is_open() const;  // it plays a film, or holds it paused
    bool is_idle() const;
};

struct PositionInfo {
    std::optional<double> position;
    double duration = 0;  // 0: unknown
    std::string url;      // of the film; "" when it does not say
};

class Renderer {
public:
    Renderer(DeviceClient client, std::string control_url, std::optional<std::string> rendering_url);
    // Nothing unless the device has AVTransport.
    static std::optional<Renderer> of(DeviceClient client, const Device& device);

    const std::string& control_url() const { return control_url_; }
    const std::optional<std::string>& rendering_url() const { return rendering_url_; }

    net::Task<Result<>> set_media(const MediaResource& media) const;
    net::Task<Result<>> play() const;
    net::Task<Result<>> pause() const;
    net::Task<Result<>> stop() const;
    // Fails with "Seek: no unit accepted" when it takes neither REL_TIME nor ABS_TIME: as "unsupported" if it
    // never will.
    net::Task<Result<>> seek_renderer(double seconds) const;
    net::Task<Result<TransportInfo>> transport_info() const;
    net::Task<Result<PositionInfo>> position_info() const;

    // These need a rendering_url(). Volumes go from 0 to 100.
    net::Task<Result<unsigned>> volume() const;
    net::Task<Result<>> set_volume(unsigned volume) const;
    net::Task<Result<>> set_mute(bool mute) const;

private:
    SoapAction transport_action(std::string name, SoapAction::Arguments arguments = {}) const;
    SoapAction rendering_action(std::string name, SoapAction::Arguments arguments = {}) const;

    DeviceClient client_;
    std::string control_url_;
    std::optional<std::string> rendering_url_;
};

// The MIME types that the device says it plays; none when it does not say.
net::Task<Result<std::vector<std::string>>> fetch_mimes(DeviceClient client, Device device);

}  // namespace qv::dlna
