#include "engine/torrent/storage/have_bitfield.h"

#include <memory>

#include "base/text.h"
#include "engine/torrent/formats/log_targets.h"
#include "net/blocking.h"
#include "net/named_task.h"
#include "platform/log.h"
#include "platform/open_file.h"

namespace qv::engine {
namespace {

// The bitfield of the most pieces that 32 bits can count.
constexpr std::uint64_t max_bitfield_file_size = std::uint64_t{1} << 29;

struct BitfieldFile {
    std::filesystem::path path;
    platform::File file;
    Bitfield bits;  // as they lie in it
};

Result<std::shared_ptr<BitfieldFile>> load(const std::filesystem::path& path) {
    const std::string name = qv::quoted(path.native());
    QV_TRY(const std::string bytes,
           with_context(platform::read_file(path, max_bitfield_file_size), "error reading " + name));
    QV_TRY(auto file,
           with_context(platform::File::open(path, platform::OpenFor::writing), "error opening " + name));
    return std::make_shared<BitfieldFile>(path, std::move(file), Bitfield::from_bytes(bytes));
}

Bitfield new_pieces(const Bitfield& bits, const Bitfield& old) {
    Bitfield pieces(bits.size());
    for (std::size_t piece = 0; piece < bits.size(); ++piece) {
        pieces.set(piece, bits.test(piece) && !old.test(piece));
    }
    return pieces;
}

void write_copy(BitfieldFile& target, const BitfieldCopy& copy) {
    const auto log_failure = [&](std::string_view what, const Error& error) {
        platform::log_error(storage_log_target, "error {} bitv: {} filename={}", what, error.message(),
                            qv::quoted(target.path.native()));
    };
    if (copy.sync_content) {
        if (const auto synced = copy.sync_content(new_pieces(copy.bits, target.bits)); !synced) {
            log_failure("fsyncing the content before", synced.error());
            return;
        }
    }
    target.bits = copy.bits;
    if (const auto written = target.file.write_at(0, copy.bits.bytes()); !written) {
        log_failure("writing to", written.error());
        if (const auto removed = platform::remove_file(target.path); !removed) {
            log_failure("removing", removed.error());
        }
    } else if (const auto synced = target.file.flush(); !synced) {
        log_failure("fsyncing", synced.error());
    }
}

net::Task<Result<>> run_flusher(std::shared_ptr<BitfieldFile> target, net::Receiver<BitfieldCopy> copies,
                                net::Semaphore disk_permits) {
    while (auto copy = co_await copies.receive()) {
        while (auto newer = copies.try_receive()) copy = std::move(newer);
        auto job = [target, latest = *std::move(copy)] { write_copy(*target, latest); };
        QV_CO_TRY(co_await net::run_blocking(disk_permits, std::move(job)));
    }
    co_return Result<>();
}

}  // namespace

HaveBitfield::~HaveBitfield() {
    if (const auto flushed = flush(); !flushed) {
        platform::log_warn(storage_log_target, "error flushing bitv on drop: {}", flushed.error().message());
    }
}

Result<> HaveBitfield::flush() const {
    if (flusher_ && !flusher_->push({bits_, sync_content_})) {
        return fail("flusher task is dead", ErrorKind::closed);
    }
    return {};
}

net::Task<Result<HaveBitfield>> spawn_bitfield_flusher(std::filesystem::path path,
                                                       net::Semaphore disk_permits) {
    auto job = [path] { return load(path); };
    QV_CO_TRY(const auto file, co_await net::run_blocking(disk_permits, std::move(job)));
    Bitfield bits = file->bits;
    net::Queue<BitfieldCopy> copies;
    net::spawn_named(std::string(storage_log_target), "DiskBackedBitV::flusher " + qv::quoted(path.native()),
                     net::CancelToken(), run_flusher(file, std::move(copies.receiver), disk_permits));
    co_return HaveBitfield(std::move(bits), std::move(copies.sender));
}

net::Task<Result<std::optional<HaveBitfield>>> InMemoryBitfieldFactory::load_bitfield(
    Id160 /*info_hash*/, net::Semaphore /*disk_permits*/) {
    co_return std::optional<HaveBitfield>();
}

net::Task<Result<>> InMemoryBitfieldFactory::clear_bitfield(Id160 /*info_hash*/) { co_return Result<>(); }

net::Task<Result<HaveBitfield>> InMemoryBitfieldFactory::store_initial_bitfield(
    Id160 /*info_hash*/, Bitfield bits, net::Semaphore /*disk_permits*/) {
    co_return HaveBitfield(std::move(bits));
}

}  // namespace qv::engine
