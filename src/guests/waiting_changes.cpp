#include "src/guests/waiting_changes.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <iterator>
#include <utility>

#include "host/event_sink.h"
#include "host/module.h"
#include "host/storage_file.h"
#include "platform/files.h"
#include "platform/locked.h"
#include "platform/log.h"
#include "src/guests/ui_storage.h"
#include "src/home/folders.h"

namespace qv::guests {
namespace {

namespace fs = std::filesystem;

// The member of the storage file that names the batches which its entries hold already.
constexpr const char* held_member = "guestBatches";

struct Batch {
    fs::path file;
    std::string changes;
};

struct Queue {
    std::vector<Batch> batches;
    std::vector<fs::path>
        held;  // the files of batches that were taken over; they may have been deleted since
    std::int64_t last_number = 0;

    // Rises from batch to batch, and from one run of the player to the next.
    std::int64_t next_number() {
        const auto now = std::chrono::system_clock::now().time_since_epoch();
        last_number = std::max(last_number + 1, std::chrono::floor<std::chrono::microseconds>(now).count());
        return last_number;
    }
};

platform::Locked<Queue>& the_queue() {
    static auto& queue = *new platform::Locked<Queue>;
    return queue;
}

fs::path folder_in(const fs::path& data_folder) { return data_folder / "guest-changes"; }

// The files of all batches, oldest first. A file whose name begins with a point was never finished.
Result<std::vector<fs::path>> waiting_files(const fs::path& data_folder) {
    std::vector<fs::path> files;
    auto entries = platform::list_folder(folder_in(data_folder));
    if (!entries && entries.error().kind() == ErrorKind::not_found) return files;
    QV_TRY(entries);
    for (const platform::FolderEntry& entry : *entries) {
        if (!entry.name().starts_with('.')) files.push_back(entry.path);
    }
    std::ranges::sort(files);
    return files;
}

JsonArray names_of(const std::vector<fs::path>& files) {
    JsonArray names;
    for (const fs::path& file : files) names.emplace_back(file.filename().native());
    return names;
}

bool holds(const host::HostStorageFile& storage, const fs::path& file) {
    const Json* names = storage.others.find(held_member);
    return names && names->is_array() &&
           std::ranges::find(names->array(), Json(file.filename().native())) != names->array().end();
}

Result<> apply_to_storage(const fs::path& data_folder, const std::vector<fs::path>& files, const Json* last) {
    QV_TRY(auto storage, host::HostStorageFile::read(data_folder));
    for (const fs::path& file : files) {
        if (holds(storage, file)) continue;
        QV_TRY(const auto changes, platform::read_file(file));
        if (const auto batch = parse_json(changes)) {
            persist_ui_storage(storage.entries, *batch);
        } else {
            platform::log_warn("guests", "{} bytes of changes make no sense: {}", changes.size(),
                               batch.error().message());
        }
    }
    if (last) persist_ui_storage(storage.entries, *last);
    storage.others.remove(held_member);
    if (!files.empty()) storage.others.set(held_member, names_of(files));
    return storage.write(data_folder);
}

// Adds to the batches that were taken over, and returns all of those whose files are still there.
std::vector<fs::path> note_as_held(const std::vector<fs::path>& files) {
    auto held = the_queue().with([](Queue& queue) { return std::exchange(queue.held, {}); });
    std::erase_if(held, [](const fs::path& file) { return !platform::path_exists(file); });
    held.insert(held.end(), files.begin(), files.end());
    return the_queue().with([&](Queue& queue) {
        std::ranges::move(held, std::back_inserter(queue.held));
        return queue.held;
    });
}

}  // namespace

Result<> queue_guest_changes(std::string changes) {
    const fs::path folder = folder_in(home::resolve_data_dir());
    const auto number = the_queue().with([](Queue& queue) { return queue.next_number(); });
    const fs::path file = folder / fmt::format("{:020}.json", number);
    QV_TRY(platform::create_folders(folder, platform::Access::owner_only));
    // It has to outlive this process only: the storage is flushed to the disk a moment later.
    QV_TRY(platform::replace_file(file, changes, {.access = platform::Access::owner_only, .durable = false}));
    the_queue().with([&](Queue& queue) { queue.batches.push_back({file, std::move(changes)}); });
    return {};
}

bool adopt_waiting_changes() {
    const fs::path data_folder = home::resolve_data_dir();
    const auto files = waiting_files(data_folder).value_or(std::vector<fs::path>());
    if (files.empty()) return false;
    const auto storage = host::HostStorageFile::read(data_folder);
    std::vector<Batch> batches;
    std::vector<fs::path> held;
    for (const fs::path& file : files) {
        if (storage && holds(*storage, file)) {
            held.push_back(file);
        } else if (auto changes = platform::read_file(file)) {
            batches.push_back({file, *std::move(changes)});
        }
    }
    const bool any = !batches.empty();
    the_queue().with([&](Queue& queue) {
        std::ranges::move(queue.batches, std::back_inserter(batches));
        queue.batches = std::move(batches);
        std::ranges::move(held, std::back_inserter(queue.held));
    });
    return any;
}

std::vector<std::string> take_guest_changes() {
    std::vector<Batch> batches =
        the_queue().with([](Queue& queue) { return std::exchange(queue.batches, {}); });
    std::vector<std::string> changes;
    std::vector<fs::path> files;
    for (Batch& batch : batches) {
        changes.push_back(std::move(batch.changes));
        files.push_back(std::move(batch.file));
    }
    if (!files.empty()) {
        host::record_with_turn(held_member, names_of(note_as_held(files)));
        host::when_storage_is_saved([files = std::move(files)] {
            // A file that stays is named in the storage, and goes at the next start or end.
            for (const fs::path& file : files) static_cast<void>(platform::remove_file(file));
        });
    }
    return changes;
}

Result<> save_waiting_changes(const fs::path& data_folder, const Json* last) {
    QV_TRY(const auto files, waiting_files(data_folder));
    if (!files.empty() || last) QV_TRY(apply_to_storage(data_folder, files, last));
    // Batches that stay in spite of this are named in the storage, and are not applied again.
    static_cast<void>(platform::remove_tree(folder_in(data_folder)));
    return {};
}

}  // namespace qv::guests
