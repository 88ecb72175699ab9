"""packaged_nodes.py FOLDER ADDRESS...: DHT nodes of libtorrent on port 6881, the far end of worker_test.cpp.

Each line of standard input is a command:
    meet HOST PORT    the nodes get to know another one
    share HASH        the last node announces itself for the torrent, again and again
    find HASH PORT    prints "found" once a search returns a peer with that port
"""
import queue
import sys
import threading
import time

import libtorrent as lt

PORT = 6881


def start_node(address):
    return lt.session({
        "listen_interfaces": f"{address}:{PORT}",
        "dht_bootstrap_nodes": "",
        "dht_restrict_routing_ips": False,
        "dht_restrict_search_ips": False,
        "dht_ignore_dark_internet": False,
        "dht_prefer_verified_node_ids": False,
        "dht_block_ratelimit": 100000,
        "dht_upload_rate_limit": 10000000,
        "enable_lsd": False,
        "enable_upnp": False,
        "enable_natpmp": False,
        "alert_mask": lt.alert.category_t.dht_operation_notification,
    })


def peer_ports(node):
    replies = [alert for alert in node.pop_alerts() if isinstance(alert, lt.dht_get_peers_reply_alert)]
    return {port for reply in replies for _, port in reply.peers()}


def main(addresses, folder):
    nodes = [start_node(address) for address in addresses]
    commands = queue.Queue()
    threading.Thread(target=lambda: [commands.put(line.split()) for line in sys.stdin], daemon=True).start()
    contacts = [(address, PORT) for address in addresses]
    torrents = []
    wanted = None
    while True:
        while not commands.empty():
            verb, subject, *port = commands.get()
            if verb == "meet":
                contacts.append((subject, int(port[0])))
            elif verb == "share":
                params = lt.parse_magnet_uri("magnet:?xt=urn:btih:" + subject)
                params.save_path = folder
                params.flags &= ~(lt.torrent_flags.auto_managed | lt.torrent_flags.paused)
                torrents.append(nodes[-1].add_torrent(params))
            else:
                wanted = (lt.sha1_hash(bytes.fromhex(subject)), int(port[0]))
        for node, own in zip(nodes, addresses):
            for contact in contacts:
                if contact[0] != own:
                    node.add_dht_node(contact)
        for torrent in torrents:
            torrent.force_dht_announce()
        if wanted:
            nodes[0].dht_get_peers(wanted[0])
        time.sleep(0.2)
        if wanted and wanted[1] in peer_ports(nodes[0]):
            print("found", flush=True)
            wanted = None


main(sys.argv[2:], sys.argv[1])
