#include "platform/clipboard.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "platform/processes.h"
#include "tests/support/virtual_display.h"

namespace qv::platform {
namespace {

// What another program gets when it pastes.
std::string pasted(const std::string& type) {
    const auto finished = run_program({.program = "/usr/bin/xclip",
                                       .arguments = {"-selection", "clipboard", "-out", "-target", type},
                                       .environment = {{"DISPLAY", std::getenv("DISPLAY")}}});
    return finished && finished->exit_code == 0 ? finished->output : "nothing";
}

TEST(Clipboard, OffersEachProgramTheFormThatItKnows) {
    const test::VirtualDisplay display;
    std::string large;  // more than one message can carry
    for (int i = 0; i < 1'000'000; ++i) large += static_cast<char>('a' + i % 23);
    const auto bytes = [](const std::string& text) { return Bytes(text.begin(), text.end()); };
    ASSERT_TRUE(put_on_clipboard({{"text/plain", bytes("old")}}));
    EXPECT_EQ(pasted("text/plain"), "old");
    ASSERT_TRUE(put_on_clipboard({{"image/png", bytes(large)}, {"image/bmp", bytes("small")}}));
    EXPECT_TRUE(pasted("image/png") == large);
    EXPECT_EQ(pasted("image/bmp"), "small");
    EXPECT_EQ(pasted("text/plain"), "nothing");
    EXPECT_EQ(pasted("TARGETS"), "image/png\nimage/bmp\nTARGETS\n");
}

}  // namespace
}  // namespace qv::platform
