// C++ values to JSON and back: one mechanism and one wording of errors for the whole program.
//
//     QV_TRY(auto state, read_json<State>(text));              // from text; errors name line and column
//     Result<double> volume = from_json<double>(value);        // from a value at hand
//     std::string text = write_json(to_json(state));
//
// It knows bool, integers, floating-point numbers, std::string, Bytes, Json, std::optional (null when
// absent), std::vector, std::pair (an array of two), maps with text keys, and what is described below.
//
// A record is a struct that describes its fields once, in the order in which they are written:
//
//     struct Subtitle {
//         std::string path;
//         std::optional<std::string> language;
//         double delay = 0;
//
//         static constexpr JsonField json[] = {
//             json_field<&Subtitle::path>("path"),
//             json_field<&Subtitle::language>("lang"),
//             json_field<&Subtitle::delay>("delay", json_may_miss),
//         };
//     };
//
// Reading takes the keys in any order and skips unknown ones, whatever they hold. A repeated key is
// refused, and so is a missing one, unless the field is a std::optional (which is then empty) or
// `json_may_miss` (which then keeps its initial value). Null is a value like any other: only a
// std::optional or a Json takes it. A map differs: of a repeated key the later value wins.
//
// An enumeration names its values in a function beside it:
//
//     enum class Target { hls, ts };
//     constexpr auto json_names(Target) {
//         return json_enum<Target>({{"hls", Target::hls}, {"ts", Target::ts}});
//     }
//
// A tagged union is a std::variant of records that each carry a kind; the key `kind` distinguishes them:
//
//     struct LocalFile { …; static constexpr std::string_view json_kind = "file"; };
//     struct TorrentFile { …; static constexpr std::string_view json_kind = "torrent"; };
//     using Source = std::variant<LocalFile, TorrentFile>;
//
// Some records may also come as an array of their fields in order. They say so:
//
//     static constexpr bool json_or_array = true;
//
// Such an array may stop before fields that may miss; every other one it must hold, if only as null.
//
// A type of your own that is neither specialises JsonForm.
#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <limits>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "base/json.h"
#include "base/result.h"

namespace qv {

// Reads a T. The error says what was met and what was expected, such as
// "invalid type: null, expected a string" or "missing field `path`". From a value that is moved in, texts
// and bytes are moved instead of copied.
template <class T>
Result<T> from_json(const Json& value);
template <class T>
Result<T> from_json(Json&& value);

// The same from text. Every error ends in " at line L column C".
template <class T>
Result<T> read_json(std::string_view text);

template <class T>
Json to_json(T&& value);

// One reading. Remembers the first fault and the way to it.
class JsonReader {
public:
    enum class Source { kept, given_away };
    explicit JsonReader(Source source) : source_(source) {}

    // A part of what is read: moved out when the caller moved the whole in, else a copy.
    template <class T>
    T take(const T& part) const {
        if (source_ == Source::given_away) return std::move(const_cast<T&>(part));
        return part;
    }

    // All of these return false, so that a JsonForm can write `return reader.fault(…)`.
    bool fault(std::string problem);
    // `invalid type: string "x", expected i64`
    bool wrong_type(const Json& met, std::string_view expected);
    // "invalid value: integer `-1`, expected u32"
    bool wrong_value(const Json& met, std::string_view expected);
    // "duplicate field `path`": the key of member `index` was there before.
    bool repeated(std::string_view key, std::size_t index);
    // Called by whatever holds other values, from the inside out: the fault lies in its item `index`.
    bool inside(std::size_t index);

    Error error() const;
    Error error_in(std::string_view text) const;

private:
    enum class Spot { begin, key, end };

    Source source_;
    std::string problem_;
    std::vector<std::size_t> path_;  // innermost first
    Spot spot_ = Spot::end;
};

// How a type reads and writes itself. `read` fills `to` or reports a fault and returns false.
//
//     template <> struct JsonForm<Colour> {
//         static bool read(JsonReader& reader, const Json& from, Colour& to);
//         static Json write(const Colour& value);
//     };
template <class T>
struct JsonForm;

// What a field does beyond its type. Join several with `|`.
enum JsonFieldRule : std::uint8_t {
    json_plain = 0,
    json_may_miss = 1,   // an absent key leaves the field's initial value
    json_leave_out = 2,  // an empty std::optional is not written at all, instead of as null
};
constexpr JsonFieldRule operator|(JsonFieldRule a, JsonFieldRule b) {
    return static_cast<JsonFieldRule>(static_cast<int>(a) | static_cast<int>(b));
}

struct JsonField {
    std::string_view name;
    JsonFieldRule rule;
    bool optional;  // a std::optional: may miss in an object, but not in the array form
    bool (*read)(JsonReader&, const Json&, void* record);
    Json (*write)(const void* record);
};

struct JsonRecordView {
    std::string_view name;
    std::span<const JsonField> fields;
    bool or_array;
};

bool read_json_record(JsonReader& reader, const Json& from, void* record, const JsonRecordView& view);
Json write_json_record(const void* record, const JsonRecordView& view);

template <class E, std::size_t N>
constexpr std::array<std::pair<std::string_view, E>, N> json_enum(
    const std::pair<std::string_view, E> (&names)[N]) {
    return std::to_array(names);
}

namespace detail {

template <class T>
inline constexpr bool is_optional = false;
template <class T>
inline constexpr bool is_optional<std::optional<T>> = true;

template <class>
struct MemberOf;
template <class Record, class Value>
struct MemberOf<Value Record::*> {
    using record = Record;
    using value = Value;
};

// The name of a struct without its namespaces, as errors say it: "struct Subtitle".
template <class T>
constexpr std::string_view type_name() {
    std::string_view text = __PRETTY_FUNCTION__;  // "… [with T = qv::Subtitle; …]"
    text.remove_prefix(text.find("T = ") + 4);
    text = text.substr(0, text.find_first_of(";]"));
    return text.substr(text.rfind(':') + 1);
}

template <class T>
constexpr std::string_view number_name() {
    if constexpr (std::floating_point<T>) {
        return sizeof(T) == 4 ? "f32" : "f64";
    } else if constexpr (std::signed_integral<T>) {
        return sizeof(T) == 1 ? "i8" : sizeof(T) == 2 ? "i16" : sizeof(T) == 4 ? "i32" : "i64";
    } else {
        return sizeof(T) == 1 ? "u8" : sizeof(T) == 2 ? "u16" : sizeof(T) == 4 ? "u32" : "u64";
    }
}

bool unknown_variant(JsonReader& reader, std::string_view met, std::span<const std::string_view> known);
bool wrong_length(JsonReader& reader, std::size_t length, std::string_view expected);
// The text of the member `kind`, or nullptr after a fault.
const std::string* kind_of(JsonReader& reader, const Json& from);
Json write_kind(Json record, std::string_view kind);

}  // namespace detail

template <auto member>
constexpr JsonField json_field(std::string_view name, JsonFieldRule rule = json_plain) {
    using Record = typename detail::MemberOf<decltype(member)>::record;
    using Value = typename detail::MemberOf<decltype(member)>::value;
    return {name, rule, detail::is_optional<Value>,
            [](JsonReader& reader, const Json& from, void* record) {
                return JsonForm<Value>::read(reader, from, static_cast<Record*>(record)->*member);
            },
            [](const void* record) {
                return JsonForm<Value>::write(static_cast<const Record*>(record)->*member);
            }};
}

template <>
struct JsonForm<Json> {
    static bool read(JsonReader& reader, const Json& from, Json& to) {
        to = reader.take(from);
        return true;
    }
    static Json write(const Json& value) { return value; }
};

template <>
struct JsonForm<bool> {
    static bool read(JsonReader& reader, const Json& from, bool& to);
    static Json write(bool value) { return value; }
};

template <>
struct JsonForm<std::string> {
    static bool read(JsonReader& reader, const Json& from, std::string& to);
    static Json write(const std::string& value) { return value; }
};

// Raw bytes, or an array of numbers, which is what bytes become in text.
template <>
struct JsonForm<Bytes> {
    static bool read(JsonReader& reader, const Json& from, Bytes& to);
    static Json write(const Bytes& value) { return value; }
};

template <std::integral T>
struct JsonForm<T> {
    static bool read(JsonReader& reader, const Json& from, T& to) {
        constexpr std::string_view name = detail::number_name<T>();
        if (!from.is_integer()) return reader.wrong_type(from, name);
        if (auto number = from.as_i64(); number && std::in_range<T>(*number)) {
            to = static_cast<T>(*number);
            return true;
        }
        if (auto number = from.as_u64(); number && std::in_range<T>(*number)) {
            to = static_cast<T>(*number);
            return true;
        }
        return reader.wrong_value(from, name);
    }
    static Json write(T value) { return value; }
};

template <std::floating_point T>
struct JsonForm<T> {
    static bool read(JsonReader& reader, const Json& from, T& to) {
        const auto number = from.as_f64();
        if (!number) return reader.wrong_type(from, detail::number_name<T>());
        to = static_cast<T>(*number);
        return true;
    }
    static Json write(T value) { return static_cast<double>(value); }
};

template <class T>
struct JsonForm<std::optional<T>> {
    static bool read(JsonReader& reader, const Json& from, std::optional<T>& to) {
        if (from.is_null()) {
            to.reset();
            return true;
        }
        return JsonForm<T>::read(reader, from, to.emplace());
    }
    static Json write(const std::optional<T>& value) { return value ? JsonForm<T>::write(*value) : Json(); }
};

template <class T>
struct JsonForm<std::vector<T>> {
    static bool read(JsonReader& reader, const Json& from, std::vector<T>& to) {
        if (!from.is_array()) return reader.wrong_type(from, "a sequence");
        const JsonArray& items = from.array();
        to.clear();
        to.reserve(items.size());
        for (std::size_t index = 0; index < items.size(); ++index) {
            T item{};
            if (!JsonForm<T>::read(reader, items[index], item)) return reader.inside(index);
            to.push_back(std::move(item));
        }
        return true;
    }
    static Json write(const std::vector<T>& values) {
        JsonArray items;
        items.reserve(values.size());
        for (const auto& value : values) items.push_back(JsonForm<T>::write(value));
        return items;
    }
};

template <class A, class B>
struct JsonForm<std::pair<A, B>> {
    static bool read(JsonReader& reader, const Json& from, std::pair<A, B>& to) {
        if (!from.is_array()) return reader.wrong_type(from, "a tuple of size 2");
        const JsonArray& items = from.array();
        if (items.size() > 0 && !JsonForm<A>::read(reader, items[0], to.first)) return reader.inside(0);
        if (items.size() > 1 && !JsonForm<B>::read(reader, items[1], to.second)) return reader.inside(1);
        if (items.size() < 2) return detail::wrong_length(reader, items.size(), "a tuple of size 2");
        if (items.size() > 2) return detail::wrong_length(reader, items.size(), "fewer elements in array");
        return true;
    }
    static Json write(const std::pair<A, B>& value) {
        return JsonArray{JsonForm<A>::write(value.first), JsonForm<B>::write(value.second)};
    }
};

// std::map and its kin with text keys.
template <class T>
requires std::same_as<typename T::key_type, std::string> && requires { typename T::mapped_type; }
struct JsonForm<T> {
    static bool read(JsonReader& reader, const Json& from, T& to) {
        if (!from.is_object()) return reader.wrong_type(from, "a map");
        to.clear();
        std::size_t index = 0;
        for (const JsonMember& member : from.object()) {
            typename T::mapped_type value{};
            if (!JsonForm<typename T::mapped_type>::read(reader, member.value, value)) {
                return reader.inside(index);
            }
            to.insert_or_assign(member.key, std::move(value));
            ++index;
        }
        return true;
    }
    static Json write(const T& values) {
        JsonObject members;
        for (const auto& [key, value] : values) {
            members.append(key, JsonForm<typename T::mapped_type>::write(value));
        }
        return members;
    }
};

template <class T>
requires std::is_enum_v<T>
struct JsonForm<T> {
    static constexpr auto names = json_names(T{});

    static bool read(JsonReader& reader, const Json& from, T& to) {
        if (!from.is_text()) return reader.wrong_type(from, "a string");
        std::array<std::string_view, names.size()> known;
        for (std::size_t index = 0; index < names.size(); ++index) {
            known[index] = names[index].first;
            if (known[index] == from.text()) {
                to = names[index].second;
                return true;
            }
        }
        return detail::unknown_variant(reader, from.text(), known);
    }
    // A value without a name is a mistake in the program and becomes null.
    static Json write(T value) {
        for (const auto& [name, meaning] : names) {
            if (meaning == value) return name;
        }
        return {};
    }
};

template <class T>
requires requires { std::span<const JsonField>(T::json); }
struct JsonForm<T> {
    static constexpr JsonRecordView view() {
        constexpr bool or_array = requires { requires T::json_or_array; };
        static_assert(std::size(T::json) <= 64, "a record has at most 64 fields");
        return {detail::type_name<T>(), T::json, or_array};
    }
    static bool read(JsonReader& reader, const Json& from, T& to) {
        return read_json_record(reader, from, &to, view());
    }
    static Json write(const T& value) { return write_json_record(&value, view()); }
};

template <class... Records>
struct JsonForm<std::variant<Records...>> {
    static bool read(JsonReader& reader, const Json& from, std::variant<Records...>& to) {
        const std::string* kind = detail::kind_of(reader, from);
        if (kind == nullptr) return false;
        bool good = false;
        const auto read_as = [&]<class Record>(std::type_identity<Record>) {
            if (Record::json_kind != *kind) return false;
            good = JsonForm<Record>::read(reader, from, to.template emplace<Record>());
            return true;
        };
        if ((read_as(std::type_identity<Records>()) || ...)) return good;
        return detail::unknown_variant(reader, *kind, std::array{Records::json_kind...});
    }
    static Json write(const std::variant<Records...>& value) {
        return std::visit(
            []<class Record>(const Record& record) {
                return detail::write_kind(JsonForm<Record>::write(record), Record::json_kind);
            },
            value);
    }
};

template <class T>
Result<T> from_json(const Json& value) {
    JsonReader reader(JsonReader::Source::kept);
    Result<T> result;
    if (!JsonForm<T>::read(reader, value, *result)) result = fail(reader.error());
    return result;
}

template <class T>
Result<T> from_json(Json&& value) {
    JsonReader reader(JsonReader::Source::given_away);
    Result<T> result;
    if (!JsonForm<T>::read(reader, value, *result)) result = fail(reader.error());
    return result;
}

template <class T>
Result<T> read_json(std::string_view text) {
    QV_TRY(Json value, parse_json(text));
    JsonReader reader(JsonReader::Source::given_away);
    Result<T> result;
    if (!JsonForm<T>::read(reader, value, *result)) result = fail(reader.error_in(text));
    return result;
}

template <class T>
Json to_json(T&& value) {
    if constexpr (std::is_convertible_v<T, Json> && !std::is_enum_v<std::remove_cvref_t<T>>) {
        return std::forward<T>(value);
    } else {
        return JsonForm<std::remove_cvref_t<T>>::write(value);
    }
}

}  // namespace qv
