#include "src/guests/guest_changes.h"

#include <chrono>
#include <cstdint>
#include <future>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <thread>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "base/json.h"
#include "base/text.h"
#include "platform/interruptible.h"
#include "platform/locked.h"
#include "platform/log.h"
#include "src/guests/storage_owner.h"
#include "src/guests/waiting_changes.h"
#include "src/home/folders.h"

namespace qv::guests {
namespace {

using namespace std::chrono_literals;
using platform::log_line;

// A closing interface has 5 s (close_timeout in host/host.h), and may have more to do.
constexpr auto closing_timeout = 3s;

// False for a batch that was left before. One thread at a time.
Result<bool> leave(const std::string& changes) {
    static std::uint64_t last_number = 0;
    QV_TRY(const Json batch, with_context(parse_json(changes), "changes"));
    const Json* n = batch.find("n");
    const auto number = n ? n->as_u64() : std::nullopt;
    if (number && *number <= last_number) return false;
    QV_TRY(with_context(leave_guest_changes(home::resolve_first_player_dir(), changes), "storage"));
    // Only now: a batch that failed may be sent again under its number, until a later one is left.
    if (number) last_number = *number;
    return true;
}

// The batches that no thread has left for the first player yet, in the order in which the interface sent
// them. Whoever comes first leaves them all.
struct Outbox {
    using Leave = std::packaged_task<Result<bool>()>;
    platform::Locked<std::vector<Leave>> batches;
    std::mutex leaving;

    void leave_all() {
        const std::scoped_lock one_at_a_time(leaving);
        for (Leave& leave : batches.with([](auto& all) { return std::exchange(all, {}); })) leave();
    }
};

// Puts what has been left into the storage file, unless a player runs that does it.
Result<> write_to_storage_file() {
    const auto folder = home::resolve_first_player_dir();
    for (const platform::Deadline last_turn(2s);;) {
        // Keeps players out while this window writes there. When a player ends, all of its windows may want
        // to save at once: they take turns.
        const auto alone = claim_storage_owner(folder, StorageClaim::exclusive);
        if (alone) return save_waiting_changes(folder);
        if (alone.error().kind() != ErrorKind::busy) return fail(alone.error());
        if (player_runs_in(folder)) return {};
        if (last_turn.passed()) return fail("other windows write there", ErrorKind::busy);
        std::this_thread::sleep_for(10ms);
    }
}

Result<> not_taken(std::size_t size, const Error& reason) {
    log_line("[guest] {} bytes of changes not taken by its storage file: {}", size, reason.message());
    return fail(reason);
}

}  // namespace

std::move_only_function<Result<>()> send_guest_changes(std::string changes) {
    if (!home::guest_dir_env_is_set()) return [] { return fail("not a window opened by another"); };
    static auto& outbox = *new Outbox;
    const std::size_t size = changes.size();
    Outbox::Leave batch([changes = std::move(changes)] { return leave(changes); });
    auto left = batch.get_future();
    outbox.batches.with([&](auto& all) { all.push_back(std::move(batch)); });
    return [size, left = std::move(left)]() mutable -> Result<> {
        outbox.leave_all();
        const Result<bool> fresh = left.get();
        if (!fresh) return not_taken(size, fresh.error());
        if (!*fresh) return {};
        // The batch is safe already.
        if (auto written = write_to_storage_file(); !written) {
            log_line("[guest] changes wait for the next player: {}", written.error().message());
        }
        return {};
    };
}

Result<> save_guest_changes_now(std::string changes) {
    const std::size_t size = changes.size();
    const auto save =
        std::make_shared<std::move_only_function<Result<>()>>(send_guest_changes(std::move(changes)));
    auto saved = platform::run_with_timeout("guest-save", closing_timeout, [save] { return (*save)(); });
    if (saved) return *std::move(saved);
    const std::string folder = path_text(home::resolve_first_player_dir());
    return not_taken(size,
                     Error(fmt::format("the disk of {} does not answer", folder), ErrorKind::timed_out));
}

}  // namespace qv::guests
