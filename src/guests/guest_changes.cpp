#include "src/guests/guest_changes.h"

#include <chrono>
#include <cstdint>
#include <future>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

#include "base/json.h"
#include "platform/locked.h"
#include "platform/log.h"
#include "src/guests/first_player.h"
#include "src/guests/storage_owner.h"
#include "src/guests/waiting_changes.h"
#include "src/home/folders.h"

namespace qv::guests {
namespace {

using namespace std::chrono_literals;

// Keeps players out of the data folder while this window writes there. When a player ends, all of its windows
// may want to save at once: they take turns.
Result<platform::FileLock> claim_storage(const std::filesystem::path& folder) {
    const platform::Deadline last_turn(3s);
    for (int refusals = 0;;) {
        auto claim = claim_storage_owner(folder, StorageClaim::exclusive);
        if (claim) return claim;
        if (claim.error().kind() != ErrorKind::busy) return with_context(std::move(claim), "storage");
        if (last_turn.passed() || (!storage_is_written(folder) && ++refusals == 20)) {
            return fail("a player runs there and does not listen", ErrorKind::busy);
        }
        std::this_thread::sleep_for(10ms);
    }
}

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

Result<> write_to_storage_file(const std::filesystem::path& folder) {
    QV_TRY(const auto claim, claim_storage(folder));
    return with_context(save_waiting_changes(folder), "storage");
}

// The batches are safe already. This is about who puts them into the storage, and when.
void tell_first_player(Hurry hurry) {
    const auto folder = home::resolve_first_player_dir();
    const auto asked =
        ask_first_player(guest_pipe_name(folder), R"("changes")", hurry == Hurry::closing ? 500ms : 3000ms);
    if (asked == AskOutcome::done) return;
    if (auto written = write_to_storage_file(folder); !written) {
        platform::log_line("[guest] changes wait for the first player: {}", written.error().message());
    }
}

}  // namespace

std::move_only_function<Result<>()> send_guest_changes(std::string changes, Hurry hurry) {
    if (!home::guest_dir_env_is_set()) return [] { return fail("not a window opened by another"); };
    static auto& outbox = *new Outbox;
    const std::size_t size = changes.size();
    Outbox::Leave batch([changes = std::move(changes)] { return leave(changes); });
    auto left = batch.get_future();
    outbox.batches.with([&](auto& all) { all.push_back(std::move(batch)); });
    return [size, hurry, left = std::move(left)]() mutable -> Result<> {
        outbox.leave_all();
        const Result<bool> fresh = left.get();
        if (!fresh) {
            platform::log_line("[guest] {} bytes of changes not taken by its storage file: {}", size,
                               fresh.error().message());
            return fail(fresh.error());
        }
        if (*fresh) tell_first_player(hurry);
        return {};
    };
}

}  // namespace qv::guests
