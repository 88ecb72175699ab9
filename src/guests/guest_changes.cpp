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

// Keeps players out of the data folder while this window writes there.
Result<platform::FileLock> claim_storage(const std::filesystem::path& folder) {
    for (int attempt = 0; attempt < 20; ++attempt) {
        if (attempt > 0) std::this_thread::sleep_for(10ms);
        auto claim = claim_storage_owner(folder, StorageClaim::exclusive);
        if (claim) return claim;
        if (claim.error().kind() != ErrorKind::busy) return with_context(std::move(claim), "storage");
    }
    return fail("a player runs there and does not listen", ErrorKind::busy);
}

Result<> write_to_storage_file(const std::string& changes) {
    QV_TRY(const Json batch, with_context(parse_json(changes), "changes"));
    const auto folder = first_player_folder();
    QV_TRY(const auto claim, claim_storage(folder));
    return with_context(save_waiting_changes(folder, &batch), "storage");
}

Result<> save(const std::string& changes, Hurry hurry) {
    const std::string request = write_json(JsonObject{{"save", changes}});
    const char* target = "the first player";
    Result<> saved;
    const auto asked = ask_first_player(guest_pipe_name(first_player_folder()), request,
                                        hurry == Hurry::closing ? 500ms : 3000ms);
    if (!asked) {
        saved = fail(asked.error());
    } else if (*asked == AskOutcome::not_asked) {
        target = "its storage file";
        saved = write_to_storage_file(changes);
    }
    if (!saved) {
        platform::log_line("[guest] {} bytes of changes not taken by {}: {}", changes.size(), target,
                           saved.error().message());
    }
    return saved;
}

}  // namespace

Result<> save_guest_changes(const std::string& changes, Hurry hurry) {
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
