#include "src/windows/playback/place_journal.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <map>
#include <mutex>
#include <ranges>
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

namespace qv::windows {
namespace {

namespace fs = std::filesystem;

// A film has a few files.
constexpr std::uint64_t max_list_size = 1024 * 1024;
constexpr std::chrono::seconds max_cleaning_at_exit{1};

struct OpenList {
    fs::path path;
    platform::FileLock lock;
    platform::File file;
};

// What asks the disk, and so has a thread of its own; one at a time.
struct Work {
    const char* thread;
    void (*step)();
    bool is_due = false;
    bool is_running = false;
};

void update_list();
void take_up_left_lists();

struct Journal {
    std::mutex mutex;
    std::map<const void*, std::vector<NotedPlace>> places;
    std::map<std::string, std::string> public_files;  // since the start, with the names of the films
    bool is_judgement_due = false;
    platform::Locked<fs::path> own_list;
    Work listing{"noted-places", update_list};
    Work cleaning{"left-places", take_up_left_lists};
    std::condition_variable work_ended;
};

Journal& the_journal() {
    static auto& journal = *new Journal;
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

Result<> write_list(std::optional<OpenList>& list, const std::string& content) {
    if (content.empty()) {
        if (!list) return {};
        const OpenList last = *std::exchange(list, std::nullopt);
        return platform::remove_file(last.path);
    }
    if (!list) {
        QV_TRY(list, create_list());
        the_journal().own_list.set(list->path);
    }
    QV_TRY(list->file.write_at(0, content));
    return list->file.resize(content.size());
}

std::string list_private_files() {
    Journal& journal = the_journal();
    const std::scoped_lock lock(journal.mutex);
    std::string list;
    for (const auto& [core, places] : journal.places)
        for (const NotedPlace& place : places)
            for (const fs::path& file : place.files)
                if (place.is_private == true) list += file.native() + '\0';
    return list;
}

// With the journal's `mutex` held.
void note_public_files(Journal& journal, const std::vector<NotedPlace>& places) {
    for (const NotedPlace& place : places)
        for (const fs::path& file : place.files) {
            if (place.is_private == true) journal.public_files.erase(file);
            if (place.is_private == false) journal.public_files[file] = place.name;
        }
}

// A folder goes on with a list that has a place, and there with the film that was taken from it.
void count_list_with_film(std::vector<NotedPlace>& places) {
    if (!places.empty() && places.back().is_private == true) places.front().is_private = true;
}

void note_private_names(std::vector<NotedPlace>& places) {
    for (NotedPlace& place : places)
        if (place.is_private != true && media::is_private_by_name(place.name)) place.is_private = true;
    count_list_with_film(places);
}

// Replaces what was noted by this, but for the films that have been noted anew since.
void update_places(const std::map<const void*, std::vector<NotedPlace>>& before, const auto& judge) {
    auto all = before;
    for (auto& [core, places] : all) judge(places);
    Journal& journal = the_journal();
    const std::scoped_lock lock(journal.mutex);
    for (const auto& [core, places] : all) {
        const auto noted = journal.places.find(core);
        if (noted == journal.places.end() || noted->second != before.at(core)) continue;
        noted->second = places;
        note_public_files(journal, places);
    }
}

void update_list() {
    static auto& own_list = *new std::optional<OpenList>;
    const auto write = [] {
        if (const Result<> written = write_list(own_list, list_private_files()); !written)
            platform::log_line("[quorvane mpv] a crash would leave the place in a private film: {}",
                               written.error().message());
    };
    Journal& journal = the_journal();
    const auto noted = [&] {
        const std::scoped_lock lock(journal.mutex);
        return journal.places;
    };
    const auto take_judgement = [&] {
        const std::scoped_lock lock(journal.mutex);
        return std::exchange(journal.is_judgement_due, false);
    };
    if (take_judgement()) {
        update_places(noted(), note_private_names);
        write();  // disks may take seconds to answer
        if (media::private_media().all)
            for (const auto& [core, places] : noted()) set_former_places_aside(places);
        update_places(noted(), judge_places);
        delete_left_places();  // spares what is public now, before another player takes the lists up
    }
    write();
}

std::vector<fs::path> place_files_in(const std::string& list) {
    std::vector<fs::path> files;
    for (const fs::path file : split(list, '\0'))
        if (file.is_absolute() && is_place_file(file)) files.push_back(file);
    return files;
}

// False where the disk may do it later.
bool delete_places(const std::string& list) {
    Journal& journal = the_journal();
    const auto is_public = [&](const fs::path& file) {
        std::unique_lock lock(journal.mutex);
        const auto found = journal.public_files.find(file);
        if (found == journal.public_files.end()) return false;
        const std::string film = found->second;
        lock.unlock();
        return !media::is_known_as_private(film);  // it may have been hidden since
    };
    bool done = true;
    for (const fs::path& file : place_files_in(list)) {
        const bool is_private = !is_public(file);
        if (is_private && !delete_private_place(file, "")) done = false;
        bring_place_back(file, "", is_private);
    }
    return done;
}

void take_up_left_lists() {
    for (const platform::FolderEntry& entry : platform::readable_entries(lists_folder())) {
        if (!entry.is(platform::FileKind::file)) continue;
        const auto lock = platform::FileLock::try_exclusive(entry.path);
        const auto list = platform::read_file(entry.path, max_list_size);
        if (!lock) {  // its player lives, perhaps with an mpv that hangs
            const bool is_own = entry.path == the_journal().own_list.get();
            if (list && !is_own) std::ranges::for_each(place_files_in(*list), show_place_aside);
            continue;
        }
        if (list && !delete_places(*list)) continue;
        const Result<> removed = platform::remove_file(entry.path);
        if (!removed && removed.error().kind() != ErrorKind::not_found)
            platform::log_line("[quorvane mpv] a list of places stays: {}", removed.error().message());
    }
}

void work_off(Work& work) {
    Journal& journal = the_journal();
    std::unique_lock lock(journal.mutex);
    while (std::exchange(work.is_due, false)) {
        lock.unlock();
        work.step();
        lock.lock();
    }
    work.is_running = false;
    journal.work_ended.notify_all();
}

void request(Work& work) {
    {
        const std::scoped_lock lock(the_journal().mutex);
        work.is_due = true;
        if (std::exchange(work.is_running, true)) return;
    }
    if (!platform::start_detached_thread(work.thread, [&work] { work_off(work); })) work_off(work);
}

}  // namespace

void judge_places(std::vector<NotedPlace>& places) {
    bool is_private = true;
    for (NotedPlace& place : places) {
        const bool is_film = &place == &places.back();
        is_private = (is_private || is_film) && media::is_known_as_private(place.name);
        place.is_private = is_private;
    }
    count_list_with_film(places);
}

void note_places(const void* core, std::vector<NotedPlace> places) {
    note_private_names(places);
    const auto is_judged = [](const NotedPlace& place) { return place.is_private.has_value(); };
    const auto is_private = [](const NotedPlace& place) { return place.is_private == true; };
    Journal& journal = the_journal();
    std::unique_lock lock(journal.mutex);
    std::vector<NotedPlace>& noted = journal.places[core];
    std::swap(noted, places);
    const bool has_changed = noted != places;
    const auto concerns = [&](const auto& kind) {
        return has_changed && (std::ranges::any_of(noted, kind) || std::ranges::any_of(places, kind));
    };
    const bool concerns_list = concerns(is_private);
    // The end of a public film, too: another window that hid it may have crashed meanwhile.
    const bool concerns_others = concerns(is_judged);
    note_public_files(journal, noted);
    if (noted.empty()) journal.places.erase(core);
    lock.unlock();
    if (concerns_list) request(journal.listing);
    if (concerns_others) request(journal.cleaning);
}

void judge_noted_places() {
    Journal& journal = the_journal();
    std::unique_lock lock(journal.mutex);
    journal.is_judgement_due = !journal.places.empty();
    if (!journal.is_judgement_due) return;
    lock.unlock();
    request(journal.listing);
}

void forget_open_places(const media::SourceFilter& filter) {
    Journal& journal = the_journal();
    std::unique_lock lock(journal.mutex);
    const auto open = journal.places;
    lock.unlock();
    std::vector<fs::path> files;
    for (const auto& [core, places] : open)
        for (const NotedPlace& place : places)
            if (filter(place.name)) files.insert(files.end(), place.files.begin(), place.files.end());
    if (!files.empty())
        ask_places_disk([files = std::move(files)] { std::ranges::for_each(files, delete_place); });
}

void set_former_places_aside(const std::vector<NotedPlace>& places) {
    for (const NotedPlace& place : places | std::views::reverse) {  // the film first, in case time runs out
        if (place.is_private != true || !place.former) continue;
        const std::scoped_lock lock(place.former->mutex);
        std::erase_if(place.former->places, [&](const FormerPlace& former) {
            const bool is_of_place = std::ranges::count(place.files, former.file) > 0;
            if (is_of_place) set_former_place_aside(former, place.name);
            return is_of_place;
        });
    }
}

bool is_private_elsewhere(const fs::path& file) {
    const fs::path own_list = the_journal().own_list.get();
    return std::ranges::any_of(platform::readable_entries(lists_folder()),
                               [&](const platform::FolderEntry& entry) {
                                   if (entry.path == own_list || !platform::FileLock::is_held(entry.path))
                                       return false;
                                   const auto list = platform::read_file(entry.path, max_list_size);
                                   return list && std::ranges::count(place_files_in(*list), file) > 0;
                               });
}

void delete_left_places() { request(the_journal().cleaning); }

void finish_deleting_left_places(std::chrono::milliseconds patience) {
    delete_left_places();
    Journal& journal = the_journal();
    std::unique_lock lock(journal.mutex);
    journal.work_ended.wait_for(lock, patience, [&] { return !journal.cleaning.is_running; });
}

void finish_noting_places(platform::Deadline deadline) {
    Journal& journal = the_journal();
    std::unique_lock lock(journal.mutex);
    journal.work_ended.wait_until(lock, deadline.at(), [&] { return !journal.listing.is_running; });
    journal.work_ended.wait_for(lock, max_cleaning_at_exit, [&] { return !journal.cleaning.is_running; });
}

}  // namespace qv::windows
