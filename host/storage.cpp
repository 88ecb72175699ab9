#include "host/storage.h"

#include <algorithm>
#include <chrono>

#include <fmt/format.h>

#include "base/text.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/threads.h"

namespace qv::host {
namespace {

// Long enough for all changes of one action, short enough that a crash costs next to nothing.
constexpr std::chrono::milliseconds gather_time{250};

bool has_key(const Json& entry, const std::string& key) {
    return entry.is_array() && !entry.array().empty() && entry.array()[0].is_text() &&
           entry.array()[0].text() == key;
}

}  // namespace

std::shared_ptr<Storage> Storage::open(const std::filesystem::path& folder) {
    std::shared_ptr<Storage> storage(new Storage(folder / storage_file_name));
    if (auto done = storage->read(); !done) storage->move_aside(done.error());
    return storage;
}

Result<> Storage::read() {
    auto text = platform::read_file(file_);
    if (!text && text.error().kind() == ErrorKind::not_found) return {};
    QV_TRY(text);
    QV_TRY(Json root, parse_json(*text));
    const Json* format = root.find("format");
    const Json* version = root.find("version");
    Json* entries = root.is_object() ? root.object().find("entries") : nullptr;
    if (!format || *format != storage_format || !version || *version != storage_version || !entries ||
        !entries->is_array()) {
        return fail("not a file this version writes");
    }
    entries_ = std::move(entries->array());
    return {};
}

void Storage::move_aside(const Error& reason) {
    std::filesystem::path aside;
    for (int number = 1; aside.empty() || platform::path_exists(aside, platform::Links::keep); ++number) {
        aside = file_.parent_path() / fmt::format("localStorage.broken-{}.json", number);
    }
    if (auto moved = platform::rename_path(file_, aside); !moved) {
        keep_file_ = true;
        platform::log_error("host", "{} cannot be used and nothing will be saved: {}; {}", path_text(file_),
                            reason.message(), moved.error().message());
        return;
    }
    platform::log_error("host", "{} cannot be used and is now {}: {}", path_text(file_),
                        path_text(aside.filename()), reason.message());
}

std::optional<std::string> Storage::get(const std::string& key) const {
    const std::scoped_lock lock(mutex_);
    const auto entry = std::ranges::find_if(entries_, [&](const Json& each) { return has_key(each, key); });
    if (entry == entries_.end() || entry->array().size() < 2 || !entry->array()[1].is_text()) return {};
    return entry->array()[1].text();
}

void Storage::set(const std::string& key, const std::string& value) {
    const std::scoped_lock lock(mutex_);
    const auto entry = std::ranges::find_if(entries_, [&](const Json& each) { return has_key(each, key); });
    Json replacement = JsonArray{key, value};
    if (entry == entries_.end()) {
        entries_.push_back(std::move(replacement));
    } else if (*entry == replacement) {
        return;
    } else {
        *entry = std::move(replacement);
    }
    write_later();
}

void Storage::remove(const std::string& key) {
    const std::scoped_lock lock(mutex_);
    const auto entry = std::ranges::find_if(entries_, [&](const Json& each) { return has_key(each, key); });
    if (entry == entries_.end()) return;
    entries_.erase(entry);
    write_later();
}

// Called with `mutex_` held. One thread gathers the changes of a moment, writes them and ends.
void Storage::write_later() {
    unsaved_ = true;
    if (writer_waits_ || keep_file_) return;
    auto started = platform::start_detached_thread("qv-storage", [self = shared_from_this()] {
        {
            std::unique_lock lock(self->mutex_);
            self->saved_.wait_for(lock, gather_time, [&] { return !self->unsaved_; });
            self->writer_waits_ = false;
        }
        self->flush();
    });
    writer_waits_ = started.has_value();  // else the next change tries again, or the end of the program
}

void Storage::flush() {
    const std::scoped_lock one_at_a_time(writing_);
    JsonObject root{{"format", storage_format}, {"version", storage_version}};
    {
        const std::scoped_lock lock(mutex_);
        if (!unsaved_ || keep_file_) return;
        unsaved_ = false;
        saved_.notify_all();
        root.append("entries", entries_);
    }
    const std::string text = write_json(root);
    auto written = platform::replace_file(file_, text, {.access = platform::Access::owner_only});
    if (written) {
        told_of_failure_ = false;
        return;
    }
    if (!told_of_failure_) {
        platform::log_error("host", "{} cannot be saved: {}", path_text(file_), written.error().message());
        told_of_failure_ = true;
    }
    const std::scoped_lock lock(mutex_);
    unsaved_ = true;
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
