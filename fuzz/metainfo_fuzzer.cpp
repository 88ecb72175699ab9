// The input is a .torrent file. What is accepted stays inside its folder and adds up.
#include "engine/torrent/formats/metainfo.h"
#include "fuzz/fuzz_target.h"

namespace qv::fuzz {

void run(std::string_view input) {
    const auto torrent = engine::parse_metainfo(input);
    if (!torrent) return;
    const engine::InfoDictionary& info = *torrent->info;
    QV_ASSERT(info.piece_hashes.size() == info.lengths.total_pieces());

    std::uint64_t offset = 0;
    for (const engine::TorrentFile& file : info.files) {
        const std::filesystem::path path = "/folder" / file.relative_path;
        QV_ASSERT(path.native().starts_with("/folder/") && path.has_filename() &&
                  !path.native().contains('\0'));
        QV_ASSERT(path.lexically_normal().native() == path.native());
        QV_ASSERT(file.offset == offset);
        QV_ASSERT(file.first_piece <= file.end_piece && file.end_piece <= info.lengths.total_pieces());
        offset += file.length;
    }
    QV_ASSERT(offset == info.lengths.total_length());
    const std::uint32_t last = info.lengths.last_piece();
    const engine::ChunkInfo chunk = info.lengths.chunk(last, info.lengths.chunk_count(last) - 1);
    QV_ASSERT(info.lengths.chunk_offset(chunk) + chunk.size == offset);
}

}  // namespace qv::fuzz
