#include "platform/paths.h"

#include <gtest/gtest.h>

namespace qv::platform {
namespace {

TEST(Paths, CompareByComponent) {
    struct Case {
        const char* path;
        const char* folder;
        bool within;
        bool same;
    };
    for (const Case& c :
         {Case{"/a/b", "/a//b/", true, true}, Case{"/a/./b", "/a/b/.", true, true},
          Case{"/a/b/c", "/a/b/", true, false}, Case{"/a/bc", "/a/b", false, false},
          Case{"/a/B", "/a/b", false, false}, Case{"/a/x/../b", "/a/b", false, false},
          Case{"a/b", "/a", false, false}, Case{"/a", "/", true, false}, Case{"a", "", true, false}}) {
        EXPECT_EQ(lies_within(c.path, c.folder), c.within) << c.path << " in " << c.folder;
        EXPECT_EQ(same_path(c.path, c.folder), c.same) << c.path << " = " << c.folder;
    }
}

TEST(Paths, SplitAtTheLastComponent) {
    using Part = std::optional<std::filesystem::path>;
    struct Case {
        const char* path;
        Part parent;
        Part name;
    };
    for (const Case& c :
         {Case{"/a/b", "/a", "b"}, Case{"/a/b//", "/a", "b"}, Case{"/a/./b/.", "/a", "b"}, Case{"b", "", "b"},
          Case{"/b", "/", "b"}, Case{"a/..", "a", {}}, Case{"/", {}, {}}, Case{"", {}, {}}}) {
        EXPECT_EQ(parent_folder(c.path), c.parent) << c.path;
        EXPECT_EQ(last_name(c.path), c.name) << c.path;
    }
}

TEST(Paths, PlainNamesCannotLeaveTheirFolder) {
    for (const char* good : {"film.mkv", ".hidden", "...", "a b", "Ω", "12:30.mkv", "ab:c"}) {
        EXPECT_TRUE(is_plain_name(good)) << good;
    }
    for (const char* bad : {"", ".", "..", "/", "a/b", "a/", "..\\a", "C:", "c:a", "\\\\server"}) {
        EXPECT_FALSE(is_plain_name(bad)) << bad;
    }
    EXPECT_FALSE(is_plain_name(std::string_view("a\0b", 3)));
}

TEST(Paths, SearchPathsAreSplitOutsideOfQuotes) {
    using Folders = std::vector<std::filesystem::path>;
    EXPECT_EQ(split_search_path("/usr/bin:/bin"), (Folders{"/usr/bin", "/bin"}));
    EXPECT_EQ(split_search_path(R"(C:\a;"C:\b;c";;d)", ';'), (Folders{R"(C:\a)", R"(C:\b;c)", "", "d"}));
    EXPECT_EQ(split_search_path(""), Folders{""});
}

}  // namespace
}  // namespace qv::platform
