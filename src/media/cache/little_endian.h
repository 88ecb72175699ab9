// The fields of the cache files: little-endian numbers and runs of bytes, without padding.
#pragma once

#include <bit>
#include <cstddef>
#include <cstring>
#include <type_traits>
#include <utility>

#include "base/bytes.h"

namespace qv::media {

static_assert(std::endian::native == std::endian::little, "numbers are copied as they lie in memory");

class LittleEndianWriter {
public:
    LittleEndianWriter& bytes(ByteView field) {
        const std::size_t offset = written_.size();
        written_.resize(offset + field.size());
        if (!field.empty()) std::memcpy(&written_[offset], field.data(), field.size());
        return *this;
    }
    template <class T>
    LittleEndianWriter& number(T value) {
        static_assert(std::is_arithmetic_v<T>);
        return bytes(std::bit_cast<std::array<std::uint8_t, sizeof(T)>>(value));
    }
    // The length as a Length, then the bytes.
    template <class Length>
    LittleEndianWriter& counted(ByteView field) {
        return number(static_cast<Length>(field.size())).bytes(field);
    }

    ByteView written() const { return written_; }
    Bytes finish() && { return std::move(written_); }

private:
    Bytes written_;
};

// A field that runs past the end reads as empty or 0, and so do all after it. Test `ok` before trusting any.
class LittleEndianReader {
public:
    explicit LittleEndianReader(ByteView data) : rest_(data) {}

    ByteView bytes(std::size_t count) {
        ok_ = ok_ && count <= rest_.size();
        if (!ok_) return {};
        return std::exchange(rest_, rest_.subspan(count)).first(count);
    }
    template <class T>
    T number() {
        static_assert(std::is_arithmetic_v<T>);
        T value{};
        if (const ByteView field = bytes(sizeof(T)); ok_) std::memcpy(&value, field.data(), sizeof(T));
        return value;
    }
    template <class Length>
    ByteView counted() {
        return bytes(number<Length>());
    }

    ByteView rest() const { return rest_; }
    bool ok() const { return ok_; }

private:
    ByteView rest_;
    bool ok_ = true;
};

}  // namespace qv::media
