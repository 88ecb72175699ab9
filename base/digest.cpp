// The plain functions of the crypto library are marked as outdated in favour of ones that look the
// digest up by name. They are used on purpose: they need no look-up and no memory, cannot fail, and touch
// nothing that is taken down while the process ends.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "base/digest.h"

#include <algorithm>
#include <bit>

#include <openssl/md5.h>
#include <openssl/sha.h>

namespace qv {

namespace {

template <std::size_t Size>
struct Functions;

template <>
struct Functions<20> {
    using Context = SHA_CTX;
    static constexpr auto init = SHA1_Init;
    static constexpr auto update = SHA1_Update;
    static constexpr auto finish = SHA1_Final;
};

template <>
struct Functions<32> {
    using Context = SHA256_CTX;
    static constexpr auto init = SHA256_Init;
    static constexpr auto update = SHA256_Update;
    static constexpr auto finish = SHA256_Final;
};

constexpr std::string_view base64_alphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr auto base64_values = [] {
    std::array<std::int8_t, 256> values;
    values.fill(-1);
    for (std::size_t i = 0; i < base64_alphabet.size(); ++i)
        values[static_cast<unsigned char>(base64_alphabet[i])] = static_cast<std::int8_t>(i);
    return values;
}();

std::uint64_t read_word(const std::uint8_t* bytes) {
    std::uint64_t word = 0;
    for (int i = 0; i < 8; ++i) word |= std::uint64_t{bytes[i]} << (8 * i);
    return word;
}

struct SipState {
    std::uint64_t v0, v1, v2, v3;

    void rounds(int count) {
        for (; count > 0; --count) {
            v0 += v1, v2 += v3;
            v1 = std::rotl(v1, 13) ^ v0, v3 = std::rotl(v3, 16) ^ v2;
            v0 = std::rotl(v0, 32);
            v2 += v1, v0 += v3;
            v1 = std::rotl(v1, 17) ^ v2, v3 = std::rotl(v3, 21) ^ v0;
            v2 = std::rotl(v2, 32);
        }
    }
    void absorb(std::uint64_t word, int count) {
        v3 ^= word;
        rounds(count);
        v0 ^= word;
    }
};

}  // namespace

// --- SHA and MD5 ----------------------------------------------------------------------------------

template <std::size_t Size>
Sha<Size>::Sha() {
    using Context = typename Functions<Size>::Context;
    static_assert(sizeof(Context) <= sizeof(state_) && alignof(Context) <= alignof(Sha));
    Functions<Size>::init(reinterpret_cast<Context*>(state_.data()));
}

template <std::size_t Size>
Sha<Size>& Sha<Size>::update(ByteView data) {
    using Context = typename Functions<Size>::Context;
    Functions<Size>::update(reinterpret_cast<Context*>(state_.data()), data.data(), data.size());
    return *this;
}

template <std::size_t Size>
std::array<std::uint8_t, Size> Sha<Size>::finish() {
    using Context = typename Functions<Size>::Context;
    std::array<std::uint8_t, Size> sum;
    Functions<Size>::finish(sum.data(), reinterpret_cast<Context*>(state_.data()));
    *this = Sha();
    return sum;
}

template class Sha<20>;
template class Sha<32>;

Sha1Sum sha1(ByteView data) { return Sha1().update(data).finish(); }
Sha256Sum sha256(ByteView data) { return Sha256().update(data).finish(); }

std::array<std::uint8_t, 16> md5(ByteView data) {
    std::array<std::uint8_t, 16> sum;
    MD5(data.data(), data.size(), sum.data());
    return sum;
}

// --- SipHash --------------------------------------------------------------------------------------

template <int C, int D>
SipHash<C, D>::SipHash(std::uint64_t key0, std::uint64_t key1)
    : v0_(key0 ^ 0x736f6d6570736575),
      v1_(key1 ^ 0x646f72616e646f6d),
      v2_(key0 ^ 0x6c7967656e657261),
      v3_(key1 ^ 0x7465646279746573) {}

template <int C, int D>
SipHash<C, D>& SipHash<C, D>::update(ByteView data) {
    SipState state{v0_, v1_, v2_, v3_};
    std::size_t i = 0;
    auto take_byte = [&] {
        tail_ |= std::uint64_t{data[i++]} << (8 * (length_ % 8));
        if (++length_ % 8 == 0) {
            state.absorb(tail_, C);
            tail_ = 0;
        }
    };
    while (length_ % 8 != 0 && i < data.size()) take_byte();
    for (; data.size() - i >= 8; i += 8, length_ += 8) state.absorb(read_word(data.data() + i), C);
    while (i < data.size()) take_byte();
    v0_ = state.v0, v1_ = state.v1, v2_ = state.v2, v3_ = state.v3;
    return *this;
}

template <int C, int D>
std::uint64_t SipHash<C, D>::finish() const {
    SipState state{v0_, v1_, v2_, v3_};
    state.absorb(tail_ | length_ << 56, C);
    state.v2 ^= 0xff;
    state.rounds(D);
    return state.v0 ^ state.v1 ^ state.v2 ^ state.v3;
}

template class SipHash<1, 3>;
template class SipHash<2, 4>;

// --- Bytes as text --------------------------------------------------------------------------------

int hex_digit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return -1;
}

std::string hex(ByteView data) {
    std::string text;
    text.reserve(data.size() * 2);
    for (std::uint8_t byte : data) {
        text += "0123456789abcdef"[byte >> 4];
        text += "0123456789abcdef"[byte & 15];
    }
    return text;
}

std::optional<Bytes> parse_hex(std::string_view text) {
    if (text.size() % 2 != 0) return std::nullopt;
    Bytes bytes;
    bytes.reserve(text.size() / 2);
    for (std::size_t i = 0; i < text.size(); i += 2) {
        const int high = hex_digit(text[i]);
        const int low = hex_digit(text[i + 1]);
        if (high < 0 || low < 0) return std::nullopt;
        bytes.push_back(static_cast<std::uint8_t>(high << 4 | low));
    }
    return bytes;
}

std::string base64(ByteView data) {
    std::string text;
    text.reserve((data.size() + 2) / 3 * 4);
    for (std::size_t i = 0; i < data.size(); i += 3) {
        const std::size_t count = std::min<std::size_t>(3, data.size() - i);
        std::uint32_t group = 0;
        for (std::size_t j = 0; j < 3; ++j) group = group << 8 | (j < count ? data[i + j] : 0u);
        for (std::size_t j = 0; j < 4; ++j)
            text += j <= count ? base64_alphabet[group >> (18 - 6 * j) & 63] : '=';
    }
    return text;
}

std::optional<Bytes> parse_base64(std::string_view text) {
    if (text.size() % 4 != 0) return std::nullopt;
    std::size_t padding = 0;
    while (padding < 2 && text.ends_with('=')) {
        text.remove_suffix(1);
        ++padding;
    }
    Bytes bytes;
    bytes.reserve(text.size() / 4 * 3 + 2);
    std::uint32_t bits = 0;
    int held = 0;
    for (char c : text) {
        const int value = base64_values[static_cast<unsigned char>(c)];
        if (value < 0) return std::nullopt;
        bits = bits << 6 | static_cast<std::uint32_t>(value);
        held += 6;
        if (held >= 8) {
            held -= 8;
            bytes.push_back(static_cast<std::uint8_t>(bits >> held));
            bits &= (1u << held) - 1;
        }
    }
    if (bits != 0) return std::nullopt;
    return bytes;
}

}  // namespace qv
