// What is written from a value reads back the same, and the items of a list cover all of it.
#include "engine/bencode/reader.h"
#include "engine/bencode/writer.h"
#include "fuzz/fuzz_target.h"

namespace qv::fuzz {

namespace {

bencode::Encoded rewritten(bencode::Value value) {
    std::size_t walked = 2;  // the delimiters
    if (const auto list = value.as<bencode::List>()) {
        bencode::ListWriter writer;
        for (const bencode::Value item : *list) {
            writer.add(rewritten(item));
            walked += item.raw().size();
        }
        QV_ASSERT(walked == value.raw().size());
        return writer;
    }
    if (const auto dictionary = value.as<bencode::Dictionary>()) {
        bencode::DictionaryWriter writer;
        for (const auto [key, item] : *dictionary) writer.set(key, rewritten(item));
        return writer;
    }
    if (const auto bytes = value.as<ByteView>()) return *bytes;
    return value.as<std::int64_t>().value_or(0);
}

}  // namespace

void run(std::string_view input) {
    const auto value = bencode::parse_prefix(input);
    if (!value) return;
    QV_ASSERT(!bencode::describe(*value).empty());
    const bencode::Encoded canonical = rewritten(*value);
    QV_ASSERT(rewritten(bencode::parse(canonical.text()).value()).text() == canonical.text());
}

}  // namespace qv::fuzz
