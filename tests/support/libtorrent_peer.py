"""libtorrent as the far end of a test or benchmark; torrent_clients.h starts it.

Its one argument is a JSON object:
    port, folder     where it listens (on `address`, or everywhere) and keeps its files
    source           a .torrent file or a magnet link; without one it is only a DHT node
    settings         libtorrent's own, on top of: no DHT, no local discovery, no port forwarding
    peers, dht_nodes "address:port" of those that it dials
    seed_mode        trust the files without a check
    upload_limit     in bytes per second
    high_performance begin with libtorrent's settings for a busy seeder
    want_nothing     stay in the swarm without downloading
    report_completion  print "complete" when the download has ended

It prints "ready" once it has checked its files, and runs until it is killed.
"""

import json
import signal
import sys

import libtorrent as lt

config = json.loads(sys.argv[1])


def endpoint(text):
    address, port = text.rsplit(":", 1)
    return address, int(port)


settings = lt.high_performance_seed() if config.get("high_performance") else {}
settings.update(
    listen_interfaces=f"{config.get('address', '0.0.0.0')}:{config['port']}",
    outgoing_interfaces=config.get("address", ""),
    enable_dht=False,
    enable_lsd=False,
    enable_upnp=False,
    enable_natpmp=False,
    allow_multiple_connections_per_ip=True,
    close_redundant_connections=False,
    dht_bootstrap_nodes="",
    dht_restrict_routing_ips=False,
    dht_restrict_search_ips=False,
    dht_ignore_dark_internet=False,
    alert_mask=lt.alert_category.status | lt.alert_category.error,
)
settings.update(config.get("settings", {}))
session = lt.session(settings)


def wait_for(kind):
    while True:
        session.wait_for_alert(1000)
        if any(isinstance(alert, kind) for alert in session.pop_alerts()):
            return


wait_for(lt.listen_succeeded_alert)
for node in config.get("dht_nodes", []):
    session.add_dht_node(endpoint(node))

if source := config.get("source"):
    if source.startswith("magnet:"):
        params = lt.parse_magnet_uri(source)
    else:
        params = lt.add_torrent_params()
        params.ti = lt.torrent_info(source)
    params.save_path = config["folder"]
    params.upload_limit = config.get("upload_limit", -1)
    params.flags &= ~(lt.torrent_flags.auto_managed | lt.torrent_flags.paused)
    if config.get("seed_mode"):
        params.flags |= lt.torrent_flags.seed_mode
    if config.get("want_nothing"):
        params.file_priorities = [0] * params.ti.num_files()
    torrent = session.add_torrent(params)
    while torrent.status().state in (lt.torrent_status.checking_resume_data, lt.torrent_status.checking_files):
        session.wait_for_alert(10)
        session.pop_alerts()
    for peer in config.get("peers", []):
        torrent.connect_peer(endpoint(peer))

print("ready", flush=True)
if config.get("report_completion"):
    wait_for(lt.torrent_finished_alert)
    print("complete", flush=True)
signal.pause()
