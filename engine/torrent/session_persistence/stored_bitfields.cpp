#include "engine/torrent/session_persistence/stored_bitfields.h"

#include "base/text.h"
#include "engine/torrent/session_persistence/store_files.h"
#include "net/on_pool.h"
#include "platform/files.h"

namespace qv::engine {

net::Task<Result<std::optional<HaveBitfield>>> StoredBitfields::load_bitfield(Id160 info_hash,
                                                                              net::Semaphore disk_permits) {
    auto loaded =
        co_await spawn_bitfield_flusher(bitfield_file_path(folder_, info_hash), std::move(disk_permits));
    if (loaded) co_return std::optional(*std::move(loaded));
    if (loaded.error().kind() == ErrorKind::not_found) co_return std::optional<HaveBitfield>();
    co_return fail(loaded.error());
}

net::Task<Result<>> StoredBitfields::clear_bitfield(Id160 info_hash) {
    return net::on_pool([path = bitfield_file_path(folder_, info_hash)] {
        return with_context(platform::remove_file(path), "error removing " + qv::quoted(path.native()));
    });
}

net::Task<Result<HaveBitfield>> StoredBitfields::store_initial_bitfield(Id160 info_hash, Bitfield bits,
                                                                        net::Semaphore disk_permits) {
    const auto path = bitfield_file_path(folder_, info_hash);
    auto write = [path, bytes = bits.bytes()] { return write_store_file(path, bytes); };
    const Result<> written = co_await net::run_blocking(disk_permits, std::move(write));
    QV_CO_TRY(with_context(written, "error writing bitslice to " + qv::quoted(path.native())));
    auto opened = co_await spawn_bitfield_flusher(path, disk_permits);
    co_return with_context(std::move(opened),
                           "error constructing MmapBitV from file " + qv::quoted(path.native()));
}

}  // namespace qv::engine
