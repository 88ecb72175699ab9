// Lets the sound of files be fingerprinted one after the other.
//
// Decoders allocate for every packet, and all threads share the heap and its lock (platform/heap.h). Side by
// side, the episodes of a season take longer than in turn, and miss their deadline.
#pragma once

#include <cstdint>

namespace qv::media {

// The turn lasts as long as the object, but at most `fingerprint_timeout`: then a silent disk holds it up,
// and the next one begins. Any thread.
class FingerprintTurn {
public:
    // Blocks until it is this one's turn.
    FingerprintTurn();
    ~FingerprintTurn();
    FingerprintTurn(const FingerprintTurn&) = delete;
    FingerprintTurn& operator=(const FingerprintTurn&) = delete;

private:
    std::uint64_t number_;
};

}  // namespace qv::media
