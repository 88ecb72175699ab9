#include "engine/bencode/writer.h"

namespace qv::bencode {

Encoded::Encoded(const ListWriter& list) : text_('l' + list.items_ + 'e') {}

Encoded::Encoded(const DictionaryWriter& dictionary) : text_("d") {
    for (const auto& [key, value] : dictionary.entries_) text_.append(encode_string(key)).append(value.text_);
    text_ += 'e';
}

Encoded Encoded::raw(ByteView bencode) {
    Encoded value;
    value.text_ = bencode.text();
    return value;
}

std::string Encoded::encode_string(ByteView bytes) {
    return std::to_string(bytes.size()).append(":").append(bytes.text());
}

ListWriter& ListWriter::add(const Encoded& item) {
    items_ += item.text();
    return *this;
}

DictionaryWriter& DictionaryWriter::set(std::string_view key, Encoded value) {
    entries_.insert_or_assign(std::string(key), std::move(value));
    return *this;
}

Bytes DictionaryWriter::encode() const {
    const Encoded whole(*this);
    return {whole.text().begin(), whole.text().end()};
}

}  // namespace qv::bencode
