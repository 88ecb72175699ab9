#include "src/torrent/dirs/offline_file.h"

#include "base/text.h"
#include "platform/files.h"
#include "platform/log.h"
#include "src/torrent/dirs/disk_usage.h"
#include "src/torrent/dirs/kept_metainfo.h"
#include "src/torrent/dirs/roots.h"

namespace qv::torrent {
namespace {

namespace fs = std::filesystem;

constexpr std::uint64_t tolerated_fraction = 64;

Result<> check_present(const fs::path& path, std::uint64_t length) {
    const auto info = platform::file_info(path);
    if (!info) return fail("no such file");
    if (info->size != length) return fail(fmt::format("{} bytes, torrent says {}", info->size, length));
    const std::uint64_t allocated = allocated_file_size(path, length);
    if (allocated + length / tolerated_fraction < length) {
        return fail(fmt::format("only {} of {} bytes allocated — incomplete", allocated, length));
    }
    return {};
}

void log_missing_metainfo(const std::string& info_hash, const Error& error) {
    if (error.kind() == ErrorKind::invalid_input) {
        platform::log_line("[poster] cached metadata for {} unreadable: {}", info_hash, error.message());
    } else {
        platform::log_line("[poster] no cached metadata for {}: {}", info_hash, error.message());
    }
}

}  // namespace

std::optional<std::string> find_offline_torrent_file(const fs::path& default_dir,
                                                     const std::string& info_hash, std::uint64_t index) {
    const auto hash = Id160::from_hex(info_hash);
    if (!hash) return std::nullopt;
    const auto roots = load_torrent_roots(default_dir);
    if (!roots) return std::nullopt;
    const auto kept = read_kept_metainfo(default_dir, *hash);
    if (!kept) {
        log_missing_metainfo(info_hash, kept.error());
        return std::nullopt;
    }
    const auto& files = kept->metainfo.info->files;
    if (index >= files.size()) return std::nullopt;

    const fs::path path = torrent_folder_for_name(*roots, *hash, std::nullopt) / files[index].relative_path;
    if (const auto present = check_present(path, files[index].length); !present) {
        platform::log_line("[poster] {}/{}: {}", info_hash, index, present.error().root().text());
        return std::nullopt;
    }
    return path_text(path);
}

}  // namespace qv::torrent
