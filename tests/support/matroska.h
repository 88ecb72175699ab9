// Matroska files written by hand, element by element (RFC 9559). They have no frames.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace qv::test {

// A number of eight bytes, the highest first.
inline std::string matroska_number(std::size_t value) {
    std::string bytes;
    for (int shift = 56; shift >= 0; shift -= 8) bytes += static_cast<char>(value >> shift);
    return bytes;
}

inline std::string matroska_element(std::string_view id, std::string_view body) {
    std::string size = matroska_number(body.size());
    size.front() = '\x01';  // the size itself has eight bytes
    return std::string(id).append(size).append(body);
}

inline std::string matroska_file(std::string_view segment_body) {
    return matroska_element("\x1A\x45\xDF\xA3", "") + matroska_element("\x18\x53\x80\x67", segment_body);
}

// A chapter that lies in another file.
inline std::string linked_chapter() {
    const std::string chapter = matroska_element("\xB6", matroska_element("\x6E\x67", "0123456789abcdef"));
    return matroska_element("\x10\x43\xA7\x70", matroska_element("\x45\xB9", chapter));
}

}  // namespace qv::test
