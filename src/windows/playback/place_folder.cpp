#include "src/windows/playback/place_folder.h"

#include <fmt/core.h>

#include <chrono>
#include <cstdint>
#include <string_view>
#include <system_error>
#include <utility>

#include "base/json.h"
#include "platform/files.h"
#include "platform/folders.h"
#include "platform/log.h"
#include "platform/random.h"
#include "platform/threads.h"
#include "src/windows/playback/place_files.h"

namespace qv::windows {
namespace {

namespace fs = std::filesystem;

constexpr const char* folder_option = "watch-later-directory";

Result<fs::path> folders_of_all_cores() {
    QV_TRY(const fs::path session, platform::runtime_folder());
    return session / "places";
}

fs::path lock_file_in(const fs::path& folder) { return folder / "lock"; }

// A folder is made and locked, or found without a lock and deleted, while nobody else does either.
Result<platform::FileLock> take_turn(const fs::path& folders) {
    return platform::FileLock::exclusive_before(lock_file_in(folders), std::chrono::seconds(1));
}

// mpv's options for films of that kind, which it takes up by the profile's name.
std::optional<std::string> folder_in_profile(const Mpv& mpv, const std::string& film) {
    const std::string name = "extension." + film.substr(film.rfind('.') + 1);
    const auto profiles = parse_json(mpv.raw_text("profile-list").value_or(""));
    if (!profiles || !profiles->is_array()) return std::nullopt;
    std::optional<std::string> folder;
    for (const Json& profile : profiles->array()) {
        const Json* its_name = profile.find("name");
        const Json* options = profile.find("options");
        if (!its_name || *its_name != Json(name) || !options || !options->is_array()) continue;
        for (const Json& option : options->array()) {
            const Json* key = option.find("key");
            const Json* value = option.find("value");
            if (key && *key == Json(folder_option) && value && value->is_text()) folder = value->text();
        }
    }
    return folder;
}

void remove_left_folders() {
    const auto folders = folders_of_all_cores();
    if (!folders || !platform::path_exists(*folders)) return;
    const auto turn = take_turn(*folders);
    if (!turn) return;
    for (const platform::FolderEntry& entry : platform::readable_entries(*folders)) {
        if (!entry.is(platform::FileKind::folder)) continue;
        const auto lock = platform::FileLock::try_exclusive(lock_file_in(entry.path));
        if (!lock) continue;  // its player lives
        const Result<> removed = platform::remove_tree(entry.path);
        if (!removed) platform::log_line("[quorvane mpv] places stay: {}", removed.error().message());
    }
}

}  // namespace

PlaceFolder::~PlaceFolder() {
    if (!own_.empty()) static_cast<void>(platform::remove_tree(own_));
}

Result<> PlaceFolder::install(const Mpv& mpv) {
    const std::string chosen = mpv.raw_text(folder_option).value_or("");
    choose(mpv, chosen);
    QV_TRY(const fs::path folders, folders_of_all_cores());
    QV_TRY(platform::create_folders(folders, platform::Access::owner_only));
    {
        QV_TRY(const auto turn, take_turn(folders));
        const fs::path folder = folders / fmt::format("{:016x}", platform::random_number<std::uint64_t>());
        QV_TRY(platform::create_folder(folder, platform::Access::owner_only));
        QV_TRY(lock_, platform::FileLock::try_exclusive(lock_file_in(folder)));
        own_ = folder;
    }
    begin_film();
    lead_to_viewers();
    // mpv chooses its folder as it looks there for the first time. This is no film's name.
    const char* look[] = {"delete-watch-later-config", "probe://", nullptr};
    for (const int code :
         {mpv.set_property(folder_option, link().native()), mpv.lib().mpv_command(mpv.handle(), look),
          mpv.set_property(folder_option, chosen)})
        if (code < 0) return fail(mpv.lib().error_text(code));
    return {};
}

void PlaceFolder::choose(const Mpv& mpv, const std::string& folder) {
    const auto expanded = mpv.expand_path(folder.empty() ? "~~home/watch_later" : folder);
    if (!expanded) return;
    std::error_code gone;
    fs::path absolute = fs::absolute(*expanded, gone);
    note_place_folder(absolute);
    viewers_ = std::move(absolute);
}

void PlaceFolder::note_choice(const Mpv& mpv, const std::string& film) {
    if (std::exchange(has_chosen_, true)) return;
    const auto own_of_kind = folder_in_profile(mpv, film);
    choose(mpv, own_of_kind ? *own_of_kind : mpv.raw_text(folder_option).value_or(""));
}

bool PlaceFolder::lead_to(const fs::path& folder) {
    if (own_.empty()) return false;
    if (target_ == folder) return true;
    const fs::path next = own_ / "next";
    static_cast<void>(platform::remove_file(next));
    const Result<> linked = platform::link_folder(folder, next);
    const Result<> led = linked ? platform::rename_path(next, link()) : linked;
    if (!led) platform::log_line("[quorvane mpv] places are not kept apart: {}", led.error().message());
    if (led) target_ = folder;
    return led.has_value();
}

void PlaceFolder::lead_to_viewers() { lead_to(viewers_); }

bool PlaceFolder::set_apart() { return lead_to(apart()); }

void PlaceFolder::begin_film() {
    if (own_.empty()) return;
    static_cast<void>(platform::remove_tree(apart()));
    static_cast<void>(platform::create_folders(apart(), platform::Access::owner_only));
}

void remove_left_place_folders() {
    if (!platform::start_detached_thread("left-places", remove_left_folders)) remove_left_folders();
}

}  // namespace qv::windows
