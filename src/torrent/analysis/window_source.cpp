#include "src/torrent/analysis/window_source.h"

#include <algorithm>
#include <optional>

#include "base/text.h"
#include "src/media/intro/fingerprint_turn.h"

namespace qv::torrent {
namespace {

class TorrentRangeReader final : public media::InputStream {
public:
    // `file` and `failed` outlive it.
    TorrentRangeReader(std::unique_ptr<InputStream> disk, const WindowFile& file, bool& failed)
        : disk_(std::move(disk)), file_(file), failed_(failed) {}

    Result<std::size_t> read_at(std::uint64_t offset, std::span<std::uint8_t> buffer) override {
        if (offset >= file_.size) return 0;
        const auto window = std::ranges::upper_bound(file_.windows, offset, {}, &ByteRange::end);
        if (window != file_.windows.end() && window->start <= offset) {
            const std::size_t size = std::min<std::uint64_t>(buffer.size(), window->end - offset);
            const auto count = disk_->read_at(offset, buffer.first(size));
            if (count.value_or(0) > 0) return count;
        }
        failed_ = true;
        return fail("this part of the file is not on the disk");
    }

    std::optional<std::uint64_t> size() override { return file_.size; }

private:
    std::unique_ptr<InputStream> disk_;
    const WindowFile& file_;
    bool& failed_;
};

class TorrentPartReading final : public media::FingerprintReading {
public:
    explicit TorrentPartReading(WindowFile file) : file_(std::move(file)) {}

    media::FingerprintKey key() const override {
        return {.text = path_text(file_.path).append(media::torrent_part_suffix), .size = file_.size};
    }

    Result<media::MediaInput> open() override {
        QV_TRY(auto disk, with_context(media::open_file_stream(file_.path), "open"));
        turn_.emplace();
        return media::open_media_input(
            std::make_unique<TorrentRangeReader>(std::move(disk), file_, failed_), file_.path.native(),
            std::make_shared<media::ReadGuard>(media::ReadLimits{.deadline = media::fingerprint_timeout}));
    }

    bool was_complete() const override { return !failed_; }

private:
    WindowFile file_;
    bool failed_ = false;
    std::optional<media::FingerprintTurn> turn_;
};

}  // namespace

media::FingerprintSource torrent_part_source(const WindowFile& file) {
    return {path_text(file.path),
            [file](media::SoundWindow) -> Result<std::unique_ptr<media::FingerprintReading>> {
                return std::make_unique<TorrentPartReading>(file);
            }};
}

}  // namespace qv::torrent
