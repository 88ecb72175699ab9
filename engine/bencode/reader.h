// Reads bencode (BEP 3) where it lies: no copy and no allocation, however hostile the input.
//
//     QV_TRY(const auto root, bencode::parse_dictionary(file_bytes));
//     QV_TRY(const auto info, root.required<bencode::Dictionary>("info"));
//     const Sha1Sum info_hash = sha1(info.raw());
//     QV_TRY(const auto piece_length, info.required<std::uint32_t>("piece length"));
//     QV_TRY(const auto name, info.optional<std::string_view>("name"));
//     QV_TRY(const auto files, info.required<bencode::List>("files"));
//     for (const bencode::Value file : files) …
//
// Parsing checks the syntax of everything once. What it returns are views: the bytes must outlive them.
// Dictionary keys may come in any order, as they do in the wild. All failures are ErrorKind::invalid_input.
#pragma once

#include <charconv>
#include <concepts>
#include <iterator>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"

namespace qv::bencode {

// How deep lists and dictionaries may nest.
inline constexpr int max_depth = 128;

enum class Type { integer, string, list, dictionary };

class List;
class Dictionary;

// One well-formed value of any type.
class Value {
public:
    Type type() const;

    // Its encoding, byte for byte as it was read.
    ByteView raw() const { return raw_; }

    // Its content. T is an integer type (which must hold the number), std::string_view or ByteView for a byte
    // string, List, Dictionary, or Value itself. Fails when the value has another type.
    template <class T>
    Result<T> as() const;

private:
    friend class Items;
    friend Result<Value> parse_prefix(ByteView bytes);
    explicit Value(std::string_view raw) : raw_(raw) {}

    // What stands between the value's delimiters.
    Result<std::string_view> content(Type expected) const;

    std::string_view raw_;
};

// The values inside a list or a dictionary, taken one after the other.
class Items {
public:
    // Nothing at the end.
    std::optional<Value> next();

private:
    friend class List;
    friend class Dictionary;
    explicit Items(std::string_view container) : rest_(container.substr(1, container.size() - 2)) {}

    std::string_view rest_;
};

class List {
public:
    class Iterator {
    public:
        explicit Iterator(Items items) : items_(items), current_(items_.next()) {}
        Value operator*() const { return *current_; }
        void operator++() { current_ = items_.next(); }
        bool operator==(std::default_sentinel_t) const { return !current_; }

    private:
        Items items_;
        std::optional<Value> current_;
    };

    Iterator begin() const { return Iterator(Items(raw_)); }
    std::default_sentinel_t end() const { return {}; }
    bool empty() const { return begin() == end(); }
    std::size_t size() const;  // walks the list
    ByteView raw() const { return raw_; }

private:
    friend class Value;
    explicit List(std::string_view raw) : raw_(raw) {}

    std::string_view raw_;
};

class Dictionary {
public:
    struct Entry {
        std::string_view key;
        Value value;
    };
    class Iterator {
    public:
        explicit Iterator(Items items) : items_(items) { ++*this; }
        Entry operator*() const { return *current_; }
        void operator++();
        bool operator==(std::default_sentinel_t) const { return !current_; }

    private:
        Items items_;
        std::optional<Entry> current_;
    };

    Iterator begin() const { return Iterator(Items(raw_)); }
    std::default_sentinel_t end() const { return {}; }
    ByteView raw() const { return raw_; }

    // The value under a key, as Value::as reads it. Each call walks the whole dictionary, and fails with
    // "duplicate field `key`" when the key is there twice.
    template <class T = Value>
    Result<std::optional<T>> optional(std::string_view key) const {
        QV_TRY(const auto value, find(key));
        if (!value) return std::nullopt;
        QV_TRY(T content, value->template as<T>());
        return content;
    }
    // The same, and "missing field `key`" when it is not there.
    template <class T = Value>
    Result<T> required(std::string_view key) const {
        QV_TRY(const auto content, optional<T>(key));
        if (!content) return fail(missing_field(key));
        return *content;
    }

private:
    friend class Value;
    explicit Dictionary(std::string_view raw) : raw_(raw) {}

    Result<std::optional<Value>> find(std::string_view key) const;
    static Error missing_field(std::string_view key);

    std::string_view raw_;
};

// The one value that the bytes hold. Anything after it is refused.
Result<Value> parse(ByteView bytes);
Result<Dictionary> parse_dictionary(ByteView bytes);

// The value that the bytes begin with; its raw().size() tells where the rest starts.
Result<Value> parse_prefix(ByteView bytes);

// For logs: {"info": {"length": 5, "name": "a", "pieces": <20 bytes>}, "url-list": ["…"]}
std::string describe(Value value);
// A byte string in quotes when it is printable text, else as "<20 bytes>".
std::string describe_string(std::string_view bytes);

template <class T>
Result<T> Value::as() const {
    if constexpr (std::same_as<T, Value>) {
        return *this;
    } else if constexpr (std::integral<T>) {
        QV_TRY(const auto digits, content(Type::integer));
        T number{};
        if (std::from_chars(digits.data(), digits.data() + digits.size(), number).ec != std::errc{})
            return fail("integer out of range", ErrorKind::invalid_input);
        return number;
    } else if constexpr (std::same_as<T, List> || std::same_as<T, Dictionary>) {
        QV_TRY(content(std::same_as<T, List> ? Type::list : Type::dictionary));
        return T(raw_);
    } else {
        static_assert(std::same_as<T, std::string_view> || std::same_as<T, ByteView>);
        QV_TRY(const auto bytes, content(Type::string));
        return T(bytes);
    }
}

}  // namespace qv::bencode
