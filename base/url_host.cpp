#include <algorithm>
#include <optional>
#include <vector>

#include <fmt/format.h>
#include <unicode/bytestream.h>
#include <unicode/idna.h>

#include "base/numbers.h"
#include "base/text.h"
#include "base/url.h"
#include "base/url_internal.h"

namespace qv::url_internal {

namespace {

constexpr std::string_view forbidden = std::string_view("\0\t\n\r #/:<>?@[\\]^|", 17);

bool is_ascii(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
}

std::vector<std::string_view> split_at_dots(std::string_view text) {
    std::vector<std::string_view> parts;
    for (;;) {
        const std::size_t dot = text.find('.');
        parts.push_back(text.substr(0, dot));
        if (dot == std::string_view::npos) return parts;
        text.remove_prefix(dot + 1);
    }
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
    unsigned base = 10;
    if (text.starts_with("0x") || text.starts_with("0X")) {
        text.remove_prefix(2);
        base = 16;
    } else if (text.size() > 1 && text.front() == '0') {
        text.remove_prefix(1);
        base = 8;
    }
    std::uint64_t value = 0;
    for (char c : text) {
        const char lower = c >= 'A' && c <= 'F' ? static_cast<char>(c + 32) : c;
        const unsigned digit = lower >= '0' && lower <= '9'   ? static_cast<unsigned>(lower - '0')
                               : lower >= 'a' && lower <= 'f' ? static_cast<unsigned>(lower - 'a' + 10)
                                                              : 16;
        if (digit >= base) return std::nullopt;
        value = std::min<std::uint64_t>(value * base + digit, std::uint64_t{1} << 32);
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
    if (std::ranges::count(text, '.') > 3) return wrong();
    const auto parts = split_at_dots(text);
    // All numbers but the last are one byte each; the last fills what remains.
    std::uint64_t address = 0;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const auto number = ipv4_number(parts[i]);
        const bool last = i + 1 == parts.size();
        const std::uint64_t bits = last ? 8 * (4 - i) : 8;
        if (!number || *number >> bits != 0) return wrong();
        address = address << bits | *number;
    }
    return fmt::format("{}.{}.{}.{}", address >> 24, address >> 16 & 255, address >> 8 & 255, address & 255);
}

// --- IPv6 -----------------------------------------------------------------------------------------

std::string ipv6_text(const std::array<std::uint8_t, 16>& address) {
    std::array<unsigned, 8> pieces;
    for (std::size_t i = 0; i < 8; ++i) pieces[i] = address[2 * i] * 256u + address[2 * i + 1];

    // The first of the longest runs of zeros becomes "::", unless it is a single one.
    std::size_t gap = 8, gap_length = 1;
    for (std::size_t i = 0; i < 8; ++i) {
        std::size_t end = i;
        while (end < 8 && pieces[end] == 0) ++end;
        if (end - i > gap_length) gap = i, gap_length = end - i;
        i = end;
    }
    std::string text = "[";
    for (std::size_t i = 0; i < 8; ++i) {
        if (i == gap) {
            text += i == 0 ? "::" : ":";
            i += gap_length - 1;
            continue;
        }
        text += fmt::format("{:x}", pieces[i]);
        if (i < 7) text += ':';
    }
    return text += ']';
}

}  // namespace

std::optional<std::array<std::uint8_t, 4>> parse_ipv4(std::string_view text) {
    if (text.size() > 15 || std::ranges::count(text, '.') != 3) return std::nullopt;
    std::array<std::uint8_t, 4> address{};
    for (std::uint8_t& byte : address) {
        const std::string_view part = text.substr(0, text.find('.'));
        text.remove_prefix(std::min(part.size() + 1, text.size()));
        const auto number = parse_number<std::uint8_t>(part);
        if (!number || part.front() == '+' || (part.size() > 1 && part.front() == '0')) return std::nullopt;
        byte = *number;
    }
    return address;
}

std::optional<std::array<std::uint8_t, 16>> parse_ipv6(std::string_view text) {
    std::array<std::uint8_t, 16> address{};
    std::size_t filled = 0;  // bytes
    std::optional<std::size_t> gap;

    if (text.starts_with("::")) {
        gap = 0;
        text.remove_prefix(2);
    } else if (text.starts_with(':')) {
        return std::nullopt;
    }
    while (!text.empty()) {
        if (filled == 16) return std::nullopt;
        if (text.front() == ':') {
            if (gap) return std::nullopt;
            gap = filled;
            text.remove_prefix(1);
            continue;
        }
        const std::size_t end = std::min(text.find(':'), text.size());
        const std::string_view piece = text.substr(0, end);
        if (piece.find('.') != std::string_view::npos) {
            // An IPv4 address may fill the last four bytes.
            const auto ipv4 = parse_ipv4(piece);
            if (!ipv4 || filled > 12 || end != text.size()) return std::nullopt;
            for (std::uint8_t byte : *ipv4) address[filled++] = byte;
            break;
        }
        if (piece.size() > 4) return std::nullopt;
        unsigned value = 0;
        for (char c : piece) {
            const auto digit = std::string_view("0123456789abcdef")
                                   .find(c >= 'A' && c <= 'F' ? static_cast<char>(c + 32) : c);
            if (digit == std::string_view::npos) return std::nullopt;
            value = value * 16 + static_cast<unsigned>(digit);
        }
        address[filled++] = static_cast<std::uint8_t>(value >> 8);
        address[filled++] = static_cast<std::uint8_t>(value);
        text.remove_prefix(end);
        if (text == ":") return std::nullopt;
        if (!text.empty()) text.remove_prefix(1);
    }
    if (gap) {
        if (filled == 16) return std::nullopt;
        std::rotate(address.begin() + static_cast<std::ptrdiff_t>(*gap),
                    address.begin() + static_cast<std::ptrdiff_t>(filled), address.end());
    } else if (filled != 16) {
        return std::nullopt;
    }
    return address;
}

Result<std::string> normal_host(std::string_view host, bool special) {
    if (host.starts_with('[')) {
        const auto address = host.ends_with(']') ? parse_ipv6(host.substr(1, host.size() - 2)) : std::nullopt;
        if (!address) return fail("the host is no valid IPv6 address", ErrorKind::invalid_input);
        return ipv6_text(*address);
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
