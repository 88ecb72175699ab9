#include "engine/torrent/storage/disk_storage.h"

#include <fmt/core.h>

#include <cerrno>

#include "base/text.h"
#include "platform/files.h"

namespace qv::engine {

Result<> DiskStorage::pread_exact(std::size_t file, std::uint64_t offset, std::span<std::uint8_t> buffer) {
    return access(file, [&](const platform::File& open) -> Result<> {
        QV_TRY(const std::size_t count, open.read_at(offset, buffer));
        if (count < buffer.size()) return fail("eof", ErrorKind::unexpected_end);
        return {};
    });
}

Result<> DiskStorage::pwrite_all(std::size_t file, std::uint64_t offset, ByteView bytes) {
    return access(file, [&](const platform::File& open) -> Result<> {
        auto written = open.write_at(offset, bytes);
        if (written || written.error().system_code() != EBADF) return written;
        return fail("this user may only read the file", ErrorKind::access_denied);
    });
}

Result<> DiskStorage::ensure_file_length(std::size_t file, std::uint64_t length) {
    return access(file, [&](const platform::File& open) -> Result<> {
        QV_TRY(const auto info, open.info());
        if (info.size == length) return {};  // or a film that is complete would get a new date
        return open.resize(length);
    });
}

Result<platform::File> open_torrent_file(const std::filesystem::path& path, platform::OpenFor writing) {
    auto file = platform::File::open(path, writing);
    if (file || file.error().kind() != ErrorKind::access_denied) return file;
    auto readable = platform::File::open(path, platform::OpenFor::reading);
    return readable ? std::move(readable) : std::move(file);
}

Result<platform::File> create_torrent_file(const std::filesystem::path& path, bool allow_overwrite,
                                           std::string_view create_failure) {
    if (path.has_parent_path()) QV_TRY(platform::create_folders(path.parent_path()));
    const std::string name = qv::quoted(path.native());
    if (allow_overwrite) {
        return with_context(open_torrent_file(path, platform::OpenFor::creating),
                            fmt::format("error opening {} in read/write mode", name));
    }
    return with_context(platform::File::open(path, platform::OpenFor::creating_new),
                        fmt::format("{} {}", create_failure, name));
}

Result<bool> remove_folder_if_empty(const std::filesystem::path& path) {
    const std::string name = qv::quoted(path.native());
    if (!platform::is_folder(path, platform::Links::keep)) {
        return fail(fmt::format("cannot remove dir: {} is not a directory", name));
    }
    QV_TRY(const auto entries, platform::list_folder(path, 1));
    if (!entries.empty()) return false;
    QV_TRY(with_context(platform::remove_empty_folder(path), "error removing " + name));
    return true;
}

}  // namespace qv::engine
