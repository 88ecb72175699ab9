// Where one core of mpv finds and keeps places ("watch later"): in the viewer's folder, or apart from it
// while something private is open.
//
//     PlaceFolder folder;
//     folder.install(mpv);            // before mpv is told of any film
//     folder.note_choice(mpv, film);  // before it opens its first one
//     const auto apart = folder.begin_film();
//     folder.set_apart(apart);        // until lead_to_viewers(apart)
//
// mpv 0.35 takes the folder that it uses first for good. So that lies behind a link of the player's, which
// leads to the viewer's folder or to one of this core's. Whenever and however mpv is then told to keep a
// private place, none of the viewer's changes. The core's own folder lies where all ends with the user's
// session; what a crash leaves there goes at the next start.
//
// Does not ask the disk with the viewer's folder. Any thread, once the first film is being opened.
#pragma once

#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "base/result.h"
#include "platform/file_lock.h"
#include "src/windows/mpv/mpv.h"

namespace qv::windows {

class PlaceFolder {
public:
    PlaceFolder() = default;
    ~PlaceFolder();
    PlaceFolder(const PlaceFolder&) = delete;
    PlaceFolder& operator=(const PlaceFolder&) = delete;

    // Fails where no disk has room for a link. mpv then uses the viewer's folder alone.
    Result<> install(const Mpv& mpv);
    // The viewer's scripts may have chosen another folder by the first film, which may be of a kind that has
    // one of its own (a profile such as "extension.mkv"). What they choose later counts for nothing to mpv.
    void note_choice(const Mpv& mpv, const std::string& film);

    const std::filesystem::path& viewers() const { return viewers_; }
    // Has the interface tell that its disk does not answer.
    void report_silence() const;

    // A folder for the places in the film that mpv is about to open. From here on no other one decides where
    // mpv keeps them.
    std::filesystem::path begin_film();
    void lead_to_viewers(const std::filesystem::path& film);
    // False where mpv goes on using the viewer's.
    bool set_apart(const std::filesystem::path& film);
    // Where mpv has kept places for this film, but for the viewer's folder. It makes one instead of the link
    // where somebody has cleared the session's.
    std::filesystem::path kept_by(const std::filesystem::path& film) const;
    void end_film(const std::filesystem::path& film) const;

private:
    std::filesystem::path link() const { return own_ / "places"; }
    bool has_viewers_name() const { return viewers_.filename() == name_; }
    Result<> make_own_folder();
    Result<> lead_to(const std::filesystem::path& folder);
    void choose(const Mpv& mpv, const std::string& folder);

    std::filesystem::path own_;   // empty where there is none
    std::filesystem::path name_;  // of mpv's folder, behind the link
    std::filesystem::path viewers_;
    std::map<std::string, std::string> folders_of_kinds_;  // by the names of their profiles
    bool has_chosen_ = false;

    mutable std::mutex mutex_;  // of these, and of the link
    std::optional<platform::FileLock> lock_;
    std::filesystem::path film_;  // the last one's folder
    int films_ = 0;
};

// Deletes what players that crashed have kept apart, on a thread of its own.
void remove_left_place_folders();

}  // namespace qv::windows
