// The HTTP server from which receivers fetch what is cast: one item at a time, at
//
//     http://ADDRESS:PORT/c/ID/NAME
//
// It listens only on the address that faces the receiver. The id is random, new for every item and the only
// guard: keep addresses out of logs. Nothing but the current item can be reached.
//
// Any thread may use it, and nothing blocks: what must be deleted is deleted in the background.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "base/address.h"
#include "src/cast/server/item_answers.h"
#include "src/cast/server/load_queue.h"

namespace qv::cast {

struct ServedAddress {
    std::string id;
    std::string url;
};

class MediaServer {
public:
    explicit MediaServer(TorrentAnswerer torrents);
    ~MediaServer();
    MediaServer(const MediaServer&) = delete;
    MediaServer& operator=(const MediaServer&) = delete;

    // Makes the item the current one, listening anew when the device is in another network than the last. A
    // conversion that is replaced runs on. The ticket is of the caller's own queue. Fails, changing nothing,
    // with "superseded", "no usable network interface" or "cannot bind …".
    Result<ServedAddress> serve_to_device(const LoadTicket& ticket, const IpAddress& device, ServedItem item);

    // Ends the listener and all connections. A conversion that is served ends too.
    void stop_active_serving() { stop(std::nullopt); }
    void stop_serving_if_current(const std::string& id) { stop(id); }

    // The requests for the current item so far; 0 without one.
    std::uint64_t fetches() const;

    // For DLNA renderers. Both do nothing unless the address is the current item's.
    // The type that was announced to the renderer replaces a torrent's own; other items keep theirs.
    void set_announced_type(std::string_view url, std::string content_type);
    // Serves a SubRip file beside the item and deletes it with the item. Returns its address. With nullptr it
    // only withdraws the file before.
    std::optional<std::string> attach_captions(std::string_view url, CastCache::SharedClaim file);

private:
    struct State;
    void stop(const std::optional<std::string>& only_id);

    std::shared_ptr<State> state_;
};

}  // namespace qv::cast
