// The bytes of a film, wherever they come from: a file, the downloaded part of a torrent, a plugin's film
// behind its gate. FFmpeg reads nothing but what a stream hands it (see open_media_input).
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "base/result.h"

namespace qv::media {

// Called by the thread that reads the input, which may block. FFmpeg learns of a failure only its system
// code, or "Input/output error": a stream that has more to say keeps that for its owner.
class InputStream {
public:
    virtual ~InputStream() = default;

    // Reads at least one byte, or none at the end.
    virtual Result<std::size_t> read_at(std::uint64_t offset, std::span<std::uint8_t> buffer) = 0;

    // Nothing when it is unknown.
    virtual std::optional<std::uint64_t> size() = 0;

    // Opens a further resource that the container names, such as a segment of a playlist. By default every
    // one is refused.
    virtual Result<std::unique_ptr<InputStream>> open_nested(std::string_view address);
};

// Refuses all but plain files, so it cannot hang on a pipe or a device.
Result<std::unique_ptr<InputStream>> open_file_stream(const std::filesystem::path& path);

}  // namespace qv::media
