#include "src/media/linked_chapters.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

#include "tests/support/matroska.h"

namespace qv::media {
namespace {

bool is_linked(const std::string& file) {
    return has_linked_chapters([&](std::uint64_t offset, std::span<std::uint8_t> buffer) {
        const std::string_view rest = std::string_view(file).substr(std::min(offset, file.size()));
        return static_cast<std::size_t>(std::ranges::copy(rest.substr(0, buffer.size()), buffer.begin()).out -
                                        buffer.begin());
    });
}

std::string seek_to(std::string_view id, std::size_t position) {
    return test::matroska_element(
        "\x11\x4D\x9B\x74",
        test::matroska_element("\x4D\xBB",
                               test::matroska_element("\x53\xAC", test::matroska_number(position)) +
                                   test::matroska_element("\x53\xAB", id)));
}

TEST(LinkedChapters, AreFoundBeforeTheFramesAndWhereTheTableOfContentsHasThem) {
    const std::string own = test::matroska_element("\x10\x43\xA7\x70", "\x45\xB9\x80");
    const std::string title = test::matroska_element("\x15\x49\xA9\x66", "ng");
    const std::string frames = test::matroska_element("\x1F\x43\xB6\x75", "frames");
    const std::string chapters_id = "\x10\x43\xA7\x70";
    const std::size_t seek_size = seek_to(chapters_id, 0).size();
    const std::pair<std::string, bool> cases[] = {
        {test::matroska_file(title + test::linked_chapter() + frames), true},
        {test::matroska_file(title + own + frames), false},
        {test::matroska_file(frames + test::linked_chapter()), false},
        {test::matroska_file(seek_to(chapters_id, seek_size + frames.size()) + frames +
                             test::linked_chapter()),
         true},
        {test::matroska_file(seek_to("\x11\x4D\x9B\x74", 0)), false},  // lists itself
        {test::matroska_file(seek_to(chapters_id, SIZE_MAX)), false},
        {test::linked_chapter(), false},
        {"#EXTM3U", false},
        {"", false},
    };
    for (const auto& [file, expected] : cases) EXPECT_EQ(is_linked(file), expected);
}

}  // namespace
}  // namespace qv::media
