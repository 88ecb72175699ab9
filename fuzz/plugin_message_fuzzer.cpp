// What a plugin's process sends, as a message and as an array of pieces: a message arrives whole, and the
// interface can take every piece that is accepted.
#include <string>
#include <utility>
#include <vector>

#include "base/json.h"
#include "fuzz/fuzz_target.h"
#include "host/message_pieces.h"

namespace qv::fuzz {

namespace {

// As the prelude does it (host/prelude.cpp). Json throws where a value has another kind than is asked for.
class Receiver {
public:
    // False when the piece is refused.
    bool take(std::string_view step, const Json& value) {
        if (!checker_.accept(step, value)) return false;
        if (step == "whole") {
            message_ = value;
        } else if (step == "push") {
            stack_.push_back(value);
        } else if (step == "extend") {
            extend(stack_.back(), value);
        } else if (step == "item") {
            const Json item = pop();
            stack_.back().array().push_back(item);
        } else if (step == "member") {
            const Json member = pop();
            const std::string key = pop().text();
            stack_.back().object().append(key, member);
        } else {
            message_ = pop();
        }
        QV_ASSERT(checker_.is_between_messages() == stack_.empty());
        return true;
    }
    const Json& message() const { return message_; }

private:
    static void extend(Json& top, const Json& value) {
        if (top.is_text()) {
            top.text() += value.text();
        } else if (top.is_array()) {
            top.array().insert(top.array().end(), value.array().begin(), value.array().end());
        } else {
            for (const JsonMember& member : value.object()) top.object().append(member.key, member.value);
        }
    }
    Json pop() {
        Json top = std::move(stack_.back());
        stack_.pop_back();
        return top;
    }

    host::PieceChecker checker_;
    std::vector<Json> stack_;
    Json message_;
};

}  // namespace

void run(std::string_view input) {
    const auto message = parse_json(input);
    if (!message) return;
    Receiver whole;
    host::cut_into_pieces(
        *message, [&](std::string_view step, const Json& value) { QV_ASSERT(whole.take(step, value)); });
    QV_ASSERT(whole.message() == *message);

    if (!message->is_array()) return;
    Receiver pieces;
    for (const Json& piece : message->array()) {
        if (!piece.is_array() || piece.array().size() != 2 || !piece.array()[0].is_text()) return;
        if (!pieces.take(piece.array()[0].text(), piece.array()[1])) return;
    }
}

}  // namespace qv::fuzz
