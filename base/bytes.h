// How bytes are handed to a function that only reads them.
//
// A ByteView is made from text or from any vector, array or span of bytes, without copying, so digests,
// codecs and writers need one signature each:  sha256("abc"), sha256(file_bytes), sha256(hash_array).
// It owns nothing: what it was made from must outlive it.
#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace qv {

using Bytes = std::vector<std::uint8_t>;

class ByteView : public std::span<const std::uint8_t> {
public:
    using span::span;
    ByteView(std::span<const std::uint8_t> bytes) : span(bytes) {}
    template <std::convertible_to<std::string_view> Text>
    ByteView(const Text& text) : ByteView(std::string_view(text)) {}
    ByteView(std::string_view text) : span(reinterpret_cast<const std::uint8_t*>(text.data()), text.size()) {}

    // The same bytes seen as text, whatever they hold.
    std::string_view text() const { return {reinterpret_cast<const char*>(data()), size()}; }
};

}  // namespace qv
