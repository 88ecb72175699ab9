#include "host/partitions.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <iterator>
#include <set>

#include "base/json_record.h"
#include "base/text.h"
#include "platform/clock.h"
#include "platform/file_lock.h"
#include "platform/files.h"
#include "platform/log.h"

namespace qv::host {
namespace {

constexpr std::size_t max_cookies = 200;
constexpr std::uint64_t max_file_size = 8 << 20;
constexpr std::chrono::seconds lock_timeout{2};

// Makes players take turns at the files, also while a plugin floods one of them with cookies. Without the
// lock a cookie may be lost, or stay behind, at worst.
Result<platform::FileLock> lock_files(const std::filesystem::path& folder) {
    return platform::FileLock::exclusive_in_turn(folder / ".lock", folder / ".turn", lock_timeout);
}

struct StoredCookie : Cookie {
    static constexpr JsonField json[] = {
        json_field<&Cookie::name>("name"),       json_field<&Cookie::value>("value"),
        json_field<&Cookie::domain>("domain"),   json_field<&Cookie::host_only>("hostOnly"),
        json_field<&Cookie::path>("path"),       json_field<&Cookie::secure>("secure"),
        json_field<&Cookie::expires>("expires"), json_field<&Cookie::created>("created"),
    };
};

bool is_plugin_id(std::string_view id) {
    return !id.empty() && id.size() <= 200 && !id.starts_with('.') && std::ranges::all_of(id, [](char c) {
        return is_ascii_letter(c) || is_ascii_digit(c) || c == '.' || c == '-';
    });
}

std::string partition_of(const CookieOwner& owner) {
    return owner.installation == 0 ? owner.id : fmt::format("{}_{:016x}", owner.id, owner.installation);
}

std::string id_in(const std::string& partition) { return partition.substr(0, partition.find('_')); }

bool is_missing(const Error& error) { return error.kind() == ErrorKind::not_found; }

// `cookies` are in the order of their creation, and stay so.
void store(std::vector<Cookie>& cookies, Cookie cookie, std::int64_t now) {
    const auto old = std::ranges::find_if(cookies, [&](const Cookie& kept) { return cookie.replaces(kept); });
    if (old != cookies.end()) {
        cookie.created = old->created;
        *old = std::move(cookie);
    } else {
        if (!cookies.empty()) cookie.created = std::max(cookie.created, cookies.back().created + 1);
        cookies.push_back(std::move(cookie));
    }
    std::erase_if(cookies, [now](const Cookie& kept) { return kept.has_expired(now); });
    if (cookies.size() > max_cookies) cookies.erase(cookies.begin());
}

// Since a session cookie was set here, another window may have got a lasting one of the same name, which
// counts. The lasting ones come first in `cookies`.
void drop_replaced_session_cookies(std::vector<Cookie>& cookies) {
    const auto session = std::ranges::find_if(cookies, [](const Cookie& cookie) { return !cookie.expires; });
    const auto is_replaced = [&](const Cookie& cookie) {
        return std::any_of(cookies.begin(), session,
                           [&](const Cookie& lasting) { return lasting.replaces(cookie); });
    };
    cookies.erase(std::remove_if(session, cookies.end(), is_replaced), cookies.end());
}

}  // namespace

// Read anew each time: other players may share the folder.
Result<std::vector<Cookie>> Partitions::read_lasting(const CookieOwner& owner) const {
    auto text = platform::read_file(file_of(partition_of(owner)), max_file_size);
    // Earlier versions named the file by the id alone.
    if (!text && is_missing(text.error())) text = platform::read_file(file_of(owner.id), max_file_size);
    if (!text && is_missing(text.error())) return {};
    if (!text) return fail(text.error().with_context("the plugin's cookies cannot be read"));
    const auto stored = read_json<std::vector<StoredCookie>>(*text);
    if (stored) return std::vector<Cookie>(stored->begin(), stored->end());
    platform::log_warn("host", "the cookies of {} are damaged and begin empty", owner.id);
    return {};
}

Result<> Partitions::write_lasting(const CookieOwner& owner, const std::vector<Cookie>& cookies) const {
    JsonArray stored;
    for (const Cookie& cookie : cookies) stored.push_back(to_json(StoredCookie{cookie}));
    QV_TRY(platform::replace_file(file_of(partition_of(owner)), write_json(stored),
                                  {.access = platform::Access::owner_only}));
    if (owner.installation == 0) return {};
    auto removed = platform::remove_file(file_of(owner.id));  // of an earlier version, and no longer read
    return removed || is_missing(removed.error()) ? Result<>() : removed;
}

std::vector<Cookie> Partitions::joined_with_session(const CookieOwner& owner,
                                                    std::vector<Cookie> lasting) const {
    if (const auto session = session_.find(partition_of(owner)); session != session_.end()) {
        std::ranges::copy(session->second, std::back_inserter(lasting));
    }
    drop_replaced_session_cookies(lasting);
    std::ranges::stable_sort(lasting, {}, &Cookie::created);
    return lasting;
}

Result<std::vector<Cookie>> Partitions::all_cookies(const CookieOwner& owner) {
    if (!is_plugin_id(owner.id)) return {};
    const std::scoped_lock lock(mutex_);
    QV_TRY(auto lasting, read_lasting(owner));
    auto cookies = joined_with_session(owner, std::move(lasting));
    const std::int64_t now = platform::unix_ms();
    std::erase_if(cookies, [&](const Cookie& cookie) { return cookie.has_expired(now); });
    std::ranges::stable_sort(cookies, std::greater(),
                             [](const Cookie& cookie) { return cookie.path.size(); });
    return cookies;
}

Result<std::vector<Cookie>> Partitions::cookies_for(const CookieOwner& owner, const Url& url) {
    QV_TRY(auto cookies, all_cookies(owner));
    std::erase_if(cookies, [&](const Cookie& cookie) { return !cookie.is_sent_to(url); });
    return cookies;
}

Result<> Partitions::keep(const CookieOwner& owner, const Url& url,
                          const std::vector<std::string>& set_cookie,
                          const std::function<bool()>& is_installed) {
    if (!is_plugin_id(owner.id) || set_cookie.empty()) return {};
    const std::scoped_lock lock(mutex_);
    constexpr const char* failure = "the plugin's cookies cannot be saved";
    QV_TRY(with_context(platform::create_folders(folder_, platform::Access::owner_only), failure));
    const auto players = lock_files(folder_);
    if (!is_installed()) return {};
    QV_TRY(const auto before, read_lasting(owner));
    auto cookies = joined_with_session(owner, before);
    const std::int64_t now = platform::unix_ms();
    for (const std::string& header : set_cookie) {
        if (auto cookie = parse_set_cookie(header, url, now)) store(cookies, *std::move(cookie), now);
    }
    std::vector<Cookie> lasting;
    std::vector<Cookie> session;
    for (Cookie& cookie : cookies) (cookie.expires ? lasting : session).push_back(std::move(cookie));
    session_[partition_of(owner)] = std::move(session);
    if (lasting == before) return {};
    return with_context(write_lasting(owner, lasting), failure);
}

Result<> Partitions::clear(const std::string& id) {
    const std::scoped_lock lock(mutex_);
    std::erase_if(session_, [&](const auto& entry) { return id_in(entry.first) == id; });
    const auto players = lock_files(folder_);
    platform::remove_unfinished_files(folder_);
    QV_TRY(const auto partitions, stored_partitions());
    for (const std::string& partition : partitions) {
        if (id_in(partition) != id) continue;
        if (auto removed = platform::remove_file(file_of(partition));
            !removed && !is_missing(removed.error())) {
            return removed;
        }
    }
    return {};
}

Result<std::vector<std::string>> Partitions::list() {
    const std::scoped_lock lock(mutex_);
    std::set<std::string> ids;
    for (const auto& [partition, cookies] : session_) {
        if (!cookies.empty()) ids.insert(id_in(partition));
    }
    QV_TRY(const auto partitions, stored_partitions());
    for (const std::string& partition : partitions) ids.insert(id_in(partition));
    return std::vector(ids.begin(), ids.end());
}

Result<std::vector<std::string>> Partitions::stored_partitions() const {
    std::vector<std::string> partitions;
    const auto entries = platform::list_folder(folder_);
    if (!entries && is_missing(entries.error())) return partitions;
    if (!entries) return fail(entries.error());
    for (const platform::FolderEntry& entry : *entries) {
        std::string partition = entry.path.stem().native();
        if (entry.path.extension() == ".json" && is_plugin_id(id_in(partition)))
            partitions.push_back(std::move(partition));
    }
    return partitions;
}

}  // namespace qv::host
