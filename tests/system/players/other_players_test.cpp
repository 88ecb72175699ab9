#include "src/system/players/other_players.h"

#include <gtest/gtest.h>

#include "base/digest.h"
#include "src/media/color/png_writer.h"
#include "src/media/color/screenshot.h"
#include "src/system/players/player_icon.h"
#include "tests/support/scratch_desktop.h"
#include "tests/support/temporary_folder.h"

namespace qv::system {
namespace {

struct OtherPlayers : testing::Test {
    // Such as "mpv installed opens, vlc installed, ".
    static std::string detected() {
        std::string text;
        for (const auto& player : detect_default_players()) {
            text += player.id + (player.installed ? " installed" : "") +
                    (player.opens_video ? " opens" : "") + ", ";
        }
        return text;
    }

    test::TemporaryFolder home;
    test::ScratchDesktop desktop{home.path()};
};

TEST_F(OtherPlayers, AreFoundByTheirEntriesAndDefaults) {
    desktop.install("mpc-hc", "/gone/mpc-hc %U", {"video/x-matroska"});
    desktop.install("potplayermini", "true", {}, "Hidden=true\n");
    EXPECT_EQ(detected(), "");

    desktop.install("org.videolan.VLC", "true run org.videolan.VLC %U", {"video/x-matroska", "video/mp4"});
    desktop.install("GNOME-MPV", "true %U");
    EXPECT_EQ(detected(), "vlc installed opens, ");

    desktop.run("gio", {"mime", "video/mp4", "GNOME-MPV.desktop"});
    EXPECT_EQ(detected(), "mpv opens, vlc installed opens, ");

    desktop.install("app.quorvane2", "true %U");
    desktop.run("gio", {"mime", "video/mp4", "app.quorvane2.desktop"});
    desktop.run("gio", {"mime", "video/x-matroska", "app.quorvane2.desktop"});
    EXPECT_EQ(detected(), "vlc installed, ");
}

TEST_F(OtherPlayers, AnIconIsScaledWithoutTheColourOfItsInvisiblePixels) {
    Bytes stripes;  // opaque red beside invisible green
    for (int pair = 0; pair < 96 * 96 / 2; ++pair)
        stripes.insert(stripes.end(), {255, 0, 0, 255, 0, 255, 0, 0});
    const Bytes png = media::encode_rgba8_png({96, 96}, stripes).value();
    desktop.write_machine("icons/hicolor/96x96/apps/good.png", {png.begin(), png.end()});
    desktop.write_machine("icons/hicolor/32x32/apps/good.png", "too small to be looked at");
    desktop.write_machine("pixmaps/cut.png", {png.begin(), png.begin() + 60});
    EXPECT_EQ(icon_data_url("cut"), std::nullopt);
    EXPECT_EQ(icon_data_url(""), std::nullopt);

    const std::string url = icon_data_url("good").value();
    const Bytes bitmap = media::bitmap_of_png(parse_base64(url.substr(url.find(',') + 1)).value()).value();
    constexpr std::size_t header = 54;
    ASSERT_EQ(bitmap.size(), header + 48 * 48 * 4);
    const std::uint8_t* bgra = &bitmap[header + (24 * 48 + 24) * 4];
    EXPECT_EQ(bgra[1], 0);
    EXPECT_EQ(bgra[2], 255);
    EXPECT_NEAR(bgra[3], 128, 1);
}

}  // namespace
}  // namespace qv::system
