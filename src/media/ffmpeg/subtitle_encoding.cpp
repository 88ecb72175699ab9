#include "src/media/ffmpeg/subtitle_encoding.h"

#include "base/encoding.h"
#include "platform/files.h"

namespace qv::media {

namespace {

constexpr std::uint64_t max_text_size = 32 << 20;

}  // namespace

FfmpegArguments subtitle_encoding_arguments(const std::filesystem::path& file) {
    const auto text = platform::read_file(file, max_text_size);
    // ffmpeg reads UTF-16 by its mark, and a film names its subtitles' encoding.
    if (!text || text->contains('\0')) return {};
    const std::string_view converter = converter_name(guess_encoding(*text));
    if (converter.empty()) return {};
    return {"-sub_charenc", std::string(converter)};
}

}  // namespace qv::media
