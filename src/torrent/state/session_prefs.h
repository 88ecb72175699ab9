// The viewer's wishes for the torrent session. The interface keeps them and passes them with every add.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <variant>

#include "base/json_record.h"

namespace qv::torrent {

// Of connections to peers: never, where the peer can, or always.
enum class EncryptionMode { off, on, only };

// The system chooses the network interface.
struct AutoRoute {
    bool operator==(const AutoRoute&) const = default;
    static constexpr std::string_view json_kind = "auto";
    static constexpr std::span<const JsonField> json{};
};

// The preferred cable or Wi-Fi, around any VPN.
struct DirectRoute {
    bool operator==(const DirectRoute&) const = default;
    static constexpr std::string_view json_kind = "direct";
    static constexpr std::span<const JsonField> json{};
};

struct InterfaceRoute {
    std::string name;

    bool operator==(const InterfaceRoute&) const = default;
    static constexpr std::string_view json_kind = "iface";
    static constexpr JsonField json[] = {json_field<&InterfaceRoute::name>("name")};
};

using Route = std::variant<AutoRoute, DirectRoute, InterfaceRoute>;

}  // namespace qv::torrent

// "on", or {"on": null}.
template <>
struct qv::JsonForm<qv::torrent::EncryptionMode> {
    static bool read(JsonReader& reader, const Json& from, torrent::EncryptionMode& to);
    static Json write(torrent::EncryptionMode mode);
};

namespace qv::torrent {

struct SessionPrefs {
    bool seeding = false;
    bool port_forward = false;
    EncryptionMode encryption = EncryptionMode::on;
    std::string proxy;  // "socks5://host:port"; "" is none
    Route route;

    bool operator==(const SessionPrefs&) const = default;
    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&SessionPrefs::seeding>("seeding"),
        json_field<&SessionPrefs::port_forward>("portForward"),
        json_field<&SessionPrefs::encryption>("encryption"),
        json_field<&SessionPrefs::proxy>("proxy"),
        json_field<&SessionPrefs::route>("route", json_may_miss),
    };
};

}  // namespace qv::torrent
