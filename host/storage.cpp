#include "host/storage.h"

#include <algorithm>
#include <chrono>
#include <iterator>
#include <system_error>
#include <thread>
#include <utility>

#include <fmt/core.h>

#include "base/text.h"
#include "platform/file_lock.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/open_file.h"
#include "platform/retry.h"
#include "platform/threads.h"

namespace qv::host {
namespace {

using namespace std::chrono_literals;

// Long enough for all changes of one action, short enough that a crash costs next to nothing.
constexpr auto gather_time = 250ms;

// For others that have the file open or change it all the time: from opening it to the end of writing it. A
// new window waits a second for what it begins with, and a second launch two for the first.
constexpr auto max_yielding = 600ms;
constexpr auto max_yielding_at_start = 1500ms;

// After a failed write, as on a full disk.
constexpr auto retry_time = 5s;

// What a file holds, or why it cannot be read. Its time would not tell: some disks count in steps of two
// seconds.
std::pair<std::string, ErrorKind> look_into(const std::filesystem::path& file) {
    auto text = platform::read_file(file, max_storage_bytes);
    return text ? std::pair(*std::move(text), ErrorKind::other) : std::pair("", text.error().kind());
}

// As the viewer knows it: the folder's path may be one that follows renames.
std::string shown_path(const std::filesystem::path& file) {
    std::error_code unknown;
    const auto shown = std::filesystem::weakly_canonical(file, unknown);
    return path_text(unknown ? file : shown);
}

void report_aside(const std::filesystem::path& file, const std::filesystem::path& aside,
                  std::string_view reason) {
    platform::log_error("host", "{} cannot be used and is now {}: {}", shown_path(file),
                        path_text(aside.filename()), reason);
}

}  // namespace

std::shared_ptr<Storage> Storage::open(const std::filesystem::path& folder) {
    std::shared_ptr<Storage> storage(new Storage(folder));
    if (auto content = HostStorageFile::read(folder, max_yielding_at_start)) {
        storage->content_ = *std::move(content);
    } else if (const auto aside = storage->free_name_aside();
               const auto moved = platform::rename_path(folder / storage_file_name, aside)) {
        report_aside(folder / storage_file_name, aside, content.error().message());
    } else {
        storage->keep_file_ = true;
        platform::log_error("host", "{} cannot be used and nothing will be saved: {}; {}",
                            shown_path(folder / storage_file_name), content.error().message(),
                            moved.error().message());
    }
    return storage;
}

std::filesystem::path Storage::free_name_aside() const {
    std::filesystem::path aside;
    for (int number = 1; aside.empty() || platform::path_exists(aside, platform::Links::keep); ++number) {
        aside = folder_ / fmt::format("localStorage.broken-{}.json", number);
    }
    return aside;
}

std::optional<std::string> Storage::get(const std::string& key) const {
    const std::scoped_lock lock(mutex_);
    const std::string* text = find_storage_entry(content_.entries, key);
    return text ? std::optional(*text) : std::nullopt;
}

void Storage::set(const std::string& key, const std::string& value) { change(key, value); }

void Storage::remove(const std::string& key) { change(key, std::nullopt); }

void Storage::change(const std::string& key, std::optional<std::string> text) {
    const std::scoped_lock lock(mutex_);
    if (!set_storage_entry(content_.entries, key, std::move(text))) return;
    std::erase_if(changes_.keys, [&](const auto& change) { return change.second == key; });
    changes_.keys.emplace_back(platform::Clock::now(), key);
    unsaved_ = true;
    write_later();
}

void Storage::begin_transaction() {
    const std::scoped_lock lock(mutex_);
    ++open_transactions_;
}

void Storage::commit_transaction(const std::string& name, Json record) {
    const std::scoped_lock lock(mutex_);
    --open_transactions_;
    content_.others.set(name, std::move(record));
    changes_.records[name] = platform::Clock::now();
    unsaved_ = true;
    write_later();
}

void Storage::when_saved(Saved saved) {
    const std::scoped_lock lock(mutex_);
    waiting_.push_back(std::move(saved));
    write_later();
}

// Called with `mutex_` held. One thread gathers the changes of a moment, writes them, and ends when no others
// have come meanwhile.
void Storage::write_later() {
    if (keep_file_) return;
    write_wanted_ = true;
    if (writer_runs_) return saved_.notify_all();
    auto started = platform::start_detached_thread("qv-storage", [self = shared_from_this()] {
        std::unique_lock lock(self->mutex_);
        do {
            self->saved_.wait_for(lock, gather_time, [&] { return !self->unsaved_; });
            self->write_wanted_ = false;
            lock.unlock();
            self->flush();
            lock.lock();
            const bool has_failed = self->unsaved_ && !self->keep_file_ && self->open_transactions_ == 0;
            if (self->write_wanted_ || !has_failed) continue;
            // The next change may be hours away, and a crash until then would cost this one.
            self->saved_.wait_for(lock, retry_time, [&] { return self->write_wanted_ || !self->unsaved_; });
            self->write_wanted_ = true;
        } while (self->write_wanted_);
        self->writer_runs_ = false;
    });
    writer_runs_ = started.has_value();  // else the next change tries again, or the end of the program
}

void Storage::flush() {
    std::vector<Saved> callbacks;
    {
        const std::scoped_lock one_at_a_time(writing_);
        std::optional<HostStorageFile> fresh;
        Changes changes;
        Time now;
        {
            const std::scoped_lock lock(mutex_);
            // Committing writes later. A script that hangs in the middle of its turn must not cost what was
            // changed before.
            if (keep_file_ || (open_transactions_ > 0 && !yields_until_)) return;
            callbacks.swap(waiting_);
            if (unsaved_) {
                fresh = content_;
                changes = changes_;
            }
            now = platform::Clock::now();
            unsaved_ = false;
            saved_.notify_all();
        }
        if (fresh && !write(*fresh, changes)) {
            const std::scoped_lock lock(mutex_);
            unsaved_ = true;
            std::ranges::move(callbacks, std::back_inserter(waiting_));
            return;
        }
        if (fresh) saved_until_ = now;
    }
    for (Saved& saved : callbacks) saved();
}

bool Storage::write(const HostStorageFile& content, const Changes& changes) {
    const auto file = folder_ / storage_file_name;
    const auto closing = [this] {
        const std::scoped_lock lock(mutex_);
        return yields_until_;
    };
    const auto closing_at_start = closing();
    const platform::Deadline end_of_yielding =
        closing_at_start.value_or(platform::Clock::now() + max_yielding);
    auto pause = 1ms;
    Result<> written;
    Attempt attempt = Attempt::first;
    std::optional<platform::Deadline> late;  // for who has just emptied the file, whatever the disk took
    for (int late_attempts = 0; attempt != Attempt::last;) {
        // Not while holding the lock, which other runs need.
        while (platform::is_open_for_writing(file) && !end_of_yielding.passed() &&
               closing() == closing_at_start) {
            std::this_thread::sleep_for(5ms);
        }
        // Who holds it for longer is frozen, or its disk is slow. This run then writes too, and the other
        // finds that out and begins anew.
        const auto turn = platform::FileLock::exclusive_before(
            folder_ / "storage.lock", std::min(platform::Clock::now() + 800ms, end_of_yielding.at() + 400ms));
        // The last write waits for this one and has all of it.
        if (closing() != closing_at_start) return false;
        if (end_of_yielding.passed()) {
            attempt = ++late_attempts < 10 ? Attempt::late : Attempt::last;
            if (!late) late = 500ms;
        }
        written = merge_into_file(content, changes, attempt, late.value_or(200ms));
        if (written || written.error().kind() != ErrorKind::busy) break;
        if (attempt == Attempt::first) attempt = Attempt::next;
        std::this_thread::sleep_for(pause);
        pause = std::min(2 * pause, 16ms);
    }
    if (!written && !failure_reported_) {
        platform::log_error("host", "{} cannot be saved: {}", shown_path(folder_ / storage_file_name),
                            written.error().message());
    }
    failure_reported_ = !written;
    return written.has_value();
}

bool Storage::merge_changes(const HostStorageFile& content, const Changes& changes, Time since,
                            HostStorageFile& merged, ChangeTimes& times) {
    bool is_due = false;
    for (const auto& [time, key] : changes.keys) {
        if (time <= since) continue;
        is_due = true;
        if (times.of(key) >= time) continue;
        times.set(key, time);
        if (const std::string* text = find_storage_entry(content.entries, key)) {
            set_storage_entry(merged.entries, key, *text);
        } else {
            // Of a key that stands there twice, the second text would come back.
            while (set_storage_entry(merged.entries, key, std::nullopt)) continue;
        }
    }
    for (const auto& [name, time] : changes.records) {
        if (time <= since) continue;
        is_due = true;
        merged.others.set(name, *content.others.find(name));
    }
    return is_due;
}

Result<> Storage::merge_into_file(const HostStorageFile& content, const Changes& changes, Attempt attempt,
                                  platform::Deadline edited) {
    const auto file = folder_ / storage_file_name;
    const auto old = look_into(file);
    const bool is_late = attempt == Attempt::late || attempt == Attempt::last;
    const auto on_disk = HostStorageFile::read(folder_, edited);
    // The viewer keeps what he has damaged in an editor, or saved as another user.
    const bool is_viewers = !on_disk && (on_disk.error().system_code() == 0 ||
                                         on_disk.error().kind() == ErrorKind::access_denied);
    std::filesystem::path aside;
    const auto may_replace = [&] {
        if (attempt != Attempt::last && look_into(file) != old) return false;
        // What is written there later stays, too.
        const bool stays_open = is_late && platform::is_open_for_writing(file);
        if (!is_viewers && !stays_open) return true;
        // Until it is replaced, others still find it. Some disks know no second names.
        const auto name = free_name_aside();
        const auto linked = platform::link_file(file, name);
        if (!linked && linked.error().kind() == ErrorKind::already_exists) return false;  // another run's
        if (!linked && !platform::rename_path(file, name)) return false;
        aside = name;
        return true;
    };
    // When the file was deleted or damaged, all that this run knows is better than its changes alone.
    const bool is_lost = !on_disk || old.second == ErrorKind::not_found;
    HostStorageFile merged = is_lost ? content : *on_disk;
    ChangeTimes times(merged.others);
    // What the file has had already stays as the viewer may have left it since, unless another run wrote the
    // file anew and did not know of it.
    const Time since = is_lost || times.rewritten > rewritten_ ? Time() : saved_until_;
    if (!merge_changes(content, changes, since, merged, times)) return {};
    if (is_lost) times.rewritten = platform::Clock::now();
    times.put_into(merged.others);
    // On a slow disk others could change the file meanwhile each time.
    const bool is_flushed_first = attempt == Attempt::first;
    const auto written = merged.write(
        folder_, {.durable = is_flushed_first, .still_current = may_replace, .yield_to_editors = !is_late});
    if (!aside.empty()) {
        // Most programs that keep it open write nothing more.
        const bool is_closed =
            platform::poll_until(50ms, 5ms, [&] { return !platform::is_open_for_writing(aside); });
        // A failed write may have replaced the file, or another run has.
        const auto kept = look_into(aside);
        const bool is_needless = written ? on_disk && is_closed && kept == old : kept == look_into(file);
        if (is_needless) {
            static_cast<void>(platform::remove_file(aside));
        } else {
            report_aside(file, aside, on_disk ? "another program keeps it open" : on_disk.error().message());
        }
    }
    QV_TRY(written);
    rewritten_ = times.rewritten;
    if (is_flushed_first) return {};
    QV_TRY(const auto unflushed, platform::File::open(file, platform::OpenFor::reading));
    QV_TRY(unflushed.flush());
    return platform::flush_folder(folder_);
}

bool Storage::close() {
    const bool has_changed = [&] {
        const std::scoped_lock lock(mutex_);
        yields_until_ = platform::Clock::now() + max_yielding;
        return !changes_.keys.empty();
    }();
    // Another run may have written a deleted file anew, without what this one had stored.
    if (has_changed && platform::read_file(folder_ / storage_file_name, max_storage_bytes)) {
        const std::scoped_lock lock(mutex_);
        unsaved_ = true;
    }
    flush();
    const std::scoped_lock one_at_a_time(writing_);
    const std::scoped_lock lock(mutex_);
    keep_file_ = true;
    return !unsaved_;
}

Module Storage::module() {
    Module module("storage");
    const auto self = shared_from_this();
    module.at_once("get", {"key"}, [self](std::string key) { return self->get(key); });
    module.at_once("set", {"key", "value"},
                   [self](std::string key, std::string value) { self->set(key, value); });
    module.at_once("remove", {"key"}, [self](std::string key) { self->remove(key); });
    return module;
}

}  // namespace qv::host
