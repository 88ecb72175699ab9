// The payloads of extension messages (BEP 9, 10 and 11), for codec.cpp. A payload begins with the id that its
// receiver has chosen for the extension.
#pragma once

#include <cstdint>

#include "base/bytes.h"
#include "base/result.h"
#include "engine/torrent/wire/messages.h"

namespace qv::engine {

inline constexpr std::uint8_t extended_message_id = 20;

Result<Message> decode_extension(ByteView payload);

Result<Bytes> encode_extension(const message::ExtendedHandshake& handshake,
                               message::PeerExtensionIds receiver);
Result<Bytes> encode_extension(const message::MetadataRequest& request, message::PeerExtensionIds receiver);
Result<Bytes> encode_extension(const message::MetadataData& data, message::PeerExtensionIds receiver);
Result<Bytes> encode_extension(const message::MetadataReject& reject, message::PeerExtensionIds receiver);
Result<Bytes> encode_extension(const message::Pex& pex, message::PeerExtensionIds receiver);

}  // namespace qv::engine
