#include "src/media/intro/fingerprint_source.h"

#include <algorithm>
#include <filesystem>
#include <optional>
#include <utility>

#include "platform/files.h"
#include "src/media/cache/cache_files.h"
#include "src/media/intro/fingerprint_turn.h"
#include "src/media/media_source.h"

namespace qv::media {
namespace {

class LocalFileReading final : public FingerprintReading {
public:
    LocalFileReading(std::string name, std::filesystem::path file, const platform::FileInfo& info,
                     std::shared_ptr<DiskWatch> disk)
        : disk_(std::move(disk)),
          file_(std::move(file)),
          key_{std::move(name), info.size,
               static_cast<std::uint64_t>(std::max<std::int64_t>(modified_nanoseconds(info), 0))} {}

    ~LocalFileReading() override { disk_->go_on(std::chrono::seconds::max()); }
    LocalFileReading(const LocalFileReading&) = delete;
    LocalFileReading& operator=(const LocalFileReading&) = delete;

    FingerprintKey key() const override { return key_; }

    Result<MediaInput> open() override {
        disk_->go_on();
        QV_TRY(with_context(open_file_stream(file_), "open"));  // a silent disk gets no turn
        disk_->go_on(std::chrono::seconds::max());
        turn_.emplace();
        // The deadline holds only between two reads.
        if (!disk_->go_on(fingerprint_timeout + film_disk_timeout)) return disk_silence();
        return open_media_input(key_.text,
                                std::make_shared<ReadGuard>(ReadLimits{.deadline = fingerprint_timeout}));
    }

private:
    std::shared_ptr<DiskWatch> disk_;
    std::filesystem::path file_;
    FingerprintKey key_;
    std::optional<FingerprintTurn> turn_;
};

}  // namespace

FingerprintSource local_file_source(const std::string& source, std::shared_ptr<DiskWatch> disk) {
    return {cached_name(source),
            [source, disk = std::move(disk)](SoundWindow) -> Result<std::unique_ptr<FingerprintReading>> {
                if (!disk->go_on()) return disk_silence();
                const std::filesystem::path file = path_of_source(source).value_or(source);
                QV_TRY(const auto info, with_context(platform::file_info(file), source));
                disk->go_on();  // the caches are next
                return std::make_unique<LocalFileReading>(cached_name(source), file, info, disk);
            }};
}

}  // namespace qv::media
