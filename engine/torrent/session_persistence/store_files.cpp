#include "engine/torrent/session_persistence/store_files.h"

#include "base/text.h"
#include "platform/files.h"
#include "platform/open_file.h"

namespace qv::engine {

std::filesystem::path session_file_path(const std::filesystem::path& folder) {
    return folder / "session.json";
}

std::filesystem::path torrent_file_path(const std::filesystem::path& folder, const Id160& info_hash) {
    return folder / (info_hash.hex() + ".torrent");
}

std::filesystem::path bitfield_file_path(const std::filesystem::path& folder, const Id160& info_hash) {
    return folder / (info_hash.hex() + ".bitv");
}

Result<> write_store_file(const std::filesystem::path& path, ByteView content) {
    const std::string temporary = path.native() + ".tmp";
    const std::string name = qv::quoted(path.filename().native());  // the viewer may read it in a message
    QV_TRY(const auto file, with_context(platform::File::open(temporary, platform::OpenFor::emptying,
                                                              platform::Access::owner_only),
                                         "error opening " + name));
    Result<> written = file.write_at(0, content);
    if (written) written = file.flush();
    QV_TRY(with_context(written, "error writing " + name));
    return with_context(platform::rename_path(temporary, path), "error renaming persistence file");
}

}  // namespace qv::engine
