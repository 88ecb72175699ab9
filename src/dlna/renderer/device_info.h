// A DLNA renderer, as the interface receives it and hands it back.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/json_record.h"

namespace qv::dlna {

struct DlnaDeviceInfo {
    std::string id;  // its UDN
    std::string name;
    std::string model;
    std::string ip;
    std::string location;                      // of its description
    std::string control_url;                   // of AVTransport
    std::optional<std::string> rendering_url;  // of RenderingControl
    std::vector<std::string> mimes;            // that it says it plays

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&DlnaDeviceInfo::id>("id"),
        json_field<&DlnaDeviceInfo::name>("name"),
        json_field<&DlnaDeviceInfo::model>("model"),
        json_field<&DlnaDeviceInfo::ip>("ip"),
        json_field<&DlnaDeviceInfo::location>("location", json_may_miss),
        json_field<&DlnaDeviceInfo::control_url>("control_url"),
        json_field<&DlnaDeviceInfo::rendering_url>("rendering_url"),
        json_field<&DlnaDeviceInfo::mimes>("mimes"),
    };
};

}  // namespace qv::dlna
