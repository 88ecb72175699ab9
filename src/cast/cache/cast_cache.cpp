#include "src/cast/cache/cast_cache.h"

#include <fmt/core.h>

#include <algorithm>
#include <utility>

#include "base/text_parsing.h"
#include "platform/file_tree.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/open_file.h"
#include "platform/paths.h"
#include "platform/random.h"
#include "src/media/ffmpeg/cache_trim.h"
#include "src/media/media_source.h"

namespace qv::cast {

namespace fs = std::filesystem;
using platform::FileKind;
using platform::FileLock;
using platform::FolderEntry;

namespace {

constexpr std::string_view instance_file = ".instance";
constexpr std::string_view private_suffix = ".private";
constexpr std::string_view sources_label = "sources";

fs::path resolved(const fs::path& path) { return platform::canonical_path(path).value_or(path); }

// What is gone already counts as deleted.
Result<> remove_entry(const fs::path& path) {
    auto removed = platform::remove_tree(path);
    return !removed && removed.error().kind() == ErrorKind::not_found ? Result<>() : removed;
}

bool has_gone(std::string_view source) {
    const auto file = media::path_of_source(source.substr(0, source.find_last_not_of('/') + 1));
    return file && media::has_gone(*file);
}

// Whether a text or a separate sound file has. It may be hidden under another name now, and nobody asks for a
// copy with it any more. A film that has gone itself is told by its label.
bool has_lost_part(const std::vector<std::string>& sources) {
    const auto is_text = [](const std::string& source) { return source.ends_with('/'); };
    const bool is_film_there = !has_gone(sources.front());
    return std::ranges::any_of(sources, [&](const std::string& source) {
        return (is_film_there || is_text(source)) && has_gone(source);
    });
}

bool is_airplay_hls_package(const fs::path& path) {
    return platform::last_name(path).value_or("").native().starts_with(airplay_prefix) &&
           platform::last_name(platform::parent_folder(path).value_or("")) == ".hls";
}

}  // namespace

// --- Claims -----------------------------------------------------------------------------------------

CastCache::Claim::Claim(std::shared_ptr<CastCache> cache, const fs::path& path)
    : cache_(std::move(cache)), path_(path) {
    fs::path real = resolved(path);
    const std::scoped_lock lock(cache_->claims_lock_);
    entry_ = cache_->claimed_.insert(cache_->claimed_.end(), std::move(real));
}

CastCache::Claim::~Claim() {
    const std::scoped_lock lock(cache_->claims_lock_);
    cache_->claimed_.erase(entry_);
    cache_->claim_dropped_.notify_all();
}

void CastCache::Claim::discard() const {
    if (cache_->count_claims_within(path_) <= 1) cache_->delete_prepared_copy(path_);
}

CastCache::SharedClaim CastCache::claim(const fs::path& path) {
    return std::make_shared<Claim>(shared_from_this(), path);
}

std::size_t CastCache::count_claims_within(const fs::path& path) {
    const fs::path real = resolved(path);
    const std::scoped_lock lock(claims_lock_);
    return static_cast<std::size_t>(std::ranges::count_if(
        claimed_, [&](const fs::path& claimed) { return platform::lies_within(claimed, real); }));
}

void CastCache::wait_until_unclaimed(platform::Deadline deadline) {
    std::unique_lock lock(claims_lock_);
    claim_dropped_.wait_until(lock, deadline.at(), [&] { return claimed_.empty(); });
}

// --- Start-up and exit ------------------------------------------------------------------------------

void CastCache::open() {
    std::call_once(opened_, [this] {
        take_over();
        is_open_ = true;
    });
}

void CastCache::take_over() {
    // Whoever writes there reports it.
    static_cast<void>(platform::create_folders(folder_));
    auto lock = FileLock::try_exclusive(folder_ / instance_file);
    if (!lock && lock.error().kind() == ErrorKind::busy) {
        if (platform::debug_log_enabled()) {
            platform::log_line(
                "[cast] another player uses the cast cache: its private copies are left to it");
        }
        // Waits while the other one cleans up.
        if (auto shared = FileLock::shared(folder_ / instance_file)) instance_lock_ = *std::move(shared);
        return;
    }
    remove_leftovers();
    // A lock that stayed exclusive would keep other players waiting.
    if (lock && lock->become_shared()) instance_lock_ = *std::move(lock);
}

void CastCache::remove_private_media_if_alone(const media::SourceFilter& hidden) {
    if (!is_open_ || has_other_players()) return;
    remove_private_media();
    if (hidden) forget(hidden);
}

void CastCache::remove_private_media() {
    for (const FolderEntry& entry : platform::readable_entries(packages_folder())) {
        if (entry.name().ends_with(private_suffix)) delete_prepared_copy(entry.path);
    }
    for (const char* name : {".private", ".subs"}) {
        const auto removed = remove_entry(folder_ / name);
        if (removed) continue;
        platform::log_line("[cast] the copies a previous run left were not all deleted: {}",
                           removed.error().message());
        for (const FolderEntry& entry : platform::readable_entries(folder_ / name)) {
            pending_deletions_.with([&](auto& pending) { pending.insert(entry.path); });
        }
    }
}

void CastCache::remove_leftovers() {
    remove_private_media();
    for (const FolderEntry& entry : platform::readable_entries(folder_)) {
        if (entry.path.extension() == ".part") delete_prepared_copy(entry.path);
    }
    const std::scoped_lock turn(cache_lock_);
    sweep_packages(conversion_prefix);
}

// --- Prepared copies --------------------------------------------------------------------------------

Result<fs::path> CastCache::make_copies_folder(bool is_private) {
    open();
    const auto access = is_private ? platform::Access::owner_only : platform::Access::usual;
    QV_TRY(platform::create_folders(copies_folder(is_private), access));
    return copies_folder(is_private);
}

bool CastCache::keep_existing_copy(const fs::path& copy) {
    open();
    pending_deletions_.with([&](auto& pending) { pending.erase(copy); });
    const auto info = platform::file_info(copy, platform::Links::keep);
    return info && info->kind == FileKind::file && info->size > 0;
}

Result<CastCache::SharedClaim> CastCache::reserve_part_file(const fs::path& copy) {
    const std::scoped_lock turn(cache_lock_);
    for (;;) {
        const fs::path part = fs::path(copy).replace_extension(fmt::format("{}.part", part_name_counter_++));
        const auto created = platform::create_file(part, "");
        if (created) return claim(part);
        if (created.error().kind() != ErrorKind::already_exists) return fail(created.error());
    }
}

Result<> CastCache::publish_copy(const Claim& part, const fs::path& copy, std::uint64_t byte_budget,
                                 const Sources& sources) {
    // Without this a power cut could leave a copy of the right length and the wrong content, answered for
    // ever.
    QV_TRY(const auto written, platform::File::open(part.path(), platform::OpenFor::reading));
    QV_TRY(written.flush());
    media::label_with_film(part.path(), sources.film);
    const std::scoped_lock turn(cache_lock_);
    QV_TRY(platform::rename_path(part.path(), copy));
    note_sources(copy, sources.names);
    media::trim_cache_folder(folder_, byte_budget,
                             [&](const fs::path& file) { return file == copy || is_in_use(file); });
    return {};
}

// --- HLS packages -----------------------------------------------------------------------------------

Result<CastCache::SharedClaim> CastCache::make_package(std::string_view prefix, const Sources& sources,
                                                       bool is_private) {
    open();
    const std::string name = fmt::format("{}{:016x}{}", prefix, platform::random_number<std::uint64_t>(),
                                         is_private ? private_suffix : "");
    const fs::path package = packages_folder() / name;
    std::unique_lock turn(cache_lock_);
    sweep_packages(prefix);
    QV_TRY(platform::create_folders(package, platform::Access::owner_only));
    note_sources(package, sources.names);
    own_packages_.insert(name);
    SharedClaim claimed = claim(package);
    turn.unlock();
    media::label_with_film(package, sources.film);
    return claimed;
}

void CastCache::sweep_packages(std::string_view prefix) {
    // What another player has in use is not known here.
    const bool only_own = has_other_players();
    for (const FolderEntry& entry : platform::readable_entries(packages_folder())) {
        if (!entry.is(FileKind::folder) || !entry.name().starts_with(prefix) || is_in_use(entry.path))
            continue;
        if (only_own && !own_packages_.contains(entry.name())) continue;
        if (remove_entry(entry.path)) own_packages_.erase(entry.name());
    }
}

bool CastCache::is_package(const fs::path& folder) const {
    const auto real = platform::canonical_path(folder);
    const auto root = platform::canonical_path(packages_folder());
    return real && root && real->parent_path() == *root;
}

// --- For the viewer ---------------------------------------------------------------------------------

std::uint64_t CastCache::size() const { return platform::directory_tree_size(resolved(folder_)); }

void CastCache::note_sources(const fs::path& path, const std::vector<std::string>& names) {
    if (names.empty()) return;
    own_sources_[path] = names;
    std::string label;
    for (const std::string& name : names) label += name + '\0';
    static_cast<void>(platform::set_label(path, sources_label, label));
}

std::optional<std::vector<std::string>> CastCache::sources_of(const fs::path& path) {
    {
        const std::scoped_lock turn(cache_lock_);
        if (const auto own = own_sources_.find(path); own != own_sources_.end()) return own->second;
    }
    const auto label = platform::read_label(path, sources_label);
    if (!label) return std::nullopt;
    const auto sources = split(*label, '\0');
    return std::vector<std::string>(sources.begin(), std::prev(sources.end()));
}

void CastCache::forget(const media::SourceFilter& filter, const media::FileFilter& more) {
    open();
    if (has_other_players()) return;
    const auto is_due = [&](const FolderEntry& entry) {
        if (entry.name().starts_with('.')) return false;
        const auto sources = sources_of(entry.path);
        if (sources && std::ranges::any_of(*sources, filter)) return true;
        return more && (!sources || more(entry.path) || has_lost_part(*sources));
    };
    for (const fs::path& folder : {folder_, packages_folder()}) {
        for (const FolderEntry& entry : platform::readable_entries(folder)) {
            if (!is_due(entry)) continue;
            const std::scoped_lock turn(cache_lock_);
            if (is_in_use(entry.path))
                pending_deletions_.with([&](auto& pending) { pending.insert(entry.path); });
            else
                delete_prepared_copy(entry.path);
        }
    }
}

std::uint64_t CastCache::clear() {
    open();
    const std::scoped_lock turn(cache_lock_);
    std::uint64_t freed = 0;
    const auto remove_unused = [&](const FolderEntry& entry) {
        const std::uint64_t size = platform::directory_tree_size(entry.path);
        if (!is_in_use(entry.path) && platform::remove_tree(entry.path)) freed += size;
    };
    for (const FolderEntry& entry : platform::readable_entries(folder_)) {
        if (entry.is(FileKind::folder)) {
            std::ranges::for_each(platform::readable_entries(entry.path), remove_unused);
        } else if (entry.name() != instance_file) {
            remove_unused(entry);
        }
    }
    return freed;
}

Result<> CastCache::forget_prepared(const fs::path& path) {
    const auto refusal = fail("not a prepared file");
    const auto parent = platform::canonical_path(platform::parent_folder(path).value_or(""));
    if (is_airplay_hls_package(path)) {
        const auto root = platform::canonical_path(packages_folder());
        if (!parent || !root) return {};
        if (*parent != *root) return refusal;
        // By its name alone: behind "link/" the system would follow the link.
        if (!is_in_use(path))
            delete_prepared_copy(packages_folder() / platform::last_name(path).value_or(""));
        return {};
    }

    const auto name = platform::last_name(path);
    if (!name || name->native().starts_with('.') || std::ranges::count(path, "..") > 0 ||
        platform::is_folder(path)) {
        return refusal;
    }
    const auto root = platform::canonical_path(folder_);
    if (!parent || !root) {
        return platform::lies_within(path, folder_) && !path.native().contains("..") ? Result<>() : refusal;
    }
    if (*parent != *root && *parent != *root / ".private") return refusal;
    delete_prepared_copy(copies_folder(*parent != *root) / *name);
    return {};
}

void CastCache::delete_prepared_copy(const fs::path& path) {
    const auto removed = remove_entry(path);
    if (removed) return;
    if (platform::debug_log_enabled()) {
        platform::log_line("[cast] a prepared copy was not deleted ({}); retried later",
                           removed.error().message());
    }
    pending_deletions_.with([&](auto& pending) { pending.insert(path); });
}

void CastCache::report_undeleted_prepared_copies() {
    // Under the lock, so that no copy is deleted after keep_existing_copy has answered it.
    const std::size_t left = pending_deletions_.with([&](auto& pending) {
        std::erase_if(pending, [&](const fs::path& path) { return !is_in_use(path) && remove_entry(path); });
        return pending.size();
    });
    if (left > 0 && platform::debug_log_enabled()) {
        platform::log_line("[cast] {} prepared cop{} still not deleted", left, left == 1 ? "y" : "ies");
    }
}

}  // namespace qv::cast
