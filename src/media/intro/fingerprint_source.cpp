#include "src/media/intro/fingerprint_source.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "platform/files.h"
#include "src/media/cache/cache_files.h"
#include "src/media/intro/fingerprint_turn.h"

namespace qv::media {
namespace {

class LocalFileReading final : public FingerprintReading {
public:
    LocalFileReading(std::string path, const platform::FileInfo& info)
        : key_{std::move(path), info.size,
               static_cast<std::uint64_t>(std::max<std::int64_t>(modified_nanoseconds(info), 0))} {}

    FingerprintKey key() const override { return key_; }

    Result<MediaInput> open() override {
        QV_TRY(with_context(open_file_stream(key_.text), "open"));  // a silent disk gets no turn
        turn_.emplace();
        return open_media_input(key_.text,
                                std::make_shared<ReadGuard>(ReadLimits{.deadline = fingerprint_timeout}));
    }

private:
    FingerprintKey key_;
    std::optional<FingerprintTurn> turn_;
};

}  // namespace

FingerprintSource local_file_source(const std::string& path) {
    return {path, [path](SoundWindow) -> Result<std::unique_ptr<FingerprintReading>> {
                QV_TRY(const auto info, with_context(platform::file_info(path), path));
                return std::make_unique<LocalFileReading>(path, info);
            }};
}

}  // namespace qv::media
