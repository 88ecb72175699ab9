// How much a session does at once on each disk. A disk that has gone silent, as a network share may, keeps
// its permits for good, and so holds up no torrents but its own.
//
// Torrents whose folders lie in the same folder count as on one disk: the system could tell only by asking
// the disk. A folder that is a link, or has one in it, counts as lying where the link leads. Any thread.
#pragma once

#include <cstddef>
#include <filesystem>
#include <map>
#include <system_error>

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
    void follow_link(const std::filesystem::path& torrent_folder) {
        const std::filesystem::path link = find_link(torrent_folder);
        std::error_code no_link;
        const std::filesystem::path target = std::filesystem::read_symlink(link, no_link);
        if (no_link) {
            disks_.with([&](Table& table) { table.links.erase(torrent_folder); });
            return;
        }
        const DiskPermits disk = permits_for(link.parent_path() / target);
        disks_.with([&](Table& table) { table.links.insert_or_assign(torrent_folder, Link{link, disk}); });
    }

    // The link by which the torrent counts as on another disk, else its folder.
    std::filesystem::path link_or_folder(const std::filesystem::path& torrent_folder) {
        return disks_.with([&](Table& table) {
            const auto link = table.links.find(torrent_folder);
            return link != table.links.end() ? link->second.path : torrent_folder;
        });
    }

    DiskPermits permits_for(const std::filesystem::path& torrent_folder) {
        return disks_.with([&](Table& table) {
            const auto link = table.links.find(torrent_folder);
            return link != table.links.end() ? link->second.disk
                                             : table.of_folder(torrent_folder.parent_path());
        });
    }

    // Of the disk that the links themselves lie on: take one for follow_link.
    DiskPermits permits_for_links(const std::filesystem::path& torrent_folder) {
        return disks_.with([&](Table& table) { return table.of_folder(torrent_folder.parent_path()); });
    }

private:
    // The folder itself, or the first link in it.
    static std::filesystem::path find_link(const std::filesystem::path& folder) {
        std::error_code error;
        if (std::filesystem::is_symlink(folder, error)) return folder;
        using Entries = std::filesystem::recursive_directory_iterator;
        for (Entries entry(folder, error); !error && entry != Entries(); entry.increment(error)) {
            if (entry->is_symlink(error)) return entry->path();
        }
        return folder;
    }

    struct Link {
        std::filesystem::path path;
        DiskPermits disk;  // where it leads
    };
    struct Table {
        std::size_t job_limit = default_blocking_job_limit;
        std::size_t check_limit = default_concurrent_init_limit;
        std::map<std::filesystem::path, DiskPermits> folders;  // by the folder above the torrents'
        std::map<std::filesystem::path, Link> links;           // by the torrent's folder

        DiskPermits of_folder(const std::filesystem::path& folder) {
            const DiskPermits unused{net::Semaphore(job_limit), net::Semaphore(check_limit)};
            return folders.try_emplace(folder, unused).first->second;
        }
    };
    platform::Locked<Table> disks_;
};

}  // namespace qv::engine
