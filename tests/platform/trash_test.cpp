#include "platform/trash.h"

#include <gtest/gtest.h>

#include "platform/files.h"
#include "tests/support/second_process.h"
#include "tests/support/temporary_folder.h"

namespace qv::platform {
namespace {

TEST(Trash, KeepsWhatItTakesAndTakesNothingItCannotKeep) {
    const test::TemporaryFolder home;
    if (test::played_part().empty()) {
        test::SecondProcess viewer(
            "viewer", {{"HOME", home.path().native()}, {"XDG_DATA_HOME", (home / "data").native()}});
        EXPECT_EQ(viewer.heard(), "done");
        EXPECT_EQ(read_file(home / "data/Trash/files/film.mkv"), "film");
        EXPECT_TRUE(is_file(home / "data/Trash/info/film.mkv.trashinfo"));
        return;
    }
    const auto film = home / "film.mkv";
    ASSERT_TRUE(replace_file(film, "film"));
    EXPECT_TRUE(move_to_trash(film));
    EXPECT_FALSE(path_exists(film));
    EXPECT_FALSE(move_to_trash(film));

    // The system's own disk in memory has no trash.
    std::string folder = "/dev/shm/qv-test-XXXXXX";
    ASSERT_TRUE(::mkdtemp(folder.data()));
    const auto memory = std::filesystem::path(folder) / "film.mkv";
    ASSERT_TRUE(replace_file(memory, "film"));
    EXPECT_FALSE(move_to_trash(memory));
    EXPECT_EQ(read_file(memory), "film");
    std::filesystem::remove_all(folder);
    test::say(HasFailure() ? "failed" : "done");
}

}  // namespace
}  // namespace qv::platform
