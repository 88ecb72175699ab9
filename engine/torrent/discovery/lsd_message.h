// The announcement of local service discovery (BEP 14): "I have these torrents and listen on this port".
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/address.h"
#include "engine/primitives/id160.h"

namespace qv::engine {

struct LsdMessage {
    std::uint16_t port = 0;
    std::vector<Id160> info_hashes;
    std::string cookie;  // by which the sender knows its own messages; may be empty

    // Nothing unless it has a port other than 0 and at least one info hash.
    static std::optional<LsdMessage> parse(std::string_view datagram);
    std::string encode(const Endpoint& group) const;

    bool operator==(const LsdMessage&) const = default;
};

}  // namespace qv::engine
