// A torrent with a tracker and one seeder, all on 127.0.0.1.
//
//     const Swarm swarm(files_of(folder, {"film.mkv"}));
//     open(swarm.torrent.magnet_link_with_trackers());
#pragma once

#include "tests/support/engine_session.h"
#include "tests/support/tracker.h"

namespace qv::test {

// A torrent of real files.
inline TestTorrentSpec files_of(const std::filesystem::path& folder, const std::vector<std::string>& names) {
    TestTorrentSpec spec{.name = "Show"};
    for (const std::string& name : names) {
        const std::string content = platform::read_file(folder / name).value();
        spec.files.push_back({name, content.size()});
        spec.content += content;
    }
    return spec;
}

struct Swarm {
    // `upload_limit` is in bytes per second.
    explicit Swarm(TestTorrentSpec spec = {}, std::optional<std::uint32_t> upload_limit = std::nullopt)
        : torrent([&] {
              spec.trackers.push_back(tracker.http_url());
              return spec;
          }()),
          seeder(torrent, [&] {
              auto options = loopback_options();
              options.disable_trackers = true;
              options.upload_limit = upload_limit;
              return options;
          }()) {
        tracker.add_peer(hash, seeder.address());
    }

    const Tracker tracker;
    const TestTorrent torrent;
    const Seeder seeder;
    const std::string hash = torrent.info->info_hash.hex();
    const std::string link = torrent.magnet_link_with_trackers();
};

}  // namespace qv::test
