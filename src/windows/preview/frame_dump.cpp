#include "src/windows/preview/frame_dump.h"

#include <array>
#include <cstdint>
#include <cstring>
#include <vector>

#include "platform/environment.h"
#include "platform/files.h"
#include "src/media/color/png_writer.h"

namespace qv::windows {

namespace {

namespace fs = std::filesystem;
using platform::Picture;

// Calls `visit` with the 10-bit red, green and blue of each pixel.
template <class Visit>
void for_each_pixel(const Picture& frame, Visit visit) {
    for (std::size_t at = 0; at < frame.pixels.size(); at += sizeof(std::uint32_t)) {
        std::uint32_t word = 0;
        std::memcpy(&word, &frame.pixels[at], sizeof word);
        if (frame.format == platform::PixelFormat::rgb10a2) {
            visit(std::array{word & 1023, (word >> 10) & 1023, (word >> 20) & 1023});
        } else {
            visit(std::array{((word >> 16) & 255) << 2, ((word >> 8) & 255) << 2, (word & 255) << 2});
        }
    }
}

media::ImageSize size_of(const Picture& frame) {
    return {static_cast<std::uint32_t>(frame.size.width), static_cast<std::uint32_t>(frame.size.height)};
}

}  // namespace

std::optional<fs::path> dump_path(const std::string& name) {
    const auto folder = platform::environment_bytes("QVUI_PREVIEW_DUMP");
    if (!folder) return std::nullopt;
    return fs::path(*folder) / name;
}

void dump_bytes(const fs::path& file, ByteView bytes) {
    static_cast<void>(platform::replace_file(file, bytes, {.durable = false}));  // only for diagnosis
}

void dump_frame(const fs::path& file, const Picture& frame) {
    Bytes samples;
    for_each_pixel(frame, [&](const auto& channels) {
        for (const std::uint32_t value : channels) samples.push_back(static_cast<std::uint8_t>(value >> 2));
        samples.push_back(255);
    });
    if (const auto png = media::encode_rgba8_png(size_of(frame), samples)) dump_bytes(file, *png);
}

void dump_deep_frame(const fs::path& file, const Picture& frame) {
    std::vector<std::uint16_t> samples;
    for_each_pixel(frame, [&](const auto& channels) {
        for (const std::uint32_t value : channels)
            samples.push_back(static_cast<std::uint16_t>(value << 6 | value >> 4));
    });
    if (const auto png = media::encode_rgb16_png(size_of(frame), samples)) dump_bytes(file, *png);
}

}  // namespace qv::windows
