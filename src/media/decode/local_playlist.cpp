#include "src/media/decode/local_playlist.h"

#include <array>
#include <utility>

#include "base/text.h"
#include "platform/files.h"
#include "platform/paths.h"
#include "src/media/private_media.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view signature = "#EXTM3U";
constexpr std::string_view file_scheme = "file:";
constexpr std::uint64_t max_playlist_bytes = std::uint64_t{16} << 20;

bool is_playlist(InputStream& stream) {
    std::array<std::uint8_t, signature.size()> head{};
    return stream.read_at(0, head) && ByteView(head).text() == signature;
}

// FFmpeg waits for more segments of a live playlist for as long as that tells it to.
bool is_complete(const fs::path& playlist) {
    const auto text = platform::read_file(playlist, max_playlist_bytes);
    return text && (!text->contains("#EXTINF") || trim(*text).ends_with("\n#EXT-X-ENDLIST"));
}

class LocalPlaylist final : public InputStream {
public:
    LocalPlaylist(std::unique_ptr<InputStream> file, fs::path path)
        : file_(std::move(file)), path_(std::move(path)) {}

    Result<std::size_t> read_at(std::uint64_t offset, std::span<std::uint8_t> buffer) override {
        return file_->read_at(offset, buffer);
    }
    std::optional<std::uint64_t> size() override { return file_->size(); }

    Result<std::unique_ptr<InputStream>> open_nested(std::string_view address) override {
        if (!address.starts_with(file_scheme)) return InputStream::open_nested(address);
        QV_TRY(const auto path, platform::canonical_path(address.substr(file_scheme.size())));
        if (!may_read(path)) return InputStream::open_nested(address);
        QV_TRY(auto stream, open_file_stream(path));
        if (is_playlist(*stream) && !is_complete(path)) return InputStream::open_nested(address);
        return stream;
    }

private:
    // What is learnt of a segment is kept under the playlist's name, and forgotten with its folder.
    bool may_read(const fs::path& segment) const {
        const auto folder = platform::canonical_path(path_.parent_path() / ".");
        return folder && platform::lies_within(segment, *folder) &&
               (!is_private_media(segment.native()) || is_private_media(path_.native()));
    }

    std::unique_ptr<InputStream> file_;
    fs::path path_;
};

}  // namespace

Result<std::unique_ptr<InputStream>> open_file_or_playlist(const fs::path& path) {
    QV_TRY(auto file, open_file_stream(path));
    if (!is_playlist(*file) || !is_complete(path)) return file;
    return std::make_unique<LocalPlaylist>(std::move(file), path);
}

}  // namespace qv::media
