#include "engine/torrent/torrent_state/initialization.h"

#include <algorithm>
#include <random>
#include <set>

#include "base/text.h"
#include "engine/torrent/formats/log_targets.h"
#include "engine/torrent/storage/file_ops.h"
#include "net/blocking.h"
#include "platform/log.h"
#include "platform/open_file.h"
#include "platform/random.h"

namespace qv::engine {
namespace {

// Of so many random pieces the j-th is checked with a probability of 1 / min(j, max_odds): about five in all.
constexpr std::size_t sample_size = 64;
constexpr std::size_t max_odds = 50;

// Unfinished ones may look whole to the disk, too.
constexpr std::size_t max_wrong_pieces = 8;

std::unexpected<Error> fail_paused() { return fail("initial check paused", ErrorKind::cancelled); }

double to_mib(std::uint64_t bytes) { return static_cast<double>(bytes) / (1024 * 1024); }

// Adds the first had piece of a range.
void add_first(const Bitfield& have, std::uint32_t piece, std::uint32_t end,
               std::set<std::uint32_t>& sample) {
    while (piece < end && !have.test(piece)) ++piece;
    if (piece < end) sample.insert(piece);
}

// Calls `on_hole(piece, end_piece)` with the pieces that reach into each hole of a file. False when its disk
// cannot tell.
template <class OnHole>
bool for_each_hole(const TorrentShared& shared, const TorrentFile& file, OnHole on_hole) {
    const Lengths& lengths = shared.info->lengths;
    const auto opened =
        platform::File::open(shared.options.output_folder / file.relative_path, platform::OpenFor::reading);
    if (!opened) return false;
    for (std::uint64_t at = 0; at < file.length;) {
        const auto data = opened->data_ranges(at, file.length - at, 1);
        if (!data) return false;
        const auto next = data->empty() ? platform::DataRange{file.length, 0} : data->front();
        if (next.offset > at) {
            on_hole(lengths.piece_at(file.offset + at), lengths.piece_at(file.offset + next.offset - 1) + 1);
        }
        at = next.offset + next.length;
    }
    return true;
}

// Adds a had piece for each hole that such pieces reach into. There an older copy of the file, from before
// they arrived, would read as zeros. What a file system itself has made holes of is zeros indeed.
void add_pieces_in_holes(const TorrentShared& shared, const Bitfield& have, std::set<std::uint32_t>& sample) {
    for (const TorrentFile& file : shared.info->files) {
        if (file.attributes.padding || have.count(file.first_piece, file.end_piece) == 0) continue;
        for_each_hole(shared, file,
                      [&](std::uint32_t piece, std::uint32_t end) { add_first(have, piece, end, sample); });
    }
}

// The first had piece of every file, those that lie in holes, and a few others at random.
std::set<std::uint32_t> choose_sample(const TorrentShared& shared, const Bitfield& have) {
    const InfoDictionary& info = *shared.info;
    std::set<std::uint32_t> sample;
    for (const TorrentFile& file : info.files) add_first(have, file.first_piece, file.end_piece, sample);
    if (shared.storage_factory->is_filesystem_storage()) add_pieces_in_holes(shared, have, sample);
    std::vector<std::uint32_t> others;
    for (std::uint32_t piece = 0; piece < info.lengths.total_pieces(); ++piece) {
        if (have.test(piece) && !sample.contains(piece)) others.push_back(piece);
    }
    std::minstd_rand random(platform::random_number<std::uint32_t>());
    std::ranges::shuffle(others, random);
    for (std::size_t j = 1; j <= std::min(sample_size, others.size()); ++j) {
        if (random() % std::min(j, max_odds) == 0) sample.insert(others[j - 1]);
    }
    return sample;
}

bool sample_check_stored_bitfield(const TorrentCheck& check, const Bitfield& have) {
    const InfoDictionary& info = *check.shared->info;
    const FileOps files(info, *check.storage);
    // Before the files get their lengths: that would fill a shortened one with zeros.
    if (!files.files_cover(have)) return false;
    const std::set<std::uint32_t> sample = choose_sample(*check.shared, have);
    return std::ranges::all_of(sample, [&](std::uint32_t piece) {
        check.progress->checked_bytes += info.lengths.total_length() / sample.size();
        return files.compare_hash(piece).value_or(false);
    });
}

bool is_stopped(const TorrentCheck& check) {
    return check.progress->pause_requested || check.progress->abandoned ||
           check.shared->session->token.is_cancelled();
}

// The missing pieces that lie in no hole, so that they may be there.
std::vector<std::uint32_t> choose_unrecorded(const TorrentShared& shared, const Bitfield& have) {
    if (!shared.storage_factory->is_filesystem_storage()) return {};
    Bitfield absent = have;
    const auto exclude = [&](std::uint32_t piece, std::uint32_t end) {
        for (; piece < end; ++piece) absent.set(piece);
    };
    for (const TorrentFile& file : shared.info->files) {
        if (file.attributes.padding || file.length == 0) continue;
        if (have.count(file.first_piece, file.end_piece) == file.end_piece - file.first_piece) continue;
        if (!for_each_hole(shared, file, exclude)) exclude(file.first_piece, file.end_piece);
    }
    std::vector<std::uint32_t> pieces;
    for (std::uint32_t piece = 0; piece < shared.info->lengths.total_pieces(); ++piece) {
        if (!absent.test(piece)) pieces.push_back(piece);
    }
    return pieces;
}

// Pieces that are there though the record lacks them: the player was killed before it wrote them down, or a
// film is back whose disk was away when the torrent was opened.
Result<std::vector<std::uint32_t>> find_unrecorded_pieces(const TorrentCheck& check, const Bitfield& have) {
    const InfoDictionary& info = *check.shared->info;
    const FileOps files(info, *check.storage);
    const std::vector<std::uint32_t> candidates = choose_unrecorded(*check.shared, have);
    std::vector<std::uint32_t> found;
    if (!candidates.empty()) check.progress->checked_bytes = 0;
    for (std::size_t checked = 0; checked < candidates.size(); ++checked) {
        if (is_stopped(check)) return fail_paused();
        if (files.compare_hash(candidates[checked]).value_or(false)) found.push_back(candidates[checked]);
        // The file is another one, which would be read in vain each time.
        if (checked + 1 - found.size() == max_wrong_pieces) break;
        check.progress->checked_bytes += info.lengths.total_length() / candidates.size();
    }
    return found;
}

Result<Bitfield> check_all_pieces(const TorrentCheck& check) {
    CheckProgress& progress = *check.progress;
    progress.checked_bytes = 0;
    return FileOps(*check.shared->info, *check.storage).initial_check([&](std::uint32_t length) -> Result<> {
        if (is_stopped(check)) return fail_paused();
        progress.checked_bytes += length;
        return {};
    });
}

void set_selected_file_lengths(const TorrentCheck& check) {
    const InfoDictionary& info = *check.shared->info;
    const Bitfield selected = selected_files(info, check.only_files);
    for (std::size_t index = 0; index < info.files.size(); ++index) {
        if (!selected.test(index) || check.progress->abandoned) continue;
        const TorrentFile& file = info.files[index];
        if (const auto resized = check.storage->ensure_file_length(index, file.length); !resized) {
            platform::log_warn(state_log_target, "Error setting length for file {} to {}: {} {}", index,
                               file.length, resized.error().root().text(), check.shared->log_fields());
        }
    }
}

net::Task<> clear_stored_bitfield(std::shared_ptr<const TorrentShared> shared) {
    const auto cleared = co_await shared->session->bitfield_factory->clear_bitfield(shared->info->info_hash);
    if (!cleared) {
        platform::log_warn(state_log_target, "error clearing bitfield: {} {}", cleared.error().message(),
                           shared->log_fields());
    }
}

// Nothing when there is none that can be trusted.
net::Task<Result<std::optional<HaveBitfield>>> load_trusted_bitfield(TorrentCheck check) {
    const TorrentShared& shared = *check.shared;
    if (check.discard_stored_bitfield) {
        co_await clear_stored_bitfield(check.shared);
        co_return std::nullopt;
    }
    auto loaded = co_await shared.session->bitfield_factory->load_bitfield(shared.info->info_hash,
                                                                           shared.disk_permits().jobs);
    QV_CO_TRY(auto stored, with_context(std::move(loaded), "error loading have_pieces"));
    if (!stored) co_return std::nullopt;

    const std::size_t expected = shared.info->lengths.bitfield_bytes();
    if (const std::size_t actual = stored->bits().bytes().size(); actual != expected) {
        platform::log_warn(state_log_target,
                           "the bitfield loaded isn't of correct length, ignoring it, will do full check "
                           "actual={} expected={}",
                           actual, expected);
        co_return std::nullopt;
    }
    auto job = [check, have = stored->bits()] { return sample_check_stored_bitfield(check, have); };
    QV_CO_TRY(const bool valid, co_await net::run_blocking(shared.disk_permits().jobs, std::move(job)));
    if (valid) {
        auto search = [check, have = stored->bits()] { return find_unrecorded_pieces(check, have); };
        QV_CO_TRY(const auto found,
                  co_await net::run_blocking(shared.disk_permits().jobs, std::move(search)));
        for (const std::uint32_t piece : found) stored->set(piece);
        co_return stored;
    }
    if (check.progress->abandoned) co_return fail_paused();
    platform::log_warn(state_log_target, "data corrupted, ignoring fastresume data {}", shared.log_fields());
    co_await clear_stored_bitfield(check.shared);
    co_return std::nullopt;
}

net::Task<Result<HaveBitfield>> run_full_check(TorrentCheck check) {
    SessionServices& session = *check.shared->session;
    platform::log_info(state_log_target, "Doing initial checksum validation, this might take a while...");
    const net::Semaphore disk = check.shared->disk_permits().jobs;
    auto job = [check] { return check_all_pieces(check); };
    QV_CO_TRY(Bitfield have, co_await net::run_blocking(disk, std::move(job)));
    if (check.progress->abandoned) co_return fail_paused();
    auto stored = co_await session.bitfield_factory->store_initial_bitfield(check.shared->info->info_hash,
                                                                            std::move(have), disk);
    // Deleted while the file was being written, which then came after the deletion had cleaned up.
    if (stored && check.progress->abandoned) {
        co_await clear_stored_bitfield(check.shared);
        co_return fail_paused();
    }
    co_return with_context(std::move(stored), "error storing initial check bitfield");
}

}  // namespace

net::Task<Result<ChunkTracker>> initialize_torrent(TorrentCheck check) {
    const auto permit = co_await check.shared->disk_permits().checks.acquire();
    if (check.progress->abandoned) co_return fail_paused();
    check.progress->checked_bytes = 0;

    QV_CO_TRY(auto have, co_await load_trusted_bitfield(check));
    if (!have) {
        QV_CO_TRY(have, co_await run_full_check(check));
    }
    if (check.shared->storage_factory->is_filesystem_storage()) {
        have->set_sync([shared = check.shared](const Bitfield& pieces) {
            return sync_pieces(*shared->info, shared->options.output_folder, pieces);
        });
    }
    QV_CO_TRY(ChunkTracker tracker,
              with_context(ChunkTracker::create(check.shared->info, *std::move(have), check.only_files),
                           "error creating chunk tracker"));
    const HaveNeededSelected totals = tracker.totals();
    platform::log_info(
        state_log_target,
        "Initial check results: have {:.1f}Mi, needed {:.1f}Mi, total selected {:.1f}Mi torrent={}",
        to_mib(totals.have), to_mib(totals.needed), to_mib(totals.selected), check.shared->id);

    auto job = [check] { set_selected_file_lengths(check); };
    QV_CO_TRY(co_await net::run_blocking(check.shared->disk_permits().jobs, std::move(job)));
    co_return tracker;
}

}  // namespace qv::engine
