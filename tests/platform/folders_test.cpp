#include "platform/folders.h"

#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <unistd.h>

#include <thread>

#include "tests/support/temporary_folder.h"

namespace qv::platform {
namespace {

TEST(OwnFolders, AreAllWhereTheDiskGivesEverythingToOneUser) {
    if (::geteuid() != 0) GTEST_SKIP() << "only the administrator can play another user";
    constexpr uid_t nobody = 65534;
    const test::TemporaryFolder disk;
    std::filesystem::permissions(disk.path(), std::filesystem::perms::all);
    const auto film = disk / "film";
    std::filesystem::create_directory(film);
    EXPECT_TRUE(was_made_by_user(film));
    ASSERT_EQ(::chown(film.c_str(), nobody, nobody), 0);
    EXPECT_FALSE(was_made_by_user(film));
    std::thread([&] {
        ::setfsuid(nobody);  // what this thread makes belongs to that user, as on such a disk
        EXPECT_TRUE(was_made_by_user(film));
    }).join();
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(disk.path()), {}), 1);
}

}  // namespace
}  // namespace qv::platform
