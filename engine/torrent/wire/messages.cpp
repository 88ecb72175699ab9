#include "engine/torrent/wire/messages.h"

#include <fmt/core.h>

#include "base/numbers.h"
#include "base/text.h"

namespace qv::engine {
namespace {

using namespace message;

std::string text_of(KeepAlive) { return "KeepAlive"; }
std::string text_of(Choke) { return "Choke"; }
std::string text_of(Unchoke) { return "Unchoke"; }
std::string text_of(Interested) { return "Interested"; }
std::string text_of(NotInterested) { return "NotInterested"; }
std::string text_of(Have have) { return fmt::format("Have({})", have.piece); }
std::string text_of(message::Bitfield bitfield) {
    return fmt::format("Bitfield({} bytes)", bitfield.bytes.size());
}
std::string block_text(std::string_view name, std::uint32_t piece, std::uint32_t offset,
                       std::uint32_t length) {
    return fmt::format("{}(piece={}, offset={}, length={})", name, piece, offset, length);
}
std::string text_of(Request block) { return block_text("Request", block.piece, block.offset, block.length); }
std::string text_of(Cancel block) { return block_text("Cancel", block.piece, block.offset, block.length); }
std::string text_of(const Piece& block) {
    return block_text("Piece", block.piece, block.offset, block.length());
}
std::string text_of(const ExtendedHandshake& handshake) {
    return fmt::format("ExtendedHandshake(v={}, ut_metadata={}, ut_pex={}, reqq={}, metadata_size={})",
                       qv::quoted(handshake.client.value_or("")), optional_text(handshake.ids.ut_metadata),
                       optional_text(handshake.ids.ut_pex), optional_text(handshake.reqq),
                       optional_text(handshake.metadata_size));
}
std::string text_of(MetadataRequest request) { return fmt::format("MetadataRequest({})", request.piece); }
std::string text_of(const MetadataData& data) {
    return fmt::format("MetadataData(piece={}, length={})", data.piece, data.data.size());
}
std::string text_of(MetadataReject reject) { return fmt::format("MetadataReject({})", reject.piece); }
std::string text_of(const Pex& pex) {
    return fmt::format("Pex(added={}, dropped={})", pex.added.size(), pex.dropped.size());
}
std::string text_of(Unknown unknown) { return fmt::format("Unknown(id={})", unknown.id); }

}  // namespace

std::string describe(const Message& message) {
    return std::visit([](const auto& content) { return text_of(content); }, message);
}

}  // namespace qv::engine
