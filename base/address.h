// Internet addresses as plain values: IpAddress (version 4 or 6) and Endpoint (an address and a port).
//
//     auto server = Endpoint::parse("[::1]:8080");            // nothing when the text is anything else
//     log_info("net", "listening on {}", server->text());     // "[::1]:8080"
//
// Reading is strict: the whole text, no blanks, no host names, no leading zeros in 192.168.0.1. Both sort
// (version 4 first) and hash, so they serve as keys.
#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace qv {

class IpAddress {
public:
    constexpr IpAddress() = default;  // 0.0.0.0
    constexpr IpAddress(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d)
        : bytes_{a, b, c, d} {}
    constexpr explicit IpAddress(const std::array<std::uint8_t, 4>& v4)
        : bytes_{v4[0], v4[1], v4[2], v4[3]} {}
    constexpr explicit IpAddress(const std::array<std::uint8_t, 16>& v6) : is_v6_(true), bytes_(v6) {}

    static constexpr IpAddress any_v4() { return {}; }
    static constexpr IpAddress any_v6() { return IpAddress(std::array<std::uint8_t, 16>{}); }
    static constexpr IpAddress loopback_v4() { return {127, 0, 0, 1}; }

    static std::optional<IpAddress> parse(std::string_view text);
    std::string text() const;  // "10.0.0.1", "fe80::1", "::ffff:10.0.0.1"

    constexpr bool is_v4() const { return !is_v6_; }
    constexpr bool is_v6() const { return is_v6_; }
    // Its 4 or 16 bytes, the most significant first.
    constexpr std::span<const std::uint8_t> bytes() const { return {bytes_.data(), is_v6_ ? 16u : 4u}; }

    // Whether it agrees with `network` on that many leading bits. Never true across versions.
    //     address.is_in({192, 168, 0, 0}, 16)
    bool is_in(const IpAddress& network, unsigned bits) const;

    bool is_unspecified() const;  // 0.0.0.0 and ::
    bool is_loopback() const;     // 127.0.0.0/8 and ::1
    bool is_private() const;  // 10.0.0.0/8, 172.16.0.0/12, 192.168.0.0/16 (RFC 1918) and fc00::/7 (RFC 4193)
    bool is_link_local() const;  // 169.254.0.0/16 and fe80::/10
    bool is_multicast() const;   // 224.0.0.0/4 and ff00::/8

    // ::ffff:a.b.c.d is how an IPv6 socket names the IPv4 address a.b.c.d. Others stay as they are.
    IpAddress as_mapped() const;  // 10.0.0.1 -> ::ffff:10.0.0.1
    IpAddress unmapped() const;   // ::ffff:10.0.0.1 -> 10.0.0.1

    friend constexpr auto operator<=>(const IpAddress&, const IpAddress&) = default;

private:
    bool is_v6_ = false;
    std::array<std::uint8_t, 16> bytes_{};
};

// Whether the address leads into the internet, and not to this machine or a network that it stands in. An
// IPv6 address that carries an IPv4 address (mapped, compatible, NAT64, 6to4) is judged by that.
bool is_public_address(const IpAddress& address);

struct Endpoint {
    IpAddress address;
    std::uint16_t port = 0;
    std::uint32_t scope = 0;  // the index of the interface that a link-local IPv6 address belongs to

    static std::optional<Endpoint> parse(std::string_view text);
    std::string text() const;  // "10.0.0.1:80", "[::1]:80", "[fe80::1%2]:80"

    friend constexpr auto operator<=>(const Endpoint&, const Endpoint&) = default;
};

}  // namespace qv

template <>
struct std::hash<qv::IpAddress> {
    std::size_t operator()(const qv::IpAddress& address) const noexcept;
};
template <>
struct std::hash<qv::Endpoint> {
    std::size_t operator()(const qv::Endpoint& endpoint) const noexcept;
};
