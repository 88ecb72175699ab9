#include "src/guests/waiting_changes.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <thread>
#include <unordered_set>
#include <utility>

#include "base/text.h"
#include "host/event_sink.h"
#include "host/module.h"
#include "host/storage_file.h"
#include "platform/file_lock.h"
#include "platform/files.h"
#include "platform/folder_watch.h"
#include "platform/locked.h"
#include "platform/log.h"
#include "platform/program.h"
#include "platform/retry.h"
#include "src/guests/ui_storage.h"
#include "src/home/folders.h"
#include "src/media/history_settings.h"

namespace qv::guests {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

// The member of the storage file that names the batches which its entries hold already.
constexpr const char* held_member = "guestBatches";

constexpr std::uint64_t longest_batch = 16 * 1024 * 1024;

struct Batch {
    fs::path file;
    std::optional<std::string> changes;  // until the interface takes them
};

// The batches whose files lay in the folder at the last look, in the order in which they were found.
platform::Locked<std::vector<Batch>>& known_batches() {
    static auto& batches = *new platform::Locked<std::vector<Batch>>;
    return batches;
}

// Rises from batch to batch, and from one window to the next.
std::int64_t next_number() {
    static platform::Locked<std::int64_t> last;
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return last.with([&](std::int64_t& number) {
        return number = std::max(number + 1, std::chrono::floor<std::chrono::microseconds>(now).count());
    });
}

fs::path folder_in(const fs::path& data_folder) { return data_folder / "guest-changes"; }

// Paths in one folder compare much faster as texts.
constexpr auto as_text = [](const fs::path& file) -> const std::string& { return file.native(); };

// The files of batches that one look finds, oldest first. A file whose name begins with a point was never
// finished. What cannot be a batch stays where it is, and holds up none.
Result<std::vector<fs::path>> find_files(const fs::path& data_folder) {
    std::vector<fs::path> files;
    auto entries = platform::list_folder(folder_in(data_folder));
    if (!entries && entries.error().kind() == ErrorKind::not_found) return files;
    QV_TRY(entries);
    for (const platform::FolderEntry& entry : *entries) {
        const bool is_batch = !entry.name().starts_with('.') && entry.is(platform::FileKind::file) &&
                              entry.info->size <= longest_batch;
        if (is_batch) files.push_back(entry.path);
    }
    std::ranges::sort(files, {}, as_text);
    return files;
}

// The files of all batches, oldest first, up to the newest at the time of the call or soon after. A look may
// miss a batch that is left meanwhile and find the one behind it; a second look has all that came before.
Result<std::vector<fs::path>> waiting_files(const fs::path& data_folder) {
    QV_TRY(const auto found, find_files(data_folder));
    if (found.empty()) return found;
    QV_TRY(auto files, find_files(data_folder));
    files.erase(std::ranges::upper_bound(files, as_text(found.back()), {}, as_text), files.end());
    return files;
}

Json name_of(const fs::path& file) { return file.filename().native(); }

// The names of the batches that the entries hold.
std::set<std::string> held_by(const host::HostStorageFile& storage) {
    const auto names = media::texts_in(storage.others.find(held_member));
    return {names.begin(), names.end()};
}

Result<> apply_to_storage(const fs::path& data_folder, const std::vector<fs::path>& files) {
    const auto content = [file = data_folder / host::storage_file_name] {
        return platform::read_file(file).value_or("");
    };
    const std::string old = content();
    QV_TRY(auto storage, host::HostStorageFile::read(data_folder));
    const auto held = held_by(storage);
    JsonArray names;
    for (const fs::path& file : files) {
        names.push_back(name_of(file));
        if (held.contains(names.back().text())) continue;
        QV_TRY(const auto changes, platform::read_file(file));
        if (const auto batch = parse_json(changes)) {
            persist_ui_storage(storage.entries, *batch);
        } else {
            platform::log_warn("guests", "{} bytes of changes make no sense: {}", changes.size(),
                               batch.error().message());
        }
    }
    storage.others.set(held_member, std::move(names));
    return storage.write(data_folder, {.still_current = [&] { return content() == old; }});
}

// Makes the folder: it may have been deleted.
Result<platform::FolderWatch> watch_folder(const fs::path& folder) {
    const auto made = platform::create_folder(folder, platform::Access::owner_only);
    if (!made && made.error().kind() != ErrorKind::already_exists) return fail(made.error());
    return platform::FolderWatch::start(folder);
}

// Those that the storage file holds are known already.
void remember_held_batches(const fs::path& data_folder) {
    std::vector<Batch> held;
    if (const auto storage = host::HostStorageFile::read(data_folder)) {
        for (const std::string& name : held_by(*storage)) {
            held.push_back({folder_in(data_folder) / name, std::nullopt});
        }
    }
    known_batches().set(std::move(held));
}

// What came later waits for a batch that cannot be read at the moment, or the older changes would be put over
// the newer. But a damaged file must not hold them up for ever: it counts as an empty batch then.
std::string read_batch(const fs::path& file, const std::function<void()>& notify) {
    auto changes = platform::read_file(file);
    if (!changes) notify();  // what came before it need not wait
    const platform::Deadline deadline = 10s;
    while (!changes && changes.error().kind() != ErrorKind::not_found && !deadline.passed()) {
        std::this_thread::sleep_for(100ms);
        changes = platform::read_file(file);  // may itself take seconds on a damaged disk
    }
    if (changes) return *std::move(changes);
    platform::log_warn("guests", "changes of another window are lost, {} cannot be read: {}", path_text(file),
                       changes.error().message());
    return R"({"changes":[]})";
}

// Calls `notify` when anything was left since the last look. False when the folder cannot be read.
bool queue_new_batches(const fs::path& data_folder, const std::function<void()>& notify) {
    const auto files = waiting_files(data_folder);
    if (!files) return false;
    std::vector<fs::path> fresh = *files;
    known_batches().with([&](std::vector<Batch>& batches) {
        std::erase_if(batches, [&](const Batch& batch) {
            return !std::ranges::binary_search(*files, as_text(batch.file), {}, as_text);
        });
        std::unordered_set<std::string_view> known;
        for (const Batch& batch : batches) known.insert(as_text(batch.file));
        std::erase_if(fresh, [&](const fs::path& file) { return known.contains(as_text(file)); });
    });
    for (const fs::path& file : fresh) {
        Batch batch{file, read_batch(file, notify)};
        known_batches().with([&](std::vector<Batch>& batches) { batches.push_back(std::move(batch)); });
    }
    if (!fresh.empty()) notify();
    return true;
}

}  // namespace

Result<> leave_guest_changes(const fs::path& data_folder, const std::string& changes) {
    if (changes.size() > longest_batch) return fail("more than 16 MiB", ErrorKind::too_large);
    const fs::path folder = folder_in(data_folder);
    const fs::path file = folder / fmt::format("{:020}-{}.json", next_number(), platform::process_id());
    const auto write = [&]() -> Result<> {
        const auto made = platform::create_folder(folder, platform::Access::owner_only);
        if (!made && made.error().kind() != ErrorKind::already_exists) return made;
        // It has to outlive processes only: the storage is flushed to the disk a moment later.
        return platform::replace_file(file, changes,
                                      {.access = platform::Access::owner_only, .durable = false});
    };
    // save_waiting_changes, in another process, may just have deleted the empty folder or the unfinished
    // file.
    return platform::retry({.max_attempts = 50, .pause = 2ms}, write,
                           [](const Error& error) { return error.kind() == ErrorKind::not_found; });
}

void queue_guest_changes(const std::function<void()>& notify, const std::stop_token& stop) {
    const fs::path data_folder = home::resolve_data_dir();
    // On a disk that knows no locks the player goes on without.
    const auto turn = platform::FileLock::exclusive(data_folder / "guest-changes.lock");
    if (stop.stop_requested()) return;
    remember_held_batches(data_folder);
    for (bool reported = false;;) {
        const auto watch = watch_folder(folder_in(data_folder));
        if (!watch && !std::exchange(reported, true)) {
            platform::log_line("[guest] changes of other windows are looked for ten times a second: {}",
                               watch.error().message());
        }
        while (queue_new_batches(data_folder, notify) && watch && watch->wait(stop)) {
        }
        if (stop.stop_requested()) return;
        // The folder has been deleted, or cannot be read or watched. Until the next look the player does not
        // know of changes that are older than its own: keep it short.
        std::this_thread::sleep_for(100ms);
    }
}

std::vector<std::string> take_guest_changes() {
    std::vector<std::string> changes;
    std::vector<fs::path> files;
    JsonArray held;
    known_batches().with([&](std::vector<Batch>& batches) {
        for (Batch& batch : batches) {
            held.push_back(name_of(batch.file));
            if (!batch.changes) continue;
            changes.push_back(*std::exchange(batch.changes, std::nullopt));
            files.push_back(batch.file);
        }
    });
    if (!files.empty()) {
        host::record_with_turn(held_member, std::move(held));
        host::when_storage_is_saved([files = std::move(files)] {
            // A file that stays is named in the storage, and goes at the next start or end.
            for (const fs::path& file : files) static_cast<void>(platform::remove_file(file));
        });
    }
    return changes;
}

Result<> save_waiting_changes(const fs::path& data_folder) {
    QV_TRY(const auto files, waiting_files(data_folder));
    if (!files.empty()) {
        // An editor that has the storage file open may finish. The changes can wait longer than that.
        const bool is_free = platform::poll_until(300ms, 5ms, [&] {
            return !platform::is_open_for_writing(data_folder / host::storage_file_name);
        });
        if (!is_free) return fail("another program has the settings open", ErrorKind::busy);
        QV_TRY(platform::retry(
            {.max_attempts = 3}, [&] { return apply_to_storage(data_folder, files); },
            [](const Error& error) { return error.kind() == ErrorKind::busy; }));
    }
    // Batches that stay in spite of this are named in the storage, and are not applied again. What has come
    // meanwhile keeps the folder.
    for (const fs::path& file : files) static_cast<void>(platform::remove_file(file));
    platform::remove_unfinished_files(folder_in(data_folder));
    static_cast<void>(platform::remove_empty_folder(folder_in(data_folder)));
    return {};
}

}  // namespace qv::guests
