#include "src/windows/layer/window_trace.h"

#include <gmock/gmock.h>

#include "platform/files.h"
#include "tests/support/temporary_folder.h"

namespace qv::windows {
namespace {

TEST(Trace, AddsToItsFileInBatches) {
    const test::TemporaryFolder folder;
    static Trace& trace = *new Trace(folder / "trace", 2);
    trace.write_out();
    EXPECT_FALSE(std::filesystem::exists(folder / "trace"));
    for (const char* text : {"one", "two", "lost"}) trace.add(text);
    trace.write_out();
    trace.add("three");
    trace.write_out();
    EXPECT_THAT(platform::read_file(folder / "trace").value(),
                testing::MatchesRegex("([0-9]+\\.[0-9]{3} (one|two|three)\n){3}"));
}

}  // namespace
}  // namespace qv::windows
