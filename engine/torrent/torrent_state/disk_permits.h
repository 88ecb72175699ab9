// How much a session does at once on each disk. A disk that has gone silent, as a network share may, keeps
// its permits for good, and so holds up no torrents but its own.
//
// Torrents whose folders lie in the same folder count as on one disk: the system could tell only by asking
// the disk. A folder that is a link, or has one in it, counts as lying where the link leads. Any thread.
#pragma once

#include <cstddef>
#include <filesystem>
#include <map>
#include <ranges>
#include <system_error>
#include <utility>
#include <vector>

#include "net/sync.h"
#include "platform/locked.h"

namespace qv::engine {

inline constexpr std::size_t default_blocking_job_limit = 8;
inline constexpr std::size_t default_concurrent_init_limit = 3;

// Copies share their permits.
struct DiskPermits {
    net::Semaphore jobs;    // one for each running disk job
    net::Semaphore checks;  // one for each torrent that checks its data
};

class Disks {
public:
    // Of each disk that is not in use yet.
    void set_limits(std::size_t jobs, std::size_t checks) {
        disks_.with([&](Table& table) {
            table.job_limit = jobs;
            table.check_limit = checks;
        });
    }

    // Blocks, but only on the disk that the links themselves lie on. Before it, they count as plain files.
    void follow_links(const std::filesystem::path& torrent_folder) {
        std::vector<std::filesystem::path> targets = find_link_targets(torrent_folder);
        if (targets.empty()) {
            disks_.with([&](Table& table) { table.links.erase(torrent_folder); });
            return;
        }
        const DiskPermits disk = permits_for(targets.front());
        disks_.with([&](Table& table) {
            table.links.insert_or_assign(torrent_folder, Links{std::move(targets), disk});
        });
    }

    // Where the folder leads when it is a link, or else the links in it, as they were followed last.
    std::vector<std::filesystem::path> link_targets(const std::filesystem::path& torrent_folder) {
        return disks_.with([&](Table& table) {
            const auto links = table.links.find(torrent_folder);
            return links != table.links.end() ? links->second.targets : std::vector<std::filesystem::path>();
        });
    }

    DiskPermits permits_for(const std::filesystem::path& torrent_folder) {
        return disks_.with([&](Table& table) {
            const auto links = table.links.find(torrent_folder);
            return links != table.links.end() ? links->second.disk
                                              : table.of_folder(torrent_folder.parent_path());
        });
    }

    // Of the disk that the links themselves lie on: take one for follow_links.
    DiskPermits permits_for_links(const std::filesystem::path& torrent_folder) {
        return disks_.with([&](Table& table) { return table.of_folder(torrent_folder.parent_path()); });
    }

private:
    // Of thousands that lead to files in one folder, one is enough. A folder may be a disk of its own.
    static std::vector<std::filesystem::path> find_link_targets(const std::filesystem::path& folder) {
        std::vector<std::filesystem::path> links;
        std::error_code error;
        using Entries = std::filesystem::recursive_directory_iterator;
        if (std::filesystem::is_symlink(folder, error)) {
            links.push_back(folder);
        } else {
            for (Entries entry(folder, error); !error && entry != Entries(); entry.increment(error)) {
                if (entry->is_symlink(error)) links.push_back(entry->path());
            }
        }
        std::map<std::filesystem::path, std::filesystem::path> targets;
        for (const auto& link : links) {
            const auto target = link.parent_path() / std::filesystem::read_symlink(link, error);
            const bool may_be_folder = !target.has_extension();  // only its disk could tell
            targets.try_emplace(may_be_folder ? target : target.parent_path(), target);
        }
        const auto paths = targets | std::views::values;
        return {paths.begin(), paths.end()};
    }

    struct Links {
        std::vector<std::filesystem::path> targets;
        DiskPermits disk;  // of the first
    };
    struct Table {
        std::size_t job_limit = default_blocking_job_limit;
        std::size_t check_limit = default_concurrent_init_limit;
        std::map<std::filesystem::path, DiskPermits> folders;  // by the folder above the torrents'
        std::map<std::filesystem::path, Links> links;          // by the torrent's folder

        DiskPermits of_folder(const std::filesystem::path& folder) {
            const DiskPermits unused{net::Semaphore(job_limit), net::Semaphore(check_limit)};
            return folders.try_emplace(folder, unused).first->second;
        }
    };
    platform::Locked<Table> disks_;
};

}  // namespace qv::engine
