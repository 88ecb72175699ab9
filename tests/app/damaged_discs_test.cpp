// Folders with a disc whose index files are cut, over which the libraries that read discs crash.
#include <gtest/gtest.h>

#include <cstddef>
#include <initializer_list>
#include <string>
#include <string_view>

#include "tests/app/playback_fixture.h"
#include "tests/app/scripted_player.h"
#include "tests/support/film.h"

namespace qv::test {
namespace {

struct Part {
    std::size_t place;
    std::string_view text;
};
// All else is zero.
std::string index_file(std::size_t size, std::initializer_list<Part> parts) {
    std::string index(size, '\0');
    for (const auto& [place, text] : parts) index.replace(place, text.size(), text);
    return index;
}

// A playlist of one clip, whose description ends behind its first part.
void write_blu_ray(const Player& player) {
    player.write("disc/BDMV/MovieObject.bdmv", "MOBJ0200");
    player.write("disc/BDMV/PLAYLIST/00000.mpls", index_file(118, {{0, "MPLS0200"},
                                                                   {11, "\x3a"},
                                                                   {15, "\x76"},
                                                                   {65, "\x01"},
                                                                   {69, "\x30"},
                                                                   {70, "00000"},
                                                                   {89, "\xe0"}}));
    player.write("disc/BDMV/CLIPINF/00000.clpi",
                 index_file(58, {{0, "HDMV0200"}, {19, "\x1c"}, {57, "\x02"}}));
}

using DamagedDiscs = ScriptedPlayer;
using DamagedBluRays = Playback;

TEST_F(DamagedDiscs, AreRefusedAndTheNextFilmPlays) {
    make_film(player.folder / "film.mkv", "0.2");
    // Its list of titles should follow.
    player.write("VIDEO_TS/VIDEO_TS.IFO", index_file(2048, {{0, "DVDVIDEO-VMG"}, {0xc7, "\x01"}}));
    write_blu_ray(player);
    const auto done = run(R"(
        mpv.init([["ao", "null"], ["pause", true], ["idle", true]], []);
        for (const source of ["VIDEO_TS", "VIDEO_TS/VIDEO_TS.IFO", "disc", "film.mkv"])
            console.log(await play(`${here}/${source}`));
        ui.close();
    )");
    EXPECT_EQ(done.output, "false\nfalse\nfalse\ntrue\n") << done.errors;
}

// mpv goes through the folder instead.
TEST_F(DamagedBluRays, ShowTheirFilmsAlone) {
    write_blu_ray(player);
    std::filesystem::create_directory(player.folder / "disc/BDMV/STREAM");
    std::filesystem::rename(player.folder / "film.mkv", player.folder / "disc/BDMV/STREAM/00000.m2ts");
    auto mpv = start({"disc"});
    EXPECT_TRUE(eventually([&] {
        return mpv.command({"expand-text", "${playlist-count} ${?time-pos:${filename}}"}).text() ==
               "1 00000.m2ts";
    }));
    EXPECT_FALSE(player.text_of("errors").contains("is not played"));
}

}  // namespace
}  // namespace qv::test
