#include "src/media/decode/input_stream.h"

#include <utility>

#include "platform/open_file.h"

namespace qv::media {
namespace {

class FileStream final : public InputStream {
public:
    explicit FileStream(platform::File file) : file_(std::move(file)) {}

    Result<std::size_t> read_at(std::uint64_t offset, std::span<std::uint8_t> buffer) override {
        return file_.read_at(offset, buffer);
    }

    std::optional<std::uint64_t> size() override {
        const auto info = file_.info();
        return info ? std::optional(info->size) : std::nullopt;
    }

private:
    platform::File file_;
};

}  // namespace

Result<std::unique_ptr<InputStream>> InputStream::open_nested(std::string_view /*address*/) {
    return fail("the film names another resource", ErrorKind::access_denied);
}

Result<std::unique_ptr<InputStream>> open_file_stream(const std::filesystem::path& path) {
    QV_TRY(auto file, platform::File::open(path, platform::OpenFor::reading));
    return std::make_unique<FileStream>(std::move(file));
}

}  // namespace qv::media
