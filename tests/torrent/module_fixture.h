// A fixture: the torrent module in a folder of its own. A test that adds a torrent starts a session, and so
// needs RUN_IN_OWN_NETWORK.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "net/http_client.h"
#include "src/torrent/session/add_source.h"
#include "tests/support/eventually.h"
#include "tests/support/network_namespace.h"
#include "tests/support/results.h"
#include "tests/support/swarm.h"

namespace qv::torrent {

struct ModuleFixture : testing::Test {
    std::shared_ptr<TorrentModuleState> make_module(
        std::chrono::milliseconds idle_delay = std::chrono::hours(1)) {
        return std::make_shared<TorrentModuleState>(TorrentSettings{
            .default_dir = own, .dht_bootstrap_hosts = dht_hosts, .idle_stop_delay = idle_delay});
    }

    Result<AddedTorrent> try_add(const std::string& source) const {
        return net::block_on(
            net::with_timeout(test::transfer_timeout, add_torrent_from_source(module, source, prefs)));
    }
    AddedTorrent add(const std::string& source) const {
        return test::await_or_throw(add_torrent_from_source(module, source, prefs));
    }
    // Adds it and keeps it alone.
    AddedTorrent open(const std::string& source) const {
        AddedTorrent added = add(source);
        module->keep({.kept = {added.info_hash}, .playing = added.info_hash});
        return added;
    }
    std::string file_of(const test::TestTorrent& torrent) const {
        const auto path = folder / (torrent.info->info_hash.hex() + ".torrent");
        platform::replace_file(path, torrent.torrent_bytes, {.durable = false}).value();
        return path;
    }
    void stop_session() const {
        net::block_on(module->stop_session_if_changed([](SessionPrefs& now) { now.seeding = !now.seeding; }));
    }
    TorrentPtr handle(const AddedTorrent& added) const { return module->torrents()->find(added.info_hash); }

    static net::Task<Result<Bytes>> download(std::string url, std::string range) {
        net::HttpRequest request(Url::parse(url).value());
        if (!range.empty()) request.headers.add("range", range);
        const auto client = net::HttpClient::create({}).value();
        Result<net::HttpResponse> sent = co_await client.send(std::move(request));
        QV_CO_TRY(auto response, std::move(sent));
        if (response.status / 100 != 2) co_return fail(std::to_string(response.status));
        co_return co_await response.body.read_all();
    }
    static Result<Bytes> read(const AddedFile& file, const std::string& range = "") {
        return net::block_on(net::with_timeout(test::transfer_timeout, download(file.url, range)));
    }

    test::TemporaryFolder folder;
    const std::filesystem::path own = folder / "torrents";
    SessionPrefs prefs;
    std::vector<std::string> dht_hosts{"127.0.0.1:9"};
    std::shared_ptr<TorrentModuleState> module = make_module();
};

}  // namespace qv::torrent
