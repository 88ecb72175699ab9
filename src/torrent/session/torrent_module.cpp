#include "src/torrent/session/torrent_module.h"

#include <future>

#include "base/digest.h"
#include "engine/torrent/session/session.h"
#include "engine/torrent/storage/open_file_limiter.h"
#include "net/on_pool.h"
#include "platform/log.h"
#include "src/torrent/http/stream_server.h"
#include "src/torrent/session/route.h"
#include "src/torrent/session/store_pruning.h"

namespace qv::torrent {
namespace {

using namespace std::chrono_literals;
using platform::log_line;

constexpr auto removal_timeout = 10s;

Result<std::optional<sockets::BindDevice>> resolve_route_now(const Route& route) {
    QV_TRY(const auto name, resolve_route_interface(route, net::list_network_adapters()));
    if (!name) return std::nullopt;
    return sockets::resolve_bind_device(*name);
}

net::Task<> remove_from_engine(SessionPtr session, Id160 info_hash) {
    const std::string key = info_hash.hex();
    auto removal = net::spawn(session->delete_torrent(info_hash));  // goes on after the timeout
    const Result<> ended = co_await net::with_timeout(removal_timeout, removal.ended());
    if (!ended) {
        log_line("[torrent] {} did not leave the session in time", key);
        co_return;
    }
    const auto outcome = co_await removal;
    if (!outcome) {
        log_line("[torrent] {} panicked leaving the session: {}", key, outcome.error().text());
    } else if (!*outcome) {
        log_line("[torrent] {} could not leave the session: {}", key, outcome->error().message());
    }
}

// Another one for each folder of torrents, below those that the system gives away.
std::uint16_t usual_stream_port(const std::filesystem::path& default_dir) {
    return static_cast<std::uint16_t>(20'000 + fnv1a_64(ByteView(default_dir.native())) % 10'000);
}

}  // namespace

TorrentModuleState::TorrentModuleState(TorrentSettings settings)
    : settings_(std::move(settings)), open_files_(std::make_shared<engine::OpenFileLimiter>()) {}

TorrentModuleState::~TorrentModuleState() = default;

// --- The session ------------------------------------------------------------------------------------

net::Task<Result<RunningSession>> TorrentModuleState::ensure_torrent_session(SessionPrefs prefs) {
    const auto turn = co_await lock_session();
    if (!stream_server_) {
        QV_CO_TRY(stream_server_, StreamServer::start(torrents_, usual_stream_port(settings_.default_dir)));
        stream_port_ = stream_server_->port();
    }
    QV_CO_TRY(const auto bind_device, co_await net::on_pool(resolve_route_now, prefs.route));
    const auto bind_interface = bind_device ? std::optional(bind_device->name) : std::nullopt;
    if (!torrents_->session() || prefs != prefs_ || bind_device != bind_device_) {
        co_await stop_torrent_session();
        const SessionSetup setup{.default_dir = settings_.default_dir,
                                 .prefs = prefs,
                                 .bind_interface = bind_interface,
                                 .dht_bootstrap_hosts = settings_.dht_bootstrap_hosts,
                                 .open_files = open_files_};
        QV_CO_TRY(StartedSession started, co_await start_engine_session(setup));
        store_.set(std::move(started.store));
        torrents_->replace_session(std::move(started.session));
        prefs_ = prefs;
        bind_device_ = bind_device;
    }
    co_return RunningSession{torrents_->session(), bind_interface, stream_port_};
}

net::Task<> TorrentModuleState::stop_torrent_session() {
    const SessionPtr session = torrents_->replace_session(nullptr);
    if (session) co_await session->stop();
    if (has_store()) {
        // Another player may have deleted torrents, and left their records to this session.
        static_cast<void>(co_await net::on_pool(
            prune_session_store, session_store_folder(settings_.default_dir), MissingDisk::comes_back));
    }
    store_.set(std::nullopt);
}

net::Task<bool> TorrentModuleState::stop_session_if_changed(std::function<void(SessionPrefs&)> change) {
    const auto turn = co_await lock_session();
    SessionPrefs wanted = prefs_;
    change(wanted);
    if (!torrents_->session() || wanted == prefs_) co_return false;
    co_await stop_torrent_session();
    arm_session_idle_stop();
    co_return true;
}

net::Task<> TorrentModuleState::remove_torrent_from_session(Id160 info_hash) {
    torrents_->close(info_hash.hex());
    arm_session_idle_stop();
    const SessionPtr session = torrents_->session();
    if (session) co_await remove_from_engine(session, info_hash);
    // Without a session the torrent stays in the store, which would later vouch for pieces that are gone.
    const Result<> forgotten =
        co_await net::on_pool(forget_stored_pieces, session_store_folder(settings_.default_dir), info_hash);
    if (!forgotten) platform::log_warn("torrent", "{}", forgotten.error().message());
}

bool TorrentModuleState::has_store() {
    return store_.with([](const auto& claim) { return claim.has_value(); });
}

void TorrentModuleState::pause_for_exit() {
    const SessionPtr session = torrents_->session();
    if (!session) return;
    const bool keeps_records = has_store();
    const std::filesystem::path store_folder = session_store_folder(settings_.default_dir);
    const auto pause = [&](const TorrentPtr& torrent) {
        static_cast<void>(torrent->pause_torrent());  // fails only for one that is not running
        if (const auto have = torrent->torrent_have_bitfield(); have && keeps_records) {
            store_pieces(store_folder, torrent->shared(), *have);
        }
    };
    // Each by itself: the disk of one may have gone silent.
    std::vector<std::future<void>> pausing;
    for (const TorrentPtr& torrent : session->torrents()) {
        pausing.push_back(std::async(std::launch::async, pause, torrent));
    }
    pausing.clear();  // waits for them
    net::block_on(session->take_leave_of_trackers());
    if (keeps_records) prune_session_store(store_folder);
}

// --- The idle stop ----------------------------------------------------------------------------------

void TorrentModuleState::arm_session_idle_stop() {
    net::spawn(run_session_idle_stop(weak_from_this(), settings_.idle_stop_delay, ++session_use_generation_));
}

void TorrentModuleState::keep(KeepRequest request) {
    torrents_->keep(std::move(request));
    arm_session_idle_stop();
}

net::Task<> TorrentModuleState::run_session_idle_stop(std::weak_ptr<TorrentModuleState> module,
                                                      std::chrono::milliseconds delay, std::uint64_t armed) {
    co_await net::sleep_for(delay);
    const auto self = module.lock();
    if (self && self->session_use_generation_ == armed) co_await self->stop_if_idle(armed);
}

net::Task<> TorrentModuleState::stop_if_idle(std::uint64_t armed) {
    const auto turn = co_await lock_session();
    if (adds_in_flight_ > 0 || session_use_generation_ != armed) co_return;
    if (!stream_server_ || torrents_->is_any_kept()) co_return;
    log_line("[torrent] no torrent open: stopping the session");
    co_await stop_torrent_session();
    co_await torrents_->update_kept_torrents();  // forgets which ones it has paused
    StreamServer::retire(std::move(stream_server_));
    stream_port_ = 0;
}

TorrentModuleState::AddInFlight::AddInFlight(std::shared_ptr<TorrentModuleState> module)
    : module_(std::move(module)) {
    ++module_->adds_in_flight_;
    ++module_->session_use_generation_;
}

TorrentModuleState::AddInFlight::~AddInFlight() {
    --module_->adds_in_flight_;
    module_->arm_session_idle_stop();
}

}  // namespace qv::torrent
