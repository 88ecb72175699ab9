#include "host/message_pieces.h"

#include <utility>

#include "base/text.h"

namespace qv::host {
namespace {

// A weight stands for the engine's work: one for a byte of text.
constexpr std::size_t max_weight = 32 << 10;
constexpr std::size_t value_weight = 32;

// Counts no further once `max_weight` is passed.
std::size_t weight_of(const Json& value) {
    std::size_t weight = value_weight;
    if (value.is_text()) {
        weight += value.text().size();
    } else if (value.is_array()) {
        for (const Json& item : value.array()) {
            if ((weight += weight_of(item)) > max_weight) break;
        }
    } else if (value.is_object()) {
        for (const JsonMember& member : value.object()) {
            if ((weight += member.key.size() + weight_of(member.value)) > max_weight) break;
        }
    }
    return weight;
}

std::size_t weight_of(const JsonMember& member) { return member.key.size() + weight_of(member.value); }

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
            const std::size_t weight = weight_of(element);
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

std::optional<std::size_t> depth_after_piece(std::size_t depth, std::string_view step, const Json& value) {
    if (weight_of(value) > max_weight) return std::nullopt;
    if (step == "whole" && depth == 0) return 0;
    if (step == "push") return depth + 1;
    if (step == "extend" && depth >= 1) return depth;
    if (step == "item" && depth >= 2) return depth - 1;
    if (step == "member" && depth >= 3) return depth - 2;
    if (step == "done" && depth == 1) return 0;
    return std::nullopt;
}

}  // namespace qv::host
