#include "host/message_pieces.h"

#include <gtest/gtest.h>

#include <string>

namespace qv::host {
namespace {

TEST(MessagePieces, AllThatIsCutAroundTheSizeOfAPieceIsAccepted) {
    for (std::size_t size = (32 << 10) - 140; size < (32 << 10) + 5; ++size) {
        const std::string text(size, 'x');
        for (const Json& message :
             {Json(text), Json(JsonArray{text, 1}), Json(JsonObject{{text, text}}), Json(Bytes(size / 32))}) {
            PieceChecker checker;
            cut_into_pieces(message, [&](std::string_view step, const Json& value) {
                EXPECT_TRUE(checker.accept(step, parse_json(write_json(value)).value())) << size;
            });
            ASSERT_TRUE(checker.is_between_messages()) << size;
        }
    }
}

TEST(MessagePieces, ThoseOfTheDeepestMessageCanBeReadInsideTheirLines) {
    Json message = JsonArray();
    for (int depth = 1; depth < json_depth_limit; ++depth) {
        message = depth % 2 ? Json(JsonObject{{"key", message}}) : Json(JsonArray{1, message});
    }
    PieceChecker checker;
    cut_into_pieces(message, [&](std::string_view step, const Json& value) {
        EXPECT_TRUE(parse_json(write_json(JsonObject{{"value", value}})).has_value());
        EXPECT_TRUE(checker.accept(step, value));
    });
    EXPECT_TRUE(checker.is_between_messages());
}

TEST(MessagePieces, OneThatIsTooLargeOutOfPlaceOrOfTheWrongKindIsRefused) {
    struct Case {
        const char* stack;
        const char* step;
        Json value;
    };
    const Case cases[] = {{"[[]]", "whole"},
                          {"[]", "extend", JsonArray()},
                          {"[[]]", "item"},
                          {R"(["", 0])", "member"},
                          {"[]", "done"},
                          {"[[], []]", "done"},
                          {"[[]]", "other"},
                          {"[[]]", "extend", "text"},
                          {"[{}]", "extend", "text"},
                          {"[null]", "extend"},
                          {R"(["", []])", "item"},
                          {"[{}, [], 0]", "member"},
                          {R"([[], "", 0])", "member"},
                          {"[]", "whole", std::string(33 << 10, 'x')},
                          {"[]", "push", JsonArray(2000)}};
    for (const auto& [stack, step, value] : cases) {
        PieceChecker checker;
        const Json pushed = parse_json(stack).value();
        for (const Json& item : pushed.array()) ASSERT_TRUE(checker.accept("push", item));
        EXPECT_FALSE(checker.accept(step, value)) << stack << " " << step;
    }

    PieceChecker checker;
    int depth = 0;
    while (depth < 1000 && checker.accept("push", JsonArray())) ++depth;
    EXPECT_EQ(depth, 2 * json_depth_limit + 1);
}

}  // namespace
}  // namespace qv::host
