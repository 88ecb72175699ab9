#include "src/windows/playback/place_journal.h"

#include <fmt/core.h>

#include <cstdint>
#include <map>
#include <optional>
#include <utility>

#include "base/result.h"
#include "base/text_parsing.h"
#include "platform/file_lock.h"
#include "platform/files.h"
#include "platform/locked.h"
#include "platform/log.h"
#include "platform/open_file.h"
#include "platform/random.h"
#include "platform/threads.h"
#include "src/home/folders.h"
#include "src/media/private_media.h"
#include "src/windows/playback/place_files.h"

namespace qv::windows {
namespace {

namespace fs = std::filesystem;

// A film has a few files.
constexpr std::uint64_t max_list_size = 1024 * 1024;

struct OpenList {
    fs::path path;
    platform::FileLock lock;
    platform::File file;
};

struct Journal {
    std::map<const void*, std::vector<NotedPlace>> places;
    int judgement = 0;  // the number of the latest
    std::string written;
    std::optional<OpenList> list;
};

platform::Locked<Journal>& the_journal() {
    static auto& journal = *new platform::Locked<Journal>;
    return journal;
}

fs::path lists_folder() { return home::resolve_first_player_dir() / "private-places"; }

Result<OpenList> create_list() {
    QV_TRY(platform::create_folders(lists_folder()));
    for (int attempt = 1;; ++attempt) {
        fs::path path = lists_folder() / fmt::format("{:016x}", platform::random_number<std::uint64_t>());
        auto lock = platform::FileLock::try_exclusive(path);
        auto file = platform::File::open(path, platform::OpenFor::writing);
        if (lock && file) return OpenList{std::move(path), *std::move(lock), *std::move(file)};
        // Another window may have taken it for one that was left, in the moment before it was locked.
        const Error& error = lock ? file.error() : lock.error();
        const bool was_taken = error.kind() == ErrorKind::busy || error.kind() == ErrorKind::not_found;
        if (was_taken && attempt < 10) continue;
        if (!lock) static_cast<void>(platform::remove_file(path));
        return fail(error);
    }
}

Result<> write_list(Journal& journal, const std::string& content) {
    if (content.empty()) {
        if (!journal.list) return {};
        const OpenList list = *std::exchange(journal.list, std::nullopt);
        return platform::remove_file(list.path);
    }
    if (!journal.list) {
        QV_TRY(journal.list, create_list());
    }
    QV_TRY(journal.list->file.write_at(0, content));
    return journal.list->file.resize(content.size());
}

void update_list(Journal& journal) {
    std::string content;
    for (const auto& [core, places] : journal.places)
        for (const NotedPlace& place : places)
            for (const fs::path& file : place.files)
                if (place.is_private) content += file.native() + '\0';
    const bool has_list = journal.list.has_value();  // even if the disk was full when it was written
    if (content == journal.written && has_list != content.empty()) return;
    journal.written.clear();
    if (const Result<> written = write_list(journal, content); written) {
        journal.written = content;
    } else {
        platform::log_line("[quorvane mpv] a crash would leave the place in a private film: {}",
                           written.error().message());
    }
}

// False where the disk may do it later.
bool delete_places(const std::string& list) {
    bool done = true;
    for (const fs::path file : split(list, '\0'))
        if (file.is_absolute() && is_place_file(file) && !delete_place(file)) done = false;
    return done;
}

void delete_left_places_in(const fs::path& folder) {
    for (const platform::FolderEntry& entry : platform::readable_entries(folder)) {
        if (!entry.is(platform::FileKind::file)) continue;
        const auto lock = platform::FileLock::try_exclusive(entry.path);
        if (!lock) continue;  // its player lives
        const auto list = platform::read_file(entry.path, max_list_size);
        if (list && !delete_places(*list)) continue;
        const Result<> removed = platform::remove_file(entry.path);
        if (!removed && removed.error().kind() != ErrorKind::not_found)
            platform::log_line("[quorvane mpv] a list of places stays: {}", removed.error().message());
    }
}

}  // namespace

void note_places(const void* core, std::vector<NotedPlace> places) {
    the_journal().with([&](Journal& journal) {
        for (NotedPlace& place : places) place.is_private |= media::is_private_by_name(place.film);
        if (places.empty()) {
            journal.places.erase(core);
        } else {
            journal.places[core] = std::move(places);
        }
        update_list(journal);
    });
}

void judge_noted_places() {
    const media::PrivateMediaList list = media::private_media();
    std::map<std::string, bool> films;
    const int judgement = the_journal().with([&](Journal& journal) {
        for (auto& [core, places] : journal.places)
            for (NotedPlace& place : places) {
                place.is_private = media::is_private_by_name(place.film) ||
                                   (place.is_private && media::source_matches_private_list(place.film, list));
                films[place.film] = place.is_private;
            }
        update_list(journal);
        return ++journal.judgement;
    });
    // Before the viewer keeps another place in a film that he no longer hides.
    delete_left_places();

    // Links may lead into private folders, or into allowed ones. Without a thread, the names have to do.
    const auto follow_links = [judgement, films]() mutable {
        for (auto& [film, is_private] : films) is_private = media::is_known_as_private(film);
        the_journal().with([&](Journal& journal) {
            if (journal.judgement != judgement) return;  // the list has changed meanwhile
            for (auto& [core, places] : journal.places)
                for (NotedPlace& place : places)
                    if (const auto found = films.find(place.film); found != films.end())
                        place.is_private = found->second;
            update_list(journal);
        });
    };
    if (!films.empty()) static_cast<void>(platform::start_detached_thread("noted-places", follow_links));
}

void delete_left_places() {
    const fs::path folder = lists_folder();
    if (platform::readable_entries(folder, 1).empty()) return;
    const auto work = [folder] { delete_left_places_in(folder); };
    if (!platform::start_detached_thread("left-places", work)) work();
}

}  // namespace qv::windows
