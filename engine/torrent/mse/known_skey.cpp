#include "engine/torrent/mse/known_skey.h"

namespace qv::engine {

KnownSkey::KnownSkey(const Id160& torrent)
    : digest(Sha1().update("req2").update(torrent.bytes).finish()), info_hash(torrent) {}

}  // namespace qv::engine
