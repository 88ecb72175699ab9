// What the source files behind base/url.h share. Nobody else includes it.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/result.h"

namespace qv::url_internal {

// The bytes that stay as they are when a text is percent-encoded.
class KeptBytes {
public:
    // Letters, digits and the given ones.
    explicit constexpr KeptBytes(std::string_view others) {
        for (int c = 0; c < 128; ++c) {
            kept_[static_cast<std::size_t>(c)] =
                (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
        }
        for (char c : others) kept_[static_cast<unsigned char>(c)] = true;
    }
    // Every visible ASCII character and the space, without the given ones.
    static constexpr KeptBytes all_but(std::string_view encoded) {
        KeptBytes result("");
        for (std::size_t c = 0x20; c < 0x7f; ++c) result.kept_[c] = true;
        for (char c : encoded) result.kept_[static_cast<unsigned char>(c)] = false;
        return result;
    }
    constexpr bool operator()(char c) const { return kept_[static_cast<unsigned char>(c)]; }

private:
    std::array<bool, 256> kept_{};
};

void append_percent_encoded(std::string& result, std::string_view text, const KeptBytes& kept);

// The normal form of a host that is not empty. `special`: the scheme is one of the web's or file:, whose
// hosts are names and IPv4 addresses; the hosts of other schemes are taken as written.
Result<std::string> normal_host(std::string_view host, bool special);

}  // namespace qv::url_internal
