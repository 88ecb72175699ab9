#include "src/torrent/dirs/film_names.h"

#include <chrono>
#include <cstddef>
#include <map>
#include <memory>
#include <set>
#include <string_view>
#include <utility>

#include "base/text_parsing.h"
#include "platform/files.h"
#include "platform/locked.h"
#include "src/media/media_source.h"
#include "src/media/real_paths.h"
#include "src/torrent/dirs/folder_names.h"
#include "src/torrent/dirs/kept_metainfo.h"
#include "src/torrent/dirs/roots.h"

namespace qv::torrent {
namespace {

namespace fs = std::filesystem;
using media::path_is_under_any_folder;
using Names = std::vector<std::string>;

constexpr std::chrono::milliseconds disk_patience{500};

struct RootContent {
    std::set<fs::path> paths;  // the root's own, as it is written and where its links lead
    std::vector<std::pair<Id160, std::string>> folders;
};

RootContent read_root(const fs::path& root) {
    RootContent found{.paths = {root, platform::canonical_path(root).value_or(root)}, .folders = {}};
    for (const platform::FolderEntry& entry : platform::readable_entries(root)) {
        if (const auto info_hash = info_hash_folder_name(entry.name()))
            found.folders.emplace_back(*info_hash, entry.name());
    }
    return found;
}

// The latest that its disk has told.
std::shared_ptr<const RootContent> content_of_root(const fs::path& root) {
    static auto& disks = *new media::RealPaths(disk_patience);
    static auto& latest = *new platform::Locked<std::map<fs::path, std::shared_ptr<const RootContent>>>;
    static_cast<void>(disks.ask(root, [](const fs::path& path) {
        auto content = std::make_shared<const RootContent>(read_root(path));
        latest.with([&](auto& known) { known[path].swap(content); });
        return true;
    }));
    return latest.with([&](auto& known) { return known[root]; });
}

std::vector<std::shared_ptr<const RootContent>> contents_of_roots(const fs::path& default_dir) {
    std::vector<std::shared_ptr<const RootContent>> contents;
    if (!platform::is_folder(default_dir)) return contents;  // there never was a torrent
    const auto roots = load_torrent_roots(default_dir, {});  // no disk need answer
    if (!roots) return contents;
    for (const auto* known : {&roots->roots, &roots->silent}) {
        for (const fs::path& root : *known) {
            if (auto content = content_of_root(root)) contents.push_back(std::move(content));
        }
    }
    return contents;
}

std::vector<fs::path> files_of_torrent(const fs::path& default_dir, const Id160& info_hash) {
    static auto& known = *new platform::Locked<std::map<Id160, std::vector<fs::path>>>;
    auto files = known.with([&](auto& all) { return all[info_hash]; });
    if (!files.empty()) return files;
    const auto kept = read_kept_metainfo(default_dir, info_hash);
    if (!kept) return files;
    for (const engine::TorrentFile& file : kept->metainfo.info->files) files.push_back(file.relative_path);
    known.with([&](auto& all) { all[info_hash] = files; });
    return files;
}

class OtherNames {
public:
    OtherNames(const fs::path& default_dir, const Names& names) : default_dir_(default_dir) {
        for (const std::string& name : names) sort_in(name);
        // Also those that are still to be made.
        for (const auto& [folder, info_hash] : named_folders_) add_those_of(info_hash, folder);
        for (const auto& root : contents_of_roots(default_dir)) {
            for (const fs::path& path : root->paths) {
                const bool is_named = path_is_under_any_folder(path.native(), names);
                for (const auto& [info_hash, folder] : root->folders) {
                    if (is_named) found_.insert(stream_of(info_hash) + "/");
                    if (!is_named && named_.contains(info_hash)) add_those_of(info_hash, path / folder);
                }
            }
        }
    }

    Names found() const { return {found_.begin(), found_.end()}; }

private:
    static std::string stream_of(const Id160& info_hash) { return "torrent:" + info_hash.hex(); }

    void sort_in(const std::string& name) {
        std::string_view hash = name;
        if (take_prefix(hash, "torrent:")) {
            if (const auto info_hash = Id160::from_hex(hash.substr(0, hash.find('/'))))
                named_[*info_hash].push_back(name);
            return;
        }
        fs::path folder;
        for (const fs::path& step : fs::path(name)) {
            folder /= step;
            const auto info_hash = info_hash_folder_name(step.native());
            if (!info_hash) continue;
            named_[*info_hash].push_back(name);
            named_folders_.emplace(folder, *info_hash);
        }
    }

    void add_those_of(const Id160& info_hash, const fs::path& folder) {
        const Names& names = named_[info_hash];
        if (add_if_one_is_named(stream_of(info_hash), folder, names)) return;
        const auto files = files_of_torrent(default_dir_, info_hash);
        for (std::size_t i = 0; i < files.size(); ++i)
            add_if_one_is_named(stream_of(info_hash) + "/" + std::to_string(i), folder / files[i], names);
    }

    bool add_if_one_is_named(const std::string& stream, const fs::path& path, const Names& names) {
        const bool names_stream = path_is_under_any_folder(stream, names);
        const bool names_path = path_is_under_any_folder(path.native(), names);
        if (names_stream && !names_path) found_.insert(path);
        if (names_path && !names_stream) found_.insert(stream);
        return names_stream || names_path;
    }

    const fs::path& default_dir_;
    std::map<Id160, Names> named_;  // what names the torrent or something in it
    std::map<fs::path, Id160> named_folders_;
    std::set<std::string> found_;
};

}  // namespace

Names other_names_of_torrents(const fs::path& default_dir, const Names& names) {
    return OtherNames(default_dir, names).found();
}

}  // namespace qv::torrent
