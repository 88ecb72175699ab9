// How the responder of an encrypted handshake recognises a torrent: the initiator never sends the info hash
// (the protocol's SKEY), only a digest of it.
#pragma once

#include "base/digest.h"
#include "engine/primitives/id160.h"

namespace qv::engine {

struct KnownSkey {
    explicit KnownSkey(const Id160& torrent);

    Sha1Sum digest;  // SHA-1("req2", info_hash)
    Id160 info_hash;
};

}  // namespace qv::engine
