#include "src/media/fonts/subtitle_fonts.h"

#include <gtest/gtest.h>

#include <chrono>
#include <ctime>
#include <string>

#include "platform/files.h"
#include "platform/open_file.h"
#include "src/media/fonts/font_names.h"
#include "tests/support/full_disk.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;

std::string number(std::size_t value, int size) {
    std::string bytes;
    while (size-- > 0) bytes += static_cast<char>(value >> (8 * size));
    return bytes;
}

struct Record {
    int platform;
    int language;
    std::string text;
    int kind = 1;
};
std::string wide(const std::string& text) {
    std::string bytes;
    for (char c : text) bytes += number(static_cast<unsigned char>(c), 2);
    return bytes;
}

// A font with nothing but names, to stand at `offset` in its file.
std::string font(const std::vector<Record>& records, std::size_t offset = 0, std::size_t claimed_length = 0) {
    std::string table = number(0, 2) + number(records.size(), 2) + number(6 + 12 * records.size(), 2);
    std::string strings;
    for (const Record& record : records) {
        table += number(record.platform, 2) + number(0, 2) + number(record.language, 2) +
                 number(record.kind, 2) + number(record.text.size(), 2) + number(strings.size(), 2);
        strings += record.text;
    }
    table += strings;
    return number(0x10000, 4) + number(1, 2) + std::string(6, '\0') + "name" + number(0, 4) +
           number(offset + 28, 4) + number(claimed_length == 0 ? table.size() : claimed_length, 4) + table;
}

class SubtitleFonts : public testing::Test {
protected:
    fs::path write(const std::string& name, const std::string& content) {
        EXPECT_TRUE(platform::create_folders((home / name).parent_path()));
        EXPECT_TRUE(platform::replace_file(home / name, content));
        return home / name;
    }
    std::vector<std::string> families(const std::string& content) {
        const auto file = platform::File::open(write("font", content), platform::OpenFor::reading);
        return read_font_family_names(file.value());
    }
    std::string add(const fs::path& file) {
        const auto added = add_subtitle_font(file);
        return added ? added->name : added.error().message();
    }

    test::TemporaryFolder home;
    test::TemporaryVariable data{"QVUI_DATA_DIR", home.path().native()};
};

TEST_F(SubtitleFonts, HaveTheBestOfTheirNames) {
    using Names = std::vector<std::string>;
    const Record french{3, 0x040C, wide("Fran")};
    const Record english{3, 0x0409, wide("Engl")};
    const Record unicode{0, 0, wide("Uni")};
    const Record roman{1, 0, "Roman"};
    const std::pair<std::string, Names> cases[] = {
        {font({french, english, {3, 0x0409, wide("Later")}}), {"Engl"}},
        {font({roman, unicode}), {"Uni"}},
        {font({roman, {3, 0x0409, wide("  ")}, {3, 0x0409, wide("Bold"), 2}}), {"Roman"}},
        {font({{1, 0, "Caf\x8e"}, {3, 0x0409, std::string("\xd8\x00", 2)}}), {}},
        {font({{3, 0x0409, std::string("\xd8\x3d\xde\x00", 4)}}), {"😀"}},
        {font({english}, 0, 2'000'000), {}},
        {font({english}).substr(0, 50), {}},
        {"ttcf", {}},
        {"", {}},
    };
    for (const auto& [content, expected] : cases) EXPECT_EQ(families(content), expected);

    const std::string one = font({english}, 24);
    const std::string two = font({{1, 0, "engl"}}, 24 + one.size());
    EXPECT_EQ(families("ttcf" + number(0, 4) + number(3, 4) + number(24, 4) + number(24 + one.size(), 4) +
                       number(24, 4) + one + two),
              (Names{"Engl", "engl"}));
}

TEST_F(SubtitleFonts, AreReadInTimeWhenAllTheirNamesAreOneLongString) {
    constexpr std::size_t fonts = 64;
    constexpr std::size_t records = 65535;
    constexpr std::size_t longest = 65534;
    std::string table = number(0, 2) + number(records, 2) + number(6, 2);
    for (std::size_t i = 0; i < records; ++i)
        table += number(3, 2) + number(0, 2) + number(0x0409, 2) + number(1, 2) + number(longest, 2) +
                 number(0, 2);
    const std::size_t font_at = 12 + 4 * fonts;
    std::string file = "ttcf" + number(0, 4) + number(fonts, 4);
    for (std::size_t i = 0; i < fonts; ++i) file += number(font_at, 4);
    file += number(0x10000, 4) + number(1, 2) + std::string(6, '\0') + "name" + number(0, 4) +
            number(font_at + 28, 4) + number(table.size(), 4) + table;
    const std::clock_t began = std::clock();  // of the processor: other tests may keep it busy
    EXPECT_EQ(families(file).size(), 1u);
    EXPECT_LT((std::clock() - began) / CLOCKS_PER_SEC, 20);
}

TEST_F(SubtitleFonts, ThatWereHalfCopiedInACrashAreCleared) {
    const fs::path old = write("subtitle-fonts/1-0.part", "half a font");
    const fs::path recent = write("subtitle-fonts/2-0.part", "half a font");
    fs::last_write_time(old, fs::file_time_type::clock::now() - std::chrono::hours(2));
    EXPECT_TRUE(subtitle_fonts_dir());
    EXPECT_FALSE(fs::exists(old));
    EXPECT_TRUE(fs::exists(recent));
}

TEST_F(SubtitleFonts, AreAddedListedAndRemoved) {
    EXPECT_EQ(list_subtitle_fonts(), std::vector<SubtitleFont>());
    const std::string alpha = font({{1, 0, "Alpha"}});
    const fs::path b = write("from/b.ttf", alpha);
    EXPECT_EQ(add(b), "b.ttf");
    EXPECT_EQ(add(write("from/a.TTC", font({{1, 0, "beta"}}))), "a.TTC");
    write("subtitle-fonts/arrow.otf", "no font");
    write("subtitle-fonts/a.ttf.tmp", alpha);
    fs::create_directories(home / "subtitle-fonts/folder.ttf");
    const std::vector<SubtitleFont> expected = {{"b.ttf", {"Alpha"}}, {"arrow.otf", {}}, {"a.TTC", {"beta"}}};
    EXPECT_EQ(list_subtitle_fonts(), expected);

    EXPECT_EQ(add(b), "font_exists");
    EXPECT_EQ(add(write("from/text.ttf", "no font")), "font_invalid");
    EXPECT_EQ(add(write("from/font.woff", alpha)), "font_invalid");
    EXPECT_EQ(add(write("from/empty.ttf", "")), "font_size");
    EXPECT_EQ(add(home / "from"), "font_invalid");
    EXPECT_TRUE(add(write("from/folder.ttf", alpha)).ends_with("folder.ttf is in the way"));
    for (const auto& entry : fs::directory_iterator(home / "subtitle-fonts")) {
        EXPECT_NE(entry.path().extension(), ".part");
    }

    EXPECT_EQ(remove_subtitle_font("../from/b.ttf").error().message(), "invalid font name");
    EXPECT_EQ(remove_subtitle_font("folder.ttf").error().message(), "font does not exist");
    EXPECT_TRUE(remove_subtitle_font("b.ttf"));
    EXPECT_FALSE(platform::path_exists(home / "subtitle-fonts/b.ttf"));
}

TEST_F(SubtitleFonts, ACopyThatFailsSaysSoAndLeavesNothing) {
    const fs::path large = write("from/large.ttf", font({{1, 0, "Alpha"}}) + std::string(100'000, '\0'));
    const test::FullDisk full;
    EXPECT_EQ(add(large), "cannot copy selected font: File too large (os error 27)");
    EXPECT_TRUE(fs::is_empty(home / "subtitle-fonts"));
}

}  // namespace
}  // namespace qv::media
