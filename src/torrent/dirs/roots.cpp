#include "src/torrent/dirs/roots.h"

#include <algorithm>
#include <future>
#include <map>

#include "base/json_record.h"
#include "base/text.h"
#include "platform/files.h"
#include "platform/locked.h"
#include "platform/paths.h"
#include "platform/thread_pool.h"
#include "src/torrent/dirs/folder_names.h"

namespace qv::torrent {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view roots_file_name = ".roots.json";

// The same answer serves all who ask before it comes.
struct Question {
    std::chrono::steady_clock::time_point asked;
    std::shared_future<bool> answer;

    bool is_answered_by(std::chrono::steady_clock::time_point time) const {
        return answer.wait_until(time) == std::future_status::ready;
    }
};

bool is_folder_that_answers(const fs::path& path) {
    if (!platform::is_folder(path)) return false;
    // The system may know that from its memory. Only reading shows whether the disk answers.
    static_cast<void>(platform::list_folder(path, 1));
    return true;
}

Result<Question> ask_disk(const fs::path& folder) {
    static auto& pool = *new platform::ThreadPool("qv-roots");
    std::packaged_task<bool()> question([folder] { return is_folder_that_answers(folder); });
    Question asked{std::chrono::steady_clock::now(), question.get_future().share()};
    QV_TRY(pool.run(std::move(question)));
    return asked;
}

struct RootsRecord {
    std::optional<std::string> root;
    std::vector<std::string> seen;

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&RootsRecord::root>("root"),
        json_field<&RootsRecord::seen>("seen", json_may_miss),
    };
};

Result<RootsRecord> read_roots_record(const fs::path& default_dir) {
    QV_TRY(with_context(platform::create_folders(default_dir), "cannot create " + path_text(default_dir)));
    const std::string text = platform::read_file(default_dir / roots_file_name).value_or("");
    auto record = read_json<RootsRecord>(text).value_or(RootsRecord());
    if (record.root == "") record.root.reset();
    return record;
}

Result<> write_roots_record(const fs::path& default_dir, RootsRecord record) {
    std::ranges::sort(record.seen);
    record.seen.erase(std::ranges::unique(record.seen).begin(), record.seen.end());
    std::erase(record.seen, record.root);
    return with_context(platform::replace_file(default_dir / roots_file_name, write_json(to_json(record))),
                        "cannot use " + path_text(default_dir));
}

bool holds_a_root(const TorrentRoots& roots, const fs::path& path) {
    const auto folder = platform::canonical_path(path);
    return folder && std::ranges::any_of(roots.roots, [&](const fs::path& root) {
               return platform::lies_within(platform::canonical_path(root).value_or(root), *folder);
           });
}

}  // namespace

fs::path default_torrents_dir(const fs::path& cache_folder) { return cache_folder / "torrents"; }

Result<> prepare_download_folder(const fs::path& folder) {
    Result<> usable = platform::create_folders(folder);
    if (usable) usable = platform::check_folder_may_change(folder);
    return with_context(std::move(usable), "cannot use " + path_text(folder));
}

Result<TorrentRoots> load_torrent_roots(const fs::path& default_dir, std::chrono::seconds timeout) {
    QV_TRY(const RootsRecord record, read_roots_record(default_dir));
    TorrentRoots found{.default_dir = default_dir, .root = record.root.value_or(default_dir.native())};
    std::vector<fs::path> known{found.root};
    known.insert(known.end(), record.seen.begin(), record.seen.end());
    known.push_back(default_dir);

    std::vector<std::pair<fs::path, std::future<Result<bool>>>> asked;
    for (const fs::path& root : known) {
        const auto is_it = [&](const auto& earlier) { return platform::same_path(earlier.first, root); };
        if (std::ranges::any_of(asked, is_it)) continue;
        // One after the other where the system starts no thread.
        constexpr std::launch side_by_side = std::launch::async | std::launch::deferred;
        asked.emplace_back(root, std::async(side_by_side, is_folder_in_time, root, timeout));
    }
    for (auto& [root, answer] : asked) {
        const Result<bool> exists = answer.get();
        if (!exists) found.silent.push_back(root);
        if (exists == true) {
            found.roots.push_back(root);
        } else {
            found.missing = true;
        }
    }
    return found;
}

Result<> check_disk_answers(const TorrentRoots& roots, const fs::path& path) {
    const auto silence = [](const fs::path& folder) {
        return fail("the disk of " + path_text(folder) + " does not answer", ErrorKind::timed_out);
    };
    for (const fs::path& root : roots.silent) {
        if (platform::lies_within(path, root)) return silence(root);
    }
    if (!is_folder_in_time(path)) return silence(path);
    return {};
}

Result<bool> is_folder_in_time(const fs::path& folder, std::chrono::milliseconds timeout) {
    static auto& latest = *new platform::Locked<std::map<fs::path, Question>>;
    QV_TRY(const Question question, latest.with([&](auto& questions) -> Result<Question> {
        const auto known = questions.find(folder);
        if (known != questions.end() && !known->second.is_answered_by({})) return known->second;
        QV_TRY(Question asked, ask_disk(folder));
        return questions.insert_or_assign(folder, std::move(asked)).first->second;
    }));
    if (question.is_answered_by(question.asked + timeout)) return question.answer.get();
    return fail("the disk does not answer", ErrorKind::timed_out);
}

Result<> set_download_root(const fs::path& default_dir, const std::optional<std::string>& path) {
    QV_TRY(RootsRecord record, read_roots_record(default_dir));
    if (record.root) record.seen.push_back(*record.root);
    record.root.reset();
    if (path && !path->empty()) {
        // It would be another folder whenever the player starts elsewhere.
        if (!fs::path(*path).is_absolute()) return fail("cannot use " + *path + ": not an absolute path");
        QV_TRY(with_context(platform::create_folders(*path), "cannot use " + *path));
        if (!platform::same_path(*path, default_dir)) record.root = path;
    }
    return write_roots_record(default_dir, std::move(record));
}

Result<> reset_download_root(const fs::path& default_dir, std::vector<std::string> earlier) {
    return write_roots_record(default_dir, {.seen = std::move(earlier)});
}

bool is_same_folder(const fs::path& a, const fs::path& b) {
    const auto first = platform::canonical_path(a);
    const auto second = platform::canonical_path(b);
    return first && second && *first == *second;
}

bool path_within_roots(const TorrentRoots& roots, const fs::path& path) {
    const auto parent = platform::parent_folder(path);
    const auto name = platform::last_name(path);
    if (!parent || !name || !is_valid_utf8(name->native())) return false;
    const auto is_parent = [&](const fs::path& root) { return is_same_folder(*parent, root); };
    const bool is_in_place = info_hash_folder_name(name->native())
                                 ? std::ranges::any_of(roots.roots, is_parent)
                                 : !name->native().starts_with('.') && is_parent(roots.default_dir);
    return is_in_place && !holds_a_root(roots, path);
}

std::optional<fs::path> find_folder_in_roots(const TorrentRoots& roots, const Id160& info_hash) {
    for (const fs::path& root : roots.roots) {
        for (const platform::FolderEntry& entry : platform::readable_entries(root)) {
            const std::string name = entry.name();
            if (info_hash_folder_name(name) == info_hash && is_valid_utf8(name) &&
                is_folder_in_time(entry.path).value_or(true)) {
                return entry.path;
            }
        }
    }
    return std::nullopt;
}

fs::path torrent_folder_for_name(const TorrentRoots& roots, const Id160& info_hash,
                                 const std::optional<std::string>& title) {
    return find_folder_in_roots(roots, info_hash)
        .value_or(roots.root / derive_torrent_folder_name(info_hash, title));
}

Result<std::optional<std::string>> torrent_folder_for_source(const fs::path& default_dir,
                                                             std::string_view info_hash) {
    QV_TRY(const TorrentRoots roots, load_torrent_roots(default_dir));
    const auto hash = Id160::from_hex(info_hash);
    const auto folder = hash ? find_folder_in_roots(roots, *hash) : std::nullopt;
    if (!folder) return std::nullopt;
    return path_text(*folder);
}

}  // namespace qv::torrent
