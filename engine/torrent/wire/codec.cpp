#include "engine/torrent/wire/codec.h"

#include <fmt/core.h>

#include <algorithm>
#include <array>
#include <initializer_list>

#include "base/big_endian.h"
#include "engine/torrent/wire/extensions.h"

namespace qv::engine {
namespace {

using namespace message;

enum class MessageId : std::uint8_t {
    choke = 0,
    unchoke = 1,
    interested = 2,
    not_interested = 3,
    have = 4,
    bitfield = 5,
    request = 6,
    piece = 7,
    cancel = 8,
    extended = extended_message_id,
};

constexpr std::size_t number_size = sizeof(std::uint32_t);
constexpr std::size_t prefix_size = number_size;

// --- Decoding -------------------------------------------------------------------------------------

// Bytes in two slices.
struct Slices {
    ByteView first;
    ByteView second;

    std::size_t size() const { return first.size() + second.size(); }
    std::uint8_t at(std::size_t index) const {
        return index < first.size() ? first[index] : second[index - first.size()];
    }
    std::uint32_t number(std::size_t index) const {
        const std::size_t begin = index * number_size;
        const std::array bytes{at(begin), at(begin + 1), at(begin + 2), at(begin + 3)};
        return read_big_endian<std::uint32_t>(bytes);
    }
    // Its second slice is empty unless the part really lies in both.
    Slices part(std::size_t begin, std::size_t length) const {
        if (begin >= first.size()) return {second.subspan(begin - first.size(), length), {}};
        const std::size_t in_first = std::min(length, first.size() - begin);
        return {first.subspan(begin, in_first), second.first(length - in_first)};
    }
};

bool is_valid_payload_size(MessageId id, std::size_t size) {
    switch (id) {
        case MessageId::choke:
        case MessageId::unchoke:
        case MessageId::interested:
        case MessageId::not_interested: return size == 0;
        case MessageId::have: return size == number_size;
        case MessageId::request:
        case MessageId::cancel: return size == 3 * number_size;
        case MessageId::piece: return size >= 2 * number_size;
        default: return true;
    }
}

Result<Message> decode_payload(MessageId id, const Slices& payload) {
    switch (id) {
        case MessageId::choke: return Choke{};
        case MessageId::unchoke: return Unchoke{};
        case MessageId::interested: return Interested{};
        case MessageId::not_interested: return NotInterested{};
        case MessageId::have: return Have{payload.number(0)};
        case MessageId::bitfield: return message::Bitfield{payload.first};
        case MessageId::request: return Request{payload.number(0), payload.number(1), payload.number(2)};
        case MessageId::cancel: return Cancel{payload.number(0), payload.number(1), payload.number(2)};
        case MessageId::piece: {
            const Slices block = payload.part(2 * number_size, payload.size() - 2 * number_size);
            return Piece{payload.number(0), payload.number(1), block.first, block.second};
        }
        case MessageId::extended: return decode_extension(payload.first);
    }
    return Unknown{static_cast<std::uint8_t>(id)};
}

// --- Encoding -------------------------------------------------------------------------------------

// Appends all of a message but the `tail_size` bytes that follow its numbers.
void append_head(Bytes& out, MessageId id, std::initializer_list<std::uint32_t> numbers,
                 std::size_t tail_size) {
    append_big_endian<std::uint32_t>(
        out, static_cast<std::uint32_t>(1 + numbers.size() * number_size + tail_size));
    out.push_back(static_cast<std::uint8_t>(id));
    for (const std::uint32_t number : numbers) append_big_endian<std::uint32_t>(out, number);
}

struct Encoder {
    const PeerExtensionIds& receiver;
    Bytes& out;

    Result<> append(MessageId id, std::initializer_list<std::uint32_t> numbers = {}, Slices tail = {}) const {
        append_head(out, id, numbers, tail.size());
        out.insert(out.end(), tail.first.begin(), tail.first.end());
        out.insert(out.end(), tail.second.begin(), tail.second.end());
        return {};
    }

    Result<> operator()(KeepAlive) const {
        append_big_endian<std::uint32_t>(out, 0);
        return {};
    }
    Result<> operator()(Choke) const { return append(MessageId::choke); }
    Result<> operator()(Unchoke) const { return append(MessageId::unchoke); }
    Result<> operator()(Interested) const { return append(MessageId::interested); }
    Result<> operator()(NotInterested) const { return append(MessageId::not_interested); }
    Result<> operator()(Have have) const { return append(MessageId::have, {have.piece}); }
    Result<> operator()(message::Bitfield bitfield) const {
        return append(MessageId::bitfield, {}, {bitfield.bytes});
    }
    Result<> operator()(Request block) const {
        return append(MessageId::request, {block.piece, block.offset, block.length});
    }
    Result<> operator()(Cancel block) const {
        return append(MessageId::cancel, {block.piece, block.offset, block.length});
    }
    Result<> operator()(const Piece& block) const {
        return append(MessageId::piece, {block.piece, block.offset}, {block.first, block.second});
    }
    Result<> operator()(Unknown) const {
        return fail("an unknown message cannot be sent", ErrorKind::unsupported);
    }
    template <class Extension>
    Result<> operator()(const Extension& extension) const {
        QV_TRY(const Bytes payload, encode_extension(extension, receiver));
        return append(MessageId::extended, {}, {payload});
    }
};

}  // namespace

Result<DecodeStep> decode_message(ByteView first, ByteView second) {
    const Slices input{first, second};
    if (input.size() < prefix_size) return NeedMore{prefix_size - input.size()};
    const std::size_t length = input.number(0);
    if (length == 0) return Decoded{KeepAlive{}, prefix_size};
    if (input.size() == prefix_size) return NeedMore{1};

    const auto id = static_cast<MessageId>(input.at(prefix_size));
    if (!is_valid_payload_size(id, length - 1)) {
        return fail(fmt::format("wrong length {} for message id {}", length, input.at(prefix_size)),
                    ErrorKind::invalid_input);
    }
    const std::size_t size = prefix_size + length;
    if (input.size() < size) return NeedMore{size - input.size(), id == MessageId::bitfield};

    const Slices payload = input.part(prefix_size + 1, length - 1);
    if (!payload.second.empty() && (id == MessageId::bitfield || id == MessageId::extended))
        return NeedContiguous{};
    QV_TRY(Message decoded, decode_payload(id, payload));
    return Decoded{std::move(decoded), size};
}

Result<> encode_message(const Message& message, const PeerExtensionIds& receiver, Bytes& out) {
    return std::visit(Encoder{receiver, out}, message);
}

std::size_t append_piece_message(const ChunkInfo& chunk, Bytes& out) {
    append_head(out, MessageId::piece, {chunk.piece_index, chunk.offset}, chunk.size);
    const std::size_t block_offset = out.size();
    out.resize(block_offset + chunk.size);
    return block_offset;
}

}  // namespace qv::engine
