// A Chromecast receiver, as the interface receives it and hands it back.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json_record.h"

namespace qv::cast {

struct CastDeviceInfo {
    std::string id;  // its full mDNS name, or "unicast:" and its UDN or address
    std::string name;
    std::string model;
    std::string ip;
    std::uint16_t port = 0;
    std::optional<bool> video;  // nothing when unknown

    bool operator==(const CastDeviceInfo&) const = default;

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&CastDeviceInfo::id>("id"),       json_field<&CastDeviceInfo::name>("name"),
        json_field<&CastDeviceInfo::model>("model"), json_field<&CastDeviceInfo::ip>("ip"),
        json_field<&CastDeviceInfo::port>("port"),   json_field<&CastDeviceInfo::video>("video"),
    };
};

}  // namespace qv::cast
