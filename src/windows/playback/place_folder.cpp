#include "src/windows/playback/place_folder.h"

#include <fmt/core.h>

#include <cstdint>
#include <string_view>
#include <system_error>
#include <utility>
#include <vector>

#include "base/json.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "host/module.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/paths.h"
#include "platform/random.h"
#include "platform/threads.h"
#include "src/home/claimed_folders.h"
#include "src/home/folders.h"
#include "src/media/disk_wait.h"
#include "src/media/media_source.h"
#include "src/windows/playback/place_files.h"
#include "src/windows/playback/places_disk.h"

namespace qv::windows {
namespace {

namespace fs = std::filesystem;

constexpr const char* folder_option = "watch-later-directory";

// The last is for where the others are full.
std::vector<fs::path> folders_of_all_cores() {
    std::vector<fs::path> folders = home::session_folders("places");
    folders.push_back(home::resolve_first_player_dir() / "private-places");
    return folders;
}

std::map<std::string, std::string> folders_in_profiles(const Mpv& mpv) {
    std::map<std::string, std::string> folders;
    const auto profiles = parse_json(mpv.raw_text("profile-list").value_or(""));
    if (!profiles || !profiles->is_array()) return folders;
    for (const Json& profile : profiles->array()) {
        const Json* name = profile.find("name");
        const Json* options = profile.find("options");
        if (!name || !name->is_text() || !options || !options->is_array()) continue;
        for (const Json& option : options->array()) {
            const Json* key = option.find("key");
            const Json* value = option.find("value");
            if (key && *key == Json(folder_option) && value && value->is_text())
                folders[name->text()] = value->text();
        }
    }
    return folders;
}

// For "~~/" mpv itself would ask whether the folder is there, and its disk may be silent.
std::optional<fs::path> expand_folder(const Mpv& mpv, const std::string& folder) {
    std::string_view name = folder.empty() ? "~~/watch_later" : std::string_view(folder);
    const bool is_beside_settings = take_prefix(name, "~~/");
    const auto expanded = mpv.expand_path((is_beside_settings ? "~~home/" : "") + std::string(name));
    if (!expanded) return std::nullopt;
    std::error_code gone;
    const fs::path absolute = fs::absolute(*expanded, gone).lexically_normal();
    return absolute.has_filename() ? absolute : absolute.parent_path();
}

void report_loss(const fs::path& folder, const Error& reason, bool has_settings, bool has_places) {
    const std::string error = fmt::format("cannot use {}: {}", path_text(folder), reason.message());
    host::emit_module_event(
        "mpv", "event",
        JsonObject{
            {"event", "not-kept"}, {"error", error}, {"settings", has_settings}, {"places", has_places}});
}

// The folder may be another user's, as `sudo -E` once left it, or its disk read-only: then the interface
// hears of it.
bool make_usable(const fs::path& folder, bool has_settings, bool has_places) {
    Result<> usable = platform::create_folders(folder, platform::Access::owner_only);
    if (usable) usable = platform::check_folder_may_change(folder);
    if (!usable) report_loss(folder, usable.error(), has_settings, has_places);
    return usable.has_value();
}

// An older version kept private places among the viewer's. After a crash, a list here names them, and those
// from before lie beside them.
void take_up_old_lists() {
    constexpr std::uint64_t max_list_size = 1 << 20;
    for (const platform::FolderEntry& entry : platform::readable_entries(folders_of_all_cores().back())) {
        if (!entry.is(platform::FileKind::file) || entry.name() == "lock") continue;
        const auto lock = platform::FileLock::try_exclusive(entry.path);
        const auto list = platform::read_file(entry.path, max_list_size);
        if (!lock || !list) continue;
        for (const fs::path file : split(*list, '\0')) {
            if (!file.is_absolute() || !is_place_file(file)) continue;
            delete_place(file);
            static_cast<void>(platform::rename_path(fs::path(file).concat(".before"), file));
        }
        static_cast<void>(platform::remove_file(entry.path));
    }
}

void remove_left_folders() {
    take_up_old_lists();
    for (const fs::path& folders : folders_of_all_cores()) home::remove_left_folders(folders);
}

}  // namespace

PlaceFolder::~PlaceFolder() {
    if (!own_.empty()) static_cast<void>(platform::remove_tree(own_));
}

Result<> PlaceFolder::install(const Mpv& mpv) {
    const std::string chosen = mpv.raw_text(folder_option).value_or("");
    choose(mpv, chosen);
    const fs::path data = home::resolve_first_player_dir();
    const bool has_places = platform::lies_within(viewers_, home::follow_portable_root(data));
    // Else mpv makes it, for everybody to read.
    if (make_usable(data, true, has_places) && has_places)
        ask_places_disk([folder = viewers_] { make_usable(folder, false, true); });
    folders_of_kinds_ = folders_in_profiles(mpv);
    for (const auto& [_, folder] : folders_of_kinds_)
        if (const auto expanded = expand_folder(mpv, folder)) note_place_folder(*expanded);
    name_ = viewers_.filename();

    const std::string own_name = fmt::format("{:016x}", platform::random_number<std::uint64_t>());
    Result<> made = fail("no folder");
    for (const fs::path& folders : folders_of_all_cores()) {
        own_ = folders / own_name;
        made = make_own_folder();
        if (made) break;
        static_cast<void>(platform::remove_tree(std::exchange(own_, {})));
    }
    QV_TRY(made);
    // mpv chooses its folder as it looks there for the first time. This is no film's name.
    const std::string used = link() / name_;
    for (const int code :
         {mpv.set_property(folder_option, used), mpv.command({"delete-watch-later-config", "probe://"}),
          mpv.set_property(folder_option, chosen)})
        if (code < 0) return fail(mpv.lib().error_text(code));
    // For a list that comes before a film: mpv itself looks there for the places in its films, however long
    // that takes. Where another core was left behind for it, it finds none.
    ask_places_disk_in_turn([folder = viewers_] { platform::path_exists(folder); }, {});
    if (is_places_disk_silent()) {
        report_silence();
    } else {
        lead_to_viewers(film_);
    }
    return {};
}

// mpv finds no place then. The viewer's folder may have a path that is too long for a full disk.
Result<> PlaceFolder::make_own_folder() {
    QV_TRY(lock_, home::make_claimed_folder(own_));
    QV_TRY(platform::create_folders(own_ / "none" / name_, platform::Access::owner_only));
    QV_TRY(lead_to(viewers_.parent_path()));
    return lead_to(own_ / "none");
}

void PlaceFolder::report_silence() const {
    report_loss(viewers_, media::disk_silence().error(), false, true);
}

void PlaceFolder::choose(const Mpv& mpv, const std::string& folder) {
    const auto chosen = expand_folder(mpv, folder);
    if (!chosen) return;
    viewers_ = home::follow_portable_root(*chosen);
    note_place_folder(viewers_);
}

void PlaceFolder::note_choice(const Mpv& mpv, const std::string& film) {
    if (std::exchange(has_chosen_, true)) return;
    std::string folder = mpv.raw_text(folder_option).value_or("");
    // In the order in which mpv takes them up.
    for (const std::string& kind : {"protocol." + std::string(media::address_scheme(film)),
                                    "extension." + film.substr(film.rfind('.') + 1)})
        if (const auto own = folders_of_kinds_.find(kind); own != folders_of_kinds_.end())
            folder = own->second;
    choose(mpv, folder);
}

// Leaves behind what holds the room for the way back, should the disk be full by then.
Result<> PlaceFolder::lead_to(const fs::path& folder) {
    const fs::path former = platform::read_link(link());
    if (former == folder) return {};
    const fs::path next = own_ / "next";
    static_cast<void>(platform::remove_file(next));
    QV_TRY(platform::link_path(folder, next));
    QV_TRY(platform::rename_path(next, link()));
    static_cast<void>(platform::link_path(former, next));
    return {};
}

fs::path PlaceFolder::begin_film() {
    const std::scoped_lock lock(mutex_);
    if (own_.empty()) return {};
    if (platform::read_link(link()).empty()) {
        static_cast<void>(platform::remove_tree(own_));
        const Result<> made = make_own_folder();
        if (!made) platform::log_line("[quorvane mpv] no place is kept: {}", made.error().message());
    }
    film_ = own_ / std::to_string(++films_) / name_;
    static_cast<void>(platform::create_folders(film_, platform::Access::owner_only));
    return film_;
}

void PlaceFolder::end_film(const fs::path& film) const {
    if (!film.empty()) static_cast<void>(platform::remove_tree(film.parent_path()));
}

void PlaceFolder::lead_to_viewers(const fs::path& film) {
    const std::scoped_lock lock(mutex_);
    if (own_.empty() || film != film_) return;
    const fs::path other_name = own_ / "viewers";
    Result<> led;
    if (!has_viewers_name() && platform::read_link(other_name / name_).empty()) {
        led = platform::create_folders(other_name, platform::Access::owner_only);
        if (led) led = platform::link_path(viewers_, other_name / name_);
    }
    if (led) led = lead_to(has_viewers_name() ? viewers_.parent_path() : other_name);
    if (!led) platform::log_line("[quorvane mpv] no place is kept: {}", led.error().message());
}

bool PlaceFolder::set_apart(const fs::path& film) {
    const std::scoped_lock lock(mutex_);
    if (own_.empty() || film != film_) return false;
    // Where the disk is full, mpv finds and keeps none.
    return lead_to(film.parent_path()).has_value() || platform::remove_file(link()).has_value();
}

fs::path PlaceFolder::kept_by(const fs::path& film) const {
    const std::scoped_lock lock(mutex_);
    const bool is_cleared = film == film_ && platform::read_link(link()).empty();
    return is_cleared ? link() / name_ : film;
}

void remove_left_place_folders() {
    if (!platform::start_detached_thread("left-places", remove_left_folders)) remove_left_folders();
}

}  // namespace qv::windows
