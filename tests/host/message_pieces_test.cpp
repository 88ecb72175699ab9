#include "host/message_pieces.h"

#include <gtest/gtest.h>

#include <string>

namespace qv::host {
namespace {

TEST(MessagePieces, AllThatIsCutAroundTheSizeOfAPieceIsAccepted) {
    for (std::size_t size = (32 << 10) - 140; size < (32 << 10) + 5; ++size) {
        const std::string text(size, 'x');
        for (const Json& message : {Json(text), Json(JsonArray{text, 1}), Json(JsonObject{{text, text}})}) {
            std::optional<std::size_t> depth = 0;
            cut_into_pieces(message, [&](std::string_view step, const Json& value) {
                if (depth) depth = depth_after_piece(*depth, step, value);
            });
            ASSERT_EQ(depth, 0u) << size;
        }
    }
}

TEST(MessagePieces, OneThatIsTooLargeOrOutOfPlaceIsRefused) {
    const std::pair<std::size_t, const char*> misplaced[] = {
        {1, "whole"}, {0, "extend"}, {1, "item"}, {2, "member"}, {0, "done"}, {2, "done"}, {1, "other"}};
    for (const auto& [depth, step] : misplaced) EXPECT_FALSE(depth_after_piece(depth, step, Json())) << step;
    EXPECT_FALSE(depth_after_piece(0, "whole", std::string(33 << 10, 'x')));
    EXPECT_FALSE(depth_after_piece(0, "push", JsonArray(2000)));
}

}  // namespace
}  // namespace qv::host
