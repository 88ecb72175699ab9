#include <algorithm>
#include <optional>

#include <fmt/format.h>
#include <unicode/bytestream.h>
#include <unicode/idna.h>

#include "base/address.h"
#include "base/digest.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "base/url.h"
#include "base/url_internal.h"

namespace qv::url_internal {

namespace {

constexpr std::string_view forbidden = std::string_view("\0\t\n\r #/:<>?@[\\]^|", 17);

bool is_ascii(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
}

// --- Names ----------------------------------------------------------------------------------------

// The form of a name that is looked up: lower case, other scripts as "xn--" labels (UTS 46).
Result<std::string> ascii_name(std::string_view name) {
    const std::string lower = ascii_lower(name);
    if (is_ascii(lower) && !lower.starts_with("xn--") && lower.find(".xn--") == std::string::npos)
        return lower;

    // No name is this long, and the conversion of a label takes time that grows with its square.
    constexpr std::size_t longest = 2048;
    if (name.size() > longest) return fail("the host name is too long", ErrorKind::invalid_input);

    UErrorCode error = U_ZERO_ERROR;
    static const icu::IDNA* const rules =
        icu::IDNA::createUTS46Instance(UIDNA_CHECK_BIDI | UIDNA_CHECK_CONTEXTJ |
                                           UIDNA_NONTRANSITIONAL_TO_ASCII | UIDNA_NONTRANSITIONAL_TO_UNICODE,
                                       error);
    icu::IDNAInfo info;
    std::string result;
    icu::StringByteSink<std::string> sink(&result);
    if (rules) rules->nameToASCII_UTF8(name, sink, info, error);
    // Lengths, empty labels and hyphens are left to the name servers.
    constexpr std::uint32_t tolerated = UIDNA_ERROR_EMPTY_LABEL | UIDNA_ERROR_LABEL_TOO_LONG |
                                        UIDNA_ERROR_DOMAIN_NAME_TOO_LONG | UIDNA_ERROR_LEADING_HYPHEN |
                                        UIDNA_ERROR_TRAILING_HYPHEN | UIDNA_ERROR_HYPHEN_3_4;
    if (!rules || U_FAILURE(error) || (info.getErrors() & ~tolerated) || !is_ascii(result))
        return fail("the host name has characters that no name may have", ErrorKind::invalid_input);
    return result;
}

// --- IPv4 -----------------------------------------------------------------------------------------

// A number in decimal, octal ("017") or hexadecimal ("0xf"); nothing when it is none. Large ones stop at
// 2^32, which no address can hold.
std::optional<std::uint64_t> ipv4_number(std::string_view text) {
    if (text.empty()) return std::nullopt;
    int base = 10;
    if (text.starts_with("0x") || text.starts_with("0X")) {
        text.remove_prefix(2);
        base = 16;
    } else if (text.size() > 1 && text.front() == '0') {
        text.remove_prefix(1);
        base = 8;
    }
    std::uint64_t value = 0;
    for (char c : text) {
        const int digit = hex_digit(c);
        if (digit < 0 || digit >= base) return std::nullopt;
        value = std::min<std::uint64_t>(value * static_cast<unsigned>(base) + static_cast<unsigned>(digit),
                                        std::uint64_t{1} << 32);
    }
    return value;
}

// Whether a name must be an address, because its last label is a number.
bool ends_in_number(std::string_view name) {
    if (name.ends_with('.')) name.remove_suffix(1);
    const std::string_view last = name.substr(name.rfind('.') + 1);
    if (last.empty()) return false;
    return last.find_first_not_of("0123456789") == std::string_view::npos || ipv4_number(last);
}

Result<std::string> normal_ipv4(std::string_view text) {
    const auto wrong = [] { return fail("the host is no valid IPv4 address", ErrorKind::invalid_input); };
    if (text.ends_with('.')) text.remove_suffix(1);
    const auto dots = std::ranges::count(text, '.');
    if (dots > 3) return wrong();
    // All numbers but the last are one byte each; the last fills what remains.
    std::uint64_t address = 0;
    for (auto i = dots; i >= 0; --i) {
        const auto number = ipv4_number(take_until(text, '.'));
        const auto bits = i == 0 ? 8 * (4 - dots) : 8;
        if (!number || *number >> bits != 0) return wrong();
        address = address << bits | *number;
    }
    return fmt::format("{}.{}.{}.{}", address >> 24, address >> 16 & 255, address >> 8 & 255, address & 255);
}

// --- IPv6 -----------------------------------------------------------------------------------------

Result<std::string> normal_ipv6(std::string_view text) {
    const auto address = IpAddress::parse(text);
    if (!address || !address->is_v6())
        return fail("the host is no valid IPv6 address", ErrorKind::invalid_input);
    const auto bytes = address->bytes();
    // Inside a URL an IPv4 address that was mapped to IPv6 has no dots.
    if (address->unmapped().is_v4())
        return fmt::format("[::ffff:{:x}:{:x}]", bytes[12] * 256 + bytes[13], bytes[14] * 256 + bytes[15]);
    return fmt::format("[{}]", address->text());
}

}  // namespace

Result<std::string> normal_host(std::string_view host, bool special) {
    if (host.starts_with('[')) {
        return normal_ipv6(host.ends_with(']') ? host.substr(1, host.size() - 2) : "");
    }
    const auto wrong = [] {
        return fail("the host has characters that no host may have", ErrorKind::invalid_input);
    };
    if (!special) {
        if (host.find_first_of(forbidden) != std::string_view::npos) return wrong();
        static constexpr KeptBytes kept = KeptBytes::all_but("");
        std::string result;
        append_percent_encoded(result, host, kept);
        return result;
    }
    QV_TRY(std::string name, ascii_name(lossy_utf8(percent_decode(host))));
    if (name.empty()) return fail("the host is empty", ErrorKind::invalid_input);
    const auto is_forbidden = [](char c) {
        return static_cast<unsigned char>(c) < 0x20 || c == 0x7f || c == '%' ||
               forbidden.find(c) != forbidden.npos;
    };
    if (std::ranges::any_of(name, is_forbidden)) return wrong();
    if (ends_in_number(name)) return normal_ipv4(name);
    return name;
}

}  // namespace qv::url_internal
