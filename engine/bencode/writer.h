// Writes bencode (BEP 3).
//
//     const Bytes ping = bencode::DictionaryWriter()
//                            .set("y", "q")
//                            .set("a", bencode::DictionaryWriter().set("id", id.bytes))
//                            .set("want", bencode::ListWriter().add("n4").add("n6"))
//                            .set("port", 6881)
//                            .encode();
//
// Keys are written in ascending byte order, whatever the order in which they were set. Writing cannot fail.
#pragma once

#include <concepts>
#include <map>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace qv::bencode {

class ListWriter;
class DictionaryWriter;

// The encoding of one value. Integers, byte strings, lists and dictionaries become one by themselves.
class Encoded {
public:
    template <std::integral T>
    Encoded(T number) : text_('i' + std::to_string(number) + 'e') {}
    template <std::convertible_to<ByteView> T>
    Encoded(const T& bytes) : text_(encode_string(bytes)) {}
    Encoded(const ListWriter& list);
    Encoded(const DictionaryWriter& dictionary);

    // Bytes that are bencode already, such as an info dictionary, whose hash must not change.
    static Encoded raw(ByteView bencode);

    std::string_view text() const { return text_; }

private:
    Encoded() = default;
    static std::string encode_string(ByteView bytes);

    std::string text_;
};

class ListWriter {
public:
    ListWriter& add(const Encoded& item);

private:
    friend class Encoded;
    std::string items_;
};

class DictionaryWriter {
public:
    // Replaces what the key held.
    DictionaryWriter& set(std::string_view key, Encoded value);
    Bytes encode() const;

private:
    friend class Encoded;
    std::map<std::string, Encoded> entries_;
};

}  // namespace qv::bencode
