#include "base/json_record.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/text.h"

namespace qv {
namespace {

std::string describe(const Json& met) {
    if (met.is_null()) return "null";
    if (met.is_bool()) return met.boolean() ? "boolean `true`" : "boolean `false`";
    if (met.is_number()) {
        return fmt::format("{} `{}`", met.is_integer() ? "integer" : "floating point", write_json(met));
    }
    if (met.is_text()) return "string " + qv::quoted(met.text());
    if (met.is_bytes()) return "byte array";
    return met.is_array() ? "sequence" : "map";
}

// Finds offsets in a text that has been read before and is therefore sound.
class Finder {
public:
    explicit Finder(std::string_view text) : text_(text) {}

    // Goes from the start of an array or object to the start of its item, or to the item's key.
    void enter(std::size_t index, bool stop_at_key) {
        skip_space();
        const bool object = text_[at_] == '{';
        ++at_;
        for (std::size_t passed = 0;; ++passed) {
            skip_space();
            if (passed == index && stop_at_key) return;
            if (object) {
                skip_value();
                skip_past(':');
            }
            if (passed == index) return;
            skip_value();
            skip_past(',');
        }
    }

    void skip_value() {
        skip_space();
        int depth = 0;
        do {
            const char letter = text_[at_];
            if (letter == '"') {
                skip_string();
            } else if (letter == '[' || letter == '{') {
                ++depth;
                ++at_;
            } else if (letter == ']' || letter == '}') {
                --depth;
                ++at_;
            } else if (depth > 0) {
                ++at_;
            } else {
                at_ = std::min(text_.find_first_of(",]} \t\r\n", at_), text_.size());
            }
        } while (depth > 0);
    }

    void skip_space() { at_ = text_.find_first_not_of(" \t\r\n", at_); }

    std::size_t passed() const { return at_; }

private:
    void skip_past(char letter) { at_ = text_.find(letter, at_) + 1; }

    void skip_string() {
        ++at_;
        while (text_[at_] != '"') at_ += text_[at_] == '\\' ? 2 : 1;
        ++at_;
    }

    std::string_view text_;
    std::size_t at_ = 0;
};

}  // namespace

bool JsonReader::fault(std::string problem) {
    problem_ = std::move(problem);
    return false;
}

bool JsonReader::wrong_type(const Json& met, std::string_view expected) {
    if (met.is_array() || met.is_object()) spot_ = Spot::begin;
    return fault(fmt::format("invalid type: {}, expected {}", describe(met), expected));
}

bool JsonReader::wrong_value(const Json& met, std::string_view expected) {
    return fault(fmt::format("invalid value: {}, expected {}", describe(met), expected));
}

bool JsonReader::repeated(std::string_view key, std::size_t index) {
    spot_ = Spot::key;
    fault(fmt::format("duplicate field `{}`", key));
    return inside(index);
}

bool JsonReader::inside(std::size_t index) {
    path_.push_back(index);
    return false;
}

Error JsonReader::error() const { return Error(problem_, ErrorKind::invalid_input); }

Error JsonReader::error_in(std::string_view text) const {
    Finder finder(text);
    for (std::size_t left = path_.size(); left > 0; --left) {
        finder.enter(path_[left - 1], left == 1 && spot_ == Spot::key);
    }
    finder.skip_space();
    std::size_t passed = finder.passed() + 1;
    if (spot_ != Spot::begin) {
        finder.skip_value();
        passed = finder.passed();
    }
    return Error(problem_ + json_place(text, passed), ErrorKind::invalid_input);
}

bool read_json_record(JsonReader& reader, const Json& from, void* record, const JsonRecordView& view) {
    const std::span<const JsonField> fields = view.fields;
    if (from.is_array() && view.or_array) {
        const JsonArray& items = from.array();
        for (std::size_t index = 0; index < fields.size(); ++index) {
            if (index < items.size()) {
                if (!fields[index].read(reader, items[index], record)) return reader.inside(index);
            } else if (!(fields[index].rule & json_may_miss)) {
                return detail::wrong_length(reader, items.size(),
                                            fmt::format("struct {} with {} element{}", view.name,
                                                        fields.size(), fields.size() == 1 ? "" : "s"));
            }
        }
        if (items.size() > fields.size()) {
            return detail::wrong_length(reader, items.size(), "fewer elements in array");
        }
        return true;
    }
    if (!from.is_object()) return reader.wrong_type(from, fmt::format("struct {}", view.name));

    std::uint64_t seen = 0;
    std::size_t next = 0;  // most writers keep the order, so the next field is the best guess
    std::size_t position = 0;
    for (const JsonMember& member : from.object()) {
        std::size_t index = next;
        if (index >= fields.size() || fields[index].name != member.key) {
            index = 0;
            while (index < fields.size() && fields[index].name != member.key) ++index;
        }
        if (index < fields.size()) {
            const std::uint64_t bit = std::uint64_t{1} << index;
            if (seen & bit) return reader.repeated(member.key, position);
            seen |= bit;
            if (!fields[index].read(reader, member.value, record)) return reader.inside(position);
            next = index + 1;
        }
        ++position;
    }
    for (std::size_t index = 0; index < fields.size(); ++index) {
        const JsonField& field = fields[index];
        if (!(seen >> index & 1) && !field.optional && !(field.rule & json_may_miss)) {
            return reader.fault(fmt::format("missing field `{}`", field.name));
        }
    }
    return true;
}

Json write_json_record(const void* record, const JsonRecordView& view) {
    JsonObject members;
    for (const JsonField& field : view.fields) {
        Json value = field.write(record);
        if (value.is_null() && (field.rule & json_leave_out)) continue;
        members.append(std::string(field.name), std::move(value));
    }
    return members;
}

bool JsonForm<bool>::read(JsonReader& reader, const Json& from, bool& to) {
    if (!from.is_bool()) return reader.wrong_type(from, "a boolean");
    to = from.boolean();
    return true;
}

bool JsonForm<std::string>::read(JsonReader& reader, const Json& from, std::string& to) {
    if (!from.is_text()) return reader.wrong_type(from, "a string");
    to = reader.take(from.text());
    return true;
}

bool JsonForm<Bytes>::read(JsonReader& reader, const Json& from, Bytes& to) {
    if (from.is_bytes()) {
        to = reader.take(from.bytes());
        return true;
    }
    if (!from.is_array()) return reader.wrong_type(from, "a byte array");
    const JsonArray& items = from.array();
    to.resize(items.size());
    for (std::size_t index = 0; index < items.size(); ++index) {
        if (!JsonForm<std::uint8_t>::read(reader, items[index], to[index])) return reader.inside(index);
    }
    return true;
}

namespace detail {

bool unknown_variant(JsonReader& reader, std::string_view met, std::span<const std::string_view> known) {
    std::string names;
    for (std::string_view name : known) {
        if (!names.empty()) names += ", ";
        names += fmt::format("`{}`", name);
    }
    return reader.fault(
        fmt::format("unknown variant `{}`, expected {}{}", met, known.size() > 1 ? "one of " : "", names));
}

bool wrong_length(JsonReader& reader, std::size_t length, std::string_view expected) {
    return reader.fault(fmt::format("invalid length {}, expected {}", length, expected));
}

const std::string* kind_of(JsonReader& reader, const Json& from) {
    if (!from.is_object()) {
        reader.wrong_type(from, "a map");
        return nullptr;
    }
    const std::string* kind = nullptr;
    std::size_t position = 0;
    for (const JsonMember& member : from.object()) {
        if (member.key == "kind") {
            if (kind != nullptr) {
                reader.repeated(member.key, position);
                return nullptr;
            }
            if (!member.value.is_text()) {
                reader.wrong_type(member.value, "a string");
                reader.inside(position);
                return nullptr;
            }
            kind = &member.value.text();
        }
        ++position;
    }
    if (kind == nullptr) reader.fault("missing field `kind`");
    return kind;
}

Json write_kind(Json record, std::string_view kind) {
    JsonObject members;
    members.append("kind", kind);
    for (JsonMember& member : record.object()) members.append(std::move(member.key), std::move(member.value));
    return members;
}

}  // namespace detail
}  // namespace qv
