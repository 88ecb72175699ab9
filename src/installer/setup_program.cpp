#include "src/installer/setup_program.h"

#include <cstdint>

#include "base/big_endian.h"

namespace qv::installer {

namespace {

constexpr std::string_view mark = "QVSETUP1";
constexpr std::size_t trailer_size = sizeof(std::uint64_t) + mark.size();

}  // namespace

std::string make_setup_program(ByteView helper, ByteView package_file) {
    Bytes length;
    append_big_endian<std::uint64_t>(length, package_file.size());
    return std::string(helper.text())
        .append(package_file.text())
        .append(ByteView(length).text())
        .append(mark);
}

std::optional<ByteView> package_in_setup_program(ByteView program) {
    if (program.size() < trailer_size || !program.text().ends_with(mark)) return std::nullopt;
    const auto length = read_big_endian<std::uint64_t>(program.last(trailer_size));
    const auto before_trailer = program.first(program.size() - trailer_size);
    if (length > before_trailer.size()) return std::nullopt;
    return before_trailer.last(length);
}

}  // namespace qv::installer
