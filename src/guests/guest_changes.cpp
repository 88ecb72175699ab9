#include "src/guests/guest_changes.h"

#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>
#include <thread>

#include "base/json.h"
#include "platform/log.h"
#include "src/guests/first_player.h"
#include "src/guests/storage_owner.h"
#include "src/guests/waiting_changes.h"
#include "src/home/folders.h"

namespace qv::guests {
namespace {

using namespace std::chrono_literals;

struct Saves {
    std::mutex mutex;  // held for a whole save
    std::uint64_t last_number = 0;
};

std::optional<std::uint64_t> number_of(const std::string& changes) {
    const auto batch = parse_json(changes);
    const Json* number = batch ? batch->find("n") : nullptr;
    return number ? number->as_u64() : std::nullopt;
}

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

Result<> leave(const std::filesystem::path& folder, const std::string& changes) {
    if (const auto batch = parse_json(changes); !batch) return fail(batch.error().with_context("changes"));
    return with_context(leave_guest_changes(folder, changes), "storage");
}

Result<> write_to_storage_file(const std::filesystem::path& folder) {
    QV_TRY(const auto claim, claim_storage(folder));
    return with_context(save_waiting_changes(folder), "storage");
}

Result<> save(const std::string& changes, Hurry hurry) {
    const auto folder = home::resolve_first_player_dir();
    if (auto left = leave(folder, changes); !left) {
        platform::log_line("[guest] {} bytes of changes not taken by its storage file: {}", changes.size(),
                           left.error().message());
        return left;
    }
    // They are safe now. The rest is about who puts them into the storage, and when.
    const auto asked =
        ask_first_player(guest_pipe_name(folder), R"("changes")", hurry == Hurry::closing ? 500ms : 3000ms);
    if (asked == AskOutcome::done) return {};
    if (auto written = write_to_storage_file(folder); !written) {
        platform::log_line("[guest] {} bytes of changes wait for the first player: {}", changes.size(),
                           written.error().message());
    }
    return {};
}

}  // namespace

Result<> send_guest_changes(const std::string& changes, Hurry hurry) {
    if (!home::guest_dir_env_is_set()) return fail("not a window opened by another");
    static auto& saves = *new Saves;
    const std::scoped_lock one_at_a_time(saves.mutex);
    const auto number = number_of(changes);
    if (number && *number <= saves.last_number) return {};
    QV_TRY(save(changes, hurry));
    // Only now: a batch that failed may be sent again under its number.
    if (number) saves.last_number = *number;
    return {};
}

}  // namespace qv::guests
