#include "host/message_pieces.h"

#include <algorithm>
#include <utility>

#include "base/text.h"

namespace qv::host {
namespace {

// A weight stands for the engine's work: one for a byte of text.
constexpr std::size_t max_weight = 32 << 10;
constexpr std::size_t value_weight = 32;
// At each level an object and a key, and the innermost value.
constexpr std::size_t max_stack_size = 2 * std::size_t{json_depth_limit} + 1;

// Well below what the reader of JSON allows, since a piece travels inside a line's object.
constexpr int max_piece_depth = json_depth_limit / 2;

// Counts no further once `max_weight` is passed. What lies too deep in its piece is too heavy.
std::size_t weight_of(const Json& value, int depth = 0) {
    if (depth > max_piece_depth) return max_weight + 1;
    std::size_t weight = value_weight;
    if (value.is_text()) {
        weight += value.text().size();
    } else if (value.is_bytes()) {
        weight += value.bytes().size() * value_weight;  // they arrive as an array of numbers
    } else if (value.is_array()) {
        for (const Json& item : value.array()) {
            if ((weight += weight_of(item, depth + 1)) > max_weight) break;
        }
    } else if (value.is_object()) {
        for (const JsonMember& member : value.object()) {
            if ((weight += member.key.size() + weight_of(member.value, depth + 1)) > max_weight) break;
        }
    }
    return weight;
}

std::size_t weight_of(const JsonMember& member, int depth) {
    return member.key.size() + weight_of(member.value, depth);
}

void add(JsonArray& items, Json item) { items.push_back(std::move(item)); }
void add(JsonObject& members, JsonMember member) {
    members.append(std::move(member.key), std::move(member.value));
}

class Cutter {
public:
    explicit Cutter(const PieceSink& sink) : sink_(sink) {}

    // Leaves the value on top of the stack.
    void push(Json value) {
        if (weight_of(value) <= max_weight) return sink_("push", std::move(value));
        if (value.is_text()) return push_text(value.text());
        if (value.is_bytes()) return push_bytes(value.bytes());
        return value.is_array() ? push_container(value.array()) : push_container(value.object());
    }

private:
    void push_text(std::string_view text) {
        for (std::string_view step = "push"; !text.empty(); step = "extend") {
            const std::string_view part = first_bytes(text, max_weight - value_weight);
            sink_(step, part);
            text.remove_prefix(part.size());
        }
    }

    void push_bytes(const Bytes& bytes) {
        constexpr std::ptrdiff_t max_count = max_weight / value_weight - 1;
        sink_("push", JsonArray());
        for (auto begin = bytes.begin(); begin != bytes.end();) {
            const auto end = begin + std::min(max_count, bytes.end() - begin);
            sink_("extend", Bytes(begin, end));
            begin = end;
        }
    }

    // Light elements go in batches, heavy ones by themselves.
    template <class Container>
    void push_container(Container& container) {
        sink_("push", Container());
        Container batch;
        std::size_t batch_weight = value_weight;
        const auto flush = [&] {
            if (!batch.empty()) sink_("extend", std::exchange(batch, Container()));
            batch_weight = value_weight;
        };
        for (auto& element : container) {
            const std::size_t weight = weight_of(element, 1);
            if (batch_weight + weight > max_weight) flush();
            if (batch_weight + weight > max_weight) {
                add_heavy(std::move(element));
            } else {
                add(batch, std::move(element));
                batch_weight += weight;
            }
        }
        flush();
    }

    void add_heavy(Json item) {
        push(std::move(item));
        sink_("item", nullptr);
    }
    void add_heavy(JsonMember member) {
        push(std::move(member.key));
        push(std::move(member.value));
        sink_("member", nullptr);
    }

    const PieceSink& sink_;
};

}  // namespace

void cut_into_pieces(Json message, const PieceSink& sink) {
    if (weight_of(message) <= max_weight) return sink("whole", std::move(message));
    Cutter(sink).push(std::move(message));
    sink("done", nullptr);
}

bool PieceChecker::accept(std::string_view step, const Json& value) {
    if (weight_of(value) > max_weight) return false;
    const Kind kind = value.is_text()     ? Kind::text
                      : value.is_array()  ? Kind::array
                      : value.is_object() ? Kind::object
                                          : Kind::other;
    if (step == "whole") return stack_.empty();
    if (step == "push") {
        stack_.push_back(kind);
        return stack_.size() <= max_stack_size;
    }
    if (stack_.empty()) return false;
    if (step == "extend") return kind != Kind::other && top_is(kind);
    stack_.pop_back();
    if (step == "item") return top_is(Kind::array);
    if (step == "member" && top_is(Kind::text)) {
        stack_.pop_back();
        return top_is(Kind::object);
    }
    return step == "done" && stack_.empty();
}

}  // namespace qv::host
