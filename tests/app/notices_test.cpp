#include <gmock/gmock.h>

#include <sstream>

#include "tests/app/scripted_player.h"

namespace qv::test {
namespace {

using ThirdPartyNotices = ScriptedPlayer;

TEST_F(ThirdPartyNotices, NameThePackageOfEveryLinkedLibrary) {
    const auto notices = run("console.log(mpv.thirdPartyNotices()); ui.close()");
    const char* const list_packages = R"(cd "${0%/*}" &&
        readelf -d quorvane2 Update.exe | sed -n 's|.*(NEEDED).*\[\(.*\)\]|*/\1|p' | grep -v 'san\.so\|/ld-' |
        xargs dpkg-query -S | grep "^[^ ]*:$(dpkg --print-architecture): " | cut -d: -f1 | sort -u)";
    const auto linked =
        platform::run_program({.program = "/bin/sh", .arguments = {"-c", list_packages, player.program}})
            .value();
    ASSERT_THAT(linked.output, testing::HasSubstr("libc6\n")) << linked.errors;

    std::istringstream packages(linked.output);
    for (std::string package; packages >> package;) {
        EXPECT_TRUE(notices.output.contains("`" + package + "`")) << package << "\n" << notices.errors;
    }
}

}  // namespace
}  // namespace qv::test
