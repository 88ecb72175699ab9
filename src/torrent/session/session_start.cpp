#include "src/torrent/session/session_start.h"

#include <chrono>

#include "engine/torrent/session/session.h"
#include "engine/torrent/storage/capped_file_storage.h"
#include "net/on_pool.h"
#include "net/tcp.h"
#include "src/torrent/dirs/roots.h"
#include "src/torrent/session/store_pruning.h"

namespace qv::torrent {
namespace {

constexpr std::uint16_t first_listen_port = 42800;
constexpr std::uint16_t last_listen_port = 42899;
constexpr int max_attempts = 10;
constexpr std::chrono::seconds store_timeout{2};  // a player that was closed just now still has the store

Result<std::optional<StoreClaim>> prepare_store(const std::filesystem::path& folder) {
    QV_TRY(with_context(prepare_download_folder(folder), "cannot create the session store"));
    auto lock = platform::FileLock::exclusive_before(session_store_lock(folder), store_timeout);
    if (!lock && lock.error().kind() == ErrorKind::busy) return std::nullopt;
    prune_session_store(folder, MissingDisk::is_gone);
    return lock ? StoreClaim{*std::move(lock)} : StoreClaim();
}

// 0, for the system's choice, when all are taken.
std::uint16_t free_listen_port() {
    for (std::uint16_t port = first_listen_port; port <= last_listen_port; ++port) {
        if (net::TcpListener::bind({IpAddress::any_v6(), port}, {.dual_stack = true})) return port;
    }
    return 0;
}

engine::MseMode mse_mode(EncryptionMode mode) {
    if (mode == EncryptionMode::off) return engine::MseMode::disabled;
    return mode == EncryptionMode::on ? engine::MseMode::preferred : engine::MseMode::forced;
}

engine::EngineSessionOptions engine_options(const SessionSetup& setup) {
    const SessionPrefs& prefs = setup.prefs;
    return {.listen = engine::ListenSettings{.listen_address = {IpAddress::any_v6(), free_listen_port()},
                                             .enable_port_forwarding = prefs.port_forward},
            .connect = {.proxy_url = prefs.proxy.empty() ? std::nullopt : std::optional(prefs.proxy)},
            .bind_device_name = setup.bind_interface,
            .encryption_policy = mse_mode(prefs.encryption),
            .dht = engine::DhtSettings{.bootstrap_addresses = setup.dht_bootstrap_hosts,
                                       .persistence = std::nullopt},
            .persistence = engine::PersistenceSettings{.folder = session_store_folder(setup.default_dir),
                                                       .restore_paused = true},
            .fastresume = true,
            .default_storage_factory = std::make_shared<engine::CappedFileStorageFactory>(setup.open_files),
            .disable_upload = !prefs.seeding};
}

}  // namespace

net::Task<Result<StartedSession>> start_engine_session(SessionSetup setup) {
    QV_CO_TRY(auto store, co_await net::on_pool(prepare_store, session_store_folder(setup.default_dir)));
    for (int attempt = 1;; ++attempt) {
        engine::EngineSessionOptions options = engine_options(setup);
        if (!store) options.persistence.reset();
        auto created = co_await engine::session_create(setup.default_dir, std::move(options));
        // Another window that starts at the same moment may take the port first.
        if (!created && created.error().kind() == ErrorKind::busy && attempt < max_attempts) continue;
        QV_CO_TRY(SessionPtr session, with_context(std::move(created), "torrent session failed"));
        co_return StartedSession{std::move(session), std::move(store)};
    }
}

}  // namespace qv::torrent
