// A font that the viewer adds, on the screen.
#include <gtest/gtest.h>

#include <algorithm>

#include "platform/files.h"
#include "tests/app/scripted_player.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/screen.h"

namespace qv::test {
namespace {

using namespace std::string_view_literals;

constexpr platform::Rect video{0, 0, 640, 360};

// A font of fixed width that no system has: the family "Quorva Sans Mono".
std::string unknown_font() {
    std::string font = platform::read_file("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf").value();
    for (const auto& [from, to] :
         {std::pair{"DejaVu"sv, "Quorva"sv}, {"D\0e\0j\0a\0V\0u"sv, "Q\0u\0o\0r\0v\0a"sv}}) {
        for (auto at = font.find(from); at != std::string::npos; at = font.find(from, at)) {
            font.replace(at, from.size(), to);
        }
    }
    return font;
}

// From the leftmost red pixel to the rightmost.
int width_of_red(const platform::Picture& picture) {
    int left = video.width;
    int right = 0;
    for (std::size_t at = 0; at < picture.pixels.size(); at += 4) {
        if (picture.pixels[at + 2] < std::byte{128} || picture.pixels[at] > std::byte{64}) continue;
        const int x = static_cast<int>(at / 4) % video.width;
        left = std::min(left, x);
        right = std::max(right, x);
    }
    return std::max(right - left, 0);
}

struct AddedFonts : ScriptedPlayer {
    void expect_to_draw_subtitles_without_a_restart(const std::string& options = "");
};

void AddedFonts::expect_to_draw_subtitles_without_a_restart(const std::string& options) {
    run_ffmpeg({"-f", "lavfi", "-i", "color=black:s=64x36:d=1", player.folder / "film.mkv"});
    player.write("film.srt", "1\n00:00:00,000 --> 00:00:09,000\niiiiiiiiiiiiiiii\n");
    player.write("font.ttf", unknown_font());
    auto running = start(command(R"(
        ui.place("video", { x: 0, y: 0, width: 640, height: 360 });
        mpv.init([)" + options + R"(["pause", true], ["sub-font", "Quorva Sans Mono"], ["sub-font-size", 80],
                  ["sub-color", "#ff0000"], ["sub-fonts-dir", mpv.subtitleFontsDir()]], []);
        const told = async (name) => { while (!(await mpv.pathsExist([`${here}/${name}`]))[0]) await sleep(10); };
        await play("film.mkv");
        await told("add");
        await mpv.subtitleFontAdd(here + "/font.ttf");
        mpv.command("sub-reload", []);
        await told("end");
        mpv.command("write-watch-later-config", []);
        ui.close();)"));
    const Screen screen;
    const auto window = screen.wait_for_window();
    int width = 0;
    const auto measure = [&] { return width = width_of_red(screen.picture(window, video)); };

    // In the font that stands in, an "i" is less than half as wide.
    ASSERT_TRUE(eventually([&] { return measure() > 100; })) << width;
    EXPECT_LT(width, 200);
    player.write("add", "");
    EXPECT_TRUE(eventually([&] { return measure() > 280; })) << width;

    player.write("end", "");
    running.process.wait();
}

TEST_F(AddedFonts, DrawSubtitlesInAMovedDataFolder) {
    std::filesystem::create_directories(player.folder / "data/mpv-home");
    std::filesystem::create_symlink("/where/it/was/subtitle-fonts", player.folder / "data/mpv-home/fonts");
    expect_to_draw_subtitles_without_a_restart();
    EXPECT_EQ(platform::list_folder(player.folder / "data/mpv-home").value().size(), 1u);
}

TEST_F(AddedFonts, LieBesideThoseThatTheViewerHasForMpvAlsoWhereNothingElseOfHisCounts) {
    player.write("mpv/mpv.conf", "sub-visibility=no\n");
    player.write("mpv/fonts/bought.ttf", "his");
    std::filesystem::create_directory(player.folder / "data");
    std::filesystem::create_symlink(player.folder / "mpv", player.folder / "data/mpv-home");
    std::filesystem::create_symlink("/where/it/was/subtitle-fonts/gone.ttf",
                                    player.folder / "mpv/fonts/gone.ttf");
    expect_to_draw_subtitles_without_a_restart(R"(["config", false], )");
    EXPECT_EQ(player.text_of("mpv/fonts/bought.ttf"), "his");
    EXPECT_EQ(platform::list_folder(player.folder / "mpv/fonts").value().size(), 2u);
}

}  // namespace
}  // namespace qv::test
