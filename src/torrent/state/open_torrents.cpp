#include "src/torrent/state/open_torrents.h"

#include <algorithm>
#include <mutex>

#include "engine/torrent/session/session.h"
#include "net/on_pool.h"
#include "platform/log.h"
#include "src/torrent/state/file_progress.h"

namespace qv::torrent {
namespace {

using namespace std::chrono_literals;
using engine::TorrentStateKind;

constexpr auto initialization_timeout = 60s;
constexpr auto slow_initialization = 250ms;
// How long a change of a torrent, whose disk may have gone silent, holds up those of others.
constexpr auto resume_timeout = 5s;
constexpr auto pause_timeout = 1s;  // the next film waits for it

// On the torrent's disk, where it may have to wait for the checks of others.
std::uint64_t checked_bytes(const engine::EngineSession& session, const engine::TorrentHandle& torrent) {
    const auto disk_of = [](const engine::TorrentHandle& one) {
        return one.shared().options.output_folder.parent_path();
    };
    std::uint64_t bytes = 0;
    for (const TorrentPtr& other : session.torrents()) {
        if (disk_of(*other) != disk_of(torrent)) continue;
        const bool is_checking = other->state() == TorrentStateKind::initializing;
        bytes += is_checking ? other->torrent_stats_snapshot().progress_bytes
                             : other->info().lengths.total_length();
    }
    return bytes;
}

// The check of a large film may take many minutes. It has failed when nothing is checked for one.
net::Task<Result<>> await_check(SessionPtr session, TorrentPtr torrent) {
    for (;;) {
        const std::uint64_t checked = checked_bytes(*session, *torrent);
        const auto asked = net::now();
        const Result<> ended =
            co_await net::with_timeout(initialization_timeout, torrent->wait_until_initialized());
        const bool timed_out = !ended && net::now() - asked >= initialization_timeout;
        if (!timed_out) co_return with_context(ended, "initializing");
        if (checked_bytes(*session, *torrent) == checked) {
            co_return fail("torrent did not initialize in time", ErrorKind::timed_out);
        }
    }
}

net::Task<Result<>> await_torrent_initialized(SessionPtr session, TorrentPtr torrent) {
    const auto start = net::now();
    const Result<> ended = co_await await_check(std::move(session), std::move(torrent));
    const auto took = std::chrono::floor<std::chrono::milliseconds>(net::now() - start);
    if (took > slow_initialization) platform::log_line("[torrent] initialize took {} ms", took.count());
    co_return ended;
}

// A change that the disk holds up goes on by itself.
net::Task<Result<>> change_in_time(net::Task<Result<>> change, net::Clock::duration timeout) {
    const auto asked = net::now();
    const Result<> changed = co_await net::with_timeout(timeout, std::move(change));
    if (!changed && net::now() - asked >= timeout) {
        co_return fail("the disk does not answer", ErrorKind::timed_out);
    }
    co_return changed;
}

net::Task<> keep_torrents_task(std::shared_ptr<OpenTorrents> torrents) {
    co_await torrents->update_kept_torrents();
}

// False when the check has ended meanwhile and the torrent is live.
bool continue_check_paused(const TorrentPtr& torrent) {
    return torrent->state() == TorrentStateKind::initializing && torrent->start_torrent(std::nullopt, true);
}

}  // namespace

struct OpenTorrents::Entry {
    explicit Entry(TorrentPtr handle) : torrent(std::move(handle)) {}

    // Whether the file was not selected before. An index that the engine refuses changes nothing.
    Result<bool> select(std::size_t index) {
        const std::scoped_lock lock(mutex);
        std::set<std::size_t> wanted = selected;
        if (!wanted.insert(index).second) return false;
        QV_TRY(with_context(torrent->update_only_files(wanted), "only_files"));
        selected = std::move(wanted);
        return true;
    }

    const TorrentPtr torrent;
    std::mutex mutex;  // makes selections take turns, so that an older one never replaces a newer one
    std::set<std::size_t> selected;
};

// --- The table --------------------------------------------------------------------------------------

SessionPtr OpenTorrents::session() const {
    return slot_.with([](const Slot& slot) { return slot.session; });
}

std::shared_ptr<OpenTorrents::Entry> OpenTorrents::find_entry(const std::string& key) const {
    return slot_.with([&](const Slot& slot) {
        const auto found = slot.entries.find(key);
        return found == slot.entries.end() ? nullptr : found->second;
    });
}

TorrentPtr OpenTorrents::find(const std::string& key) const {
    const auto entry = find_entry(key);
    return entry ? entry->torrent : nullptr;
}

SessionPtr OpenTorrents::replace_session(SessionPtr session) {
    return slot_.with([&](Slot& slot) { return std::exchange(slot, Slot{std::move(session)}); }).session;
}

void OpenTorrents::open(const TorrentPtr& torrent) {
    slot_.with([&](Slot& slot) {
        auto& entry = slot.entries[torrent->info_hash().hex()];
        if (!entry || entry->torrent != torrent) entry = std::make_shared<Entry>(torrent);
    });
}

void OpenTorrents::close(const std::string& key) {
    slot_.with([&](Slot& slot) { return slot.entries.extract(key); });
}

// --- What downloads ---------------------------------------------------------------------------------

net::Task<Result<TorrentPtr>> OpenTorrents::select_file_and_resume(std::string key, std::uint64_t index) {
    const auto entry = find_entry(key);
    const SessionPtr running = session();
    if (!running) co_return fail("no torrent session", ErrorKind::not_found);
    if (!entry) co_return fail("unknown torrent", ErrorKind::not_found);
    const TorrentPtr torrent = entry->torrent;
    QV_CO_TRY(co_await await_torrent_initialized(running, torrent));
    if (is_torrent_file_complete(*torrent, index)) co_return torrent;

    const auto current = find_entry(key);
    if (!current) co_return fail("unknown torrent", ErrorKind::not_found);
    if (current != entry) co_return fail("torrent replaced");
    QV_CO_TRY(const bool is_new, entry->select(index));
    if (is_new) co_await running->persist_torrent_change(torrent);

    // A task of its own: a reader that leaves must not cut it off between the resume and the keep update.
    auto resuming = net::spawn(resume(shared_from_this(), running, torrent));
    QV_CO_TRY(const Result<> resumed, co_await resuming);
    QV_CO_TRY(resumed);
    QV_CO_TRY(co_await await_torrent_initialized(running, torrent));
    co_return torrent;
}

net::Task<Result<>> OpenTorrents::resume(std::shared_ptr<OpenTorrents> self, SessionPtr session,
                                         TorrentPtr torrent) {
    const auto turn = co_await self->keep_lock_.lock();
    if (!torrent->is_paused()) co_return Result<>();
    const Result<> resumed = co_await change_in_time(session->unpause_torrent(torrent), resume_timeout);
    QV_CO_TRY(with_context(resumed, "unpause"));
    const std::string key = torrent->info_hash().hex();
    self->paused_by_keep_.erase(key);
    if (!self->keep_request_.get().kept.contains(key)) self->update_in_background();
    co_return Result<>();
}

void OpenTorrents::keep(KeepRequest request) {
    keep_request_.set(std::move(request));
    update_in_background();
}

void OpenTorrents::update_in_background() { net::spawn(keep_torrents_task(shared_from_this())); }

net::Task<> OpenTorrents::update_kept_torrents() {
    const auto turn = co_await keep_lock_.lock();
    const KeepRequest request = keep_request_.get();
    const Slot slot = slot_.get();
    std::erase_if(paused_by_keep_, [&](const std::string& key) { return !slot.entries.contains(key); });
    for (const auto& [key, entry] : slot.entries) {
        const TorrentPtr& torrent = entry->torrent;
        Result<> changed;
        if (!request.kept.contains(key)) {
            if (torrent->is_paused()) continue;
            changed = co_await change_in_time(pause_after_check(slot.session, torrent), pause_timeout);
            if (torrent->is_paused()) paused_by_keep_.insert(key);
        } else if (request.playing == key && !is_torrent_file_complete(*torrent, request.file)) {
            if (paused_by_keep_.erase(key) == 0 || !torrent->is_paused()) continue;
            changed = co_await change_in_time(slot.session->unpause_torrent(torrent), resume_timeout);
            if (torrent->is_paused()) paused_by_keep_.insert(key);  // the disk was silent; for the next time
        }
        if (!changed) platform::log_debug("torrent", "keeping {}: {}", key, changed.error().message());
    }
}

bool OpenTorrents::is_any_kept() const {
    const KeepRequest request = keep_request_.get();
    return std::ranges::any_of(request.kept,
                               [&](const std::string& key) { return find_entry(key) != nullptr; });
}

net::Task<Result<>> pause_after_check(SessionPtr session, TorrentPtr torrent) {
    QV_CO_TRY(const bool is_checking, co_await net::on_pool(continue_check_paused, torrent));
    if (!is_checking) co_return co_await session->pause_torrent(torrent);
    co_await session->persist_torrent_change(torrent);
    co_return Result<>();
}

}  // namespace qv::torrent
