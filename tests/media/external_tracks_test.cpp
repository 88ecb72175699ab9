#include "src/media/external_tracks.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>

#include "tests/support/temporary_folder.h"

namespace qv::media {
namespace {

TEST(ExternalTracks, AreFoundInTheFoldersBesideAFilm) {
    const test::TemporaryFolder home;
    const auto make = [&](const char* file) {
        std::filesystem::create_directories((home / file).parent_path());
        std::ofstream(home / file) << "x";
    };
    for (const char* file :
         {"Subs/a.SRT", "Subs/English/a.ass", "Both/a.flac", "Both/a.vtt", "1/2/3/a.srt", "1/2/3/4/a.srt",
          ".hidden/a.srt", "a;b/a.srt", "Text/a.txt", "Text/.srt", "beside.srt"}) {
        make(file);
    }
    std::filesystem::create_directory_symlink(home / "Subs", home / "link");
    auto found = find_external_tracks(home / "film.mkv");
    std::ranges::sort(found.subs);  // folders come in the system's order
    EXPECT_EQ(found.subs, (std::vector<std::string>{"1/2/3", "Both", "Subs", "Subs/English"}));
    EXPECT_EQ(found.audio, std::vector<std::string>{"Both"});
    EXPECT_EQ(find_external_tracks(""), ExternalTrackDirs());
    EXPECT_EQ(find_external_tracks("/nowhere/film.mkv"), ExternalTrackDirs());
}

TEST(ExternalTracks, AreNotSoughtForEver) {
    const test::TemporaryFolder home;
    std::filesystem::create_directories(home / "a");
    for (int i = 0; i < 4000; ++i) std::ofstream(home / "a" / std::to_string(i)) << "";
    std::filesystem::create_directories(home / "a/z");
    std::ofstream(home / "a/z/film.srt") << "";
    EXPECT_EQ(find_external_tracks(home / "film.mkv"), ExternalTrackDirs());
}

}  // namespace
}  // namespace qv::media
