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

// Each function returns false when the sink has had enough.
class Cutter {
public:
    explicit Cutter(const PieceSink& sink) : sink_(sink) {}

    // Leaves the value on top of the stack.
    bool push(Json value) {
        if (weight_of(value) <= max_weight) return sink_("push", std::move(value));
        if (value.is_text()) return push_text(value.text());
        return value.is_array() ? push_container(value.array()) : push_container(value.object());
    }

private:
    bool push_text(std::string_view text) {
        for (std::string_view step = "push"; !text.empty(); step = "extend") {
            const std::string_view part = first_bytes(text, max_weight);
            if (!sink_(step, part)) return false;
            text.remove_prefix(part.size());
        }
        return true;
    }

    // Light elements go in batches, heavy ones by themselves.
    template <class Container>
    bool push_container(Container& container) {
        if (!sink_("push", Container())) return false;
        Container batch;
        std::size_t batch_weight = 0;
        const auto flush = [&] {
            batch_weight = 0;
            return batch.empty() || sink_("extend", std::exchange(batch, Container()));
        };
        for (auto& element : container) {
            const std::size_t weight = weight_of(element);
            if (batch_weight + weight > max_weight && !flush()) return false;
            if (weight > max_weight) {
                if (!add_heavy(std::move(element))) return false;
            } else {
                add(batch, std::move(element));
                batch_weight += weight;
            }
        }
        return flush();
    }

    bool add_heavy(Json item) { return push(std::move(item)) && sink_("item", nullptr); }
    bool add_heavy(JsonMember member) {
        return push(std::move(member.key)) && push(std::move(member.value)) && sink_("member", nullptr);
    }

    const PieceSink& sink_;
};

}  // namespace

void cut_into_pieces(Json message, const PieceSink& sink) {
    if (weight_of(message) <= max_weight) {
        sink("whole", std::move(message));
    } else if (Cutter(sink).push(std::move(message))) {
        sink("done", nullptr);
    }
}

std::size_t count_json_values(std::string_view text) {
    std::size_t count = 1;
    bool in_string = false;
    for (std::size_t at = 0; at < text.size(); ++at) {
        const char c = text[at];
        if (c == '"') {
            in_string = !in_string;
        } else if (c == '\\') {
            ++at;
        } else if (!in_string && (c == ',' || c == '[' || c == '{')) {
            ++count;
        }
    }
    return count;
}

}  // namespace qv::host
