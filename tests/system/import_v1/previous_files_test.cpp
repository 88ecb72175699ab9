#include "src/system/import_v1/previous_files.h"
#include "src/home/mpv_conf.h"

#include <gmock/gmock.h>

#include "platform/files.h"
#include "src/system/import_v1/previous_mpv_conf.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::system {
namespace {

namespace fs = std::filesystem;

TEST(PreviousMpvConf, YieldsPlainOptionsThatThePlayerDoesNotSet) {
    const std::vector<std::string> excluded{"mute", "sub-file-paths-append"};
    const std::pair<std::string, std::vector<MpvOption>> cases[] = {
        {" hwdec = auto \r\nsub-font-size=\ntitle='a=b'",
         {{"hwdec", "auto"}, {"sub-font-size", ""}, {"title", "'a=b'"}}},
        {"volume=50\n[section]\nspeed=2\nvolume=70", {{"speed", "2"}, {"volume", "70"}}},
        {"=1\nfullscreen\n #a=1\na.b=1\n_a=1\n--vo=x\né=1", {}},
        {"script-opts-append=a\nglsl-shaders-toggle=a\nvf-add=a\nx-toggl=1", {{"x-toggl", "1"}}},
        {"vo=x\ninput-ipc-server=x\nscripts=x\nlog-file=x\nVO=x", {{"VO", "x"}}},
        {"mute=yes\nsub-file-paths=a", {}},
        {std::string(511, '\n') + "last=1\nbeyond=1", {{"last", "1"}}},
    };
    for (const auto& [text, options] : cases)
        EXPECT_EQ(filter_previous_mpv_conf(text, excluded), options) << text;
}

TEST(PreviousMpvConf, AValueEndsBeforeItsComment) {
    const std::pair<const char*, const char*> cases[] = {{"40 \t# quiet # very", "40"},
                                                         {R"("a #1" # b)", R"("a #1")"},
                                                         {"'a #1", "'a #1"},
                                                         {"#FFFF00", "#FFFF00"},
                                                         {"", ""}};
    for (const auto& [written, value] : cases) EXPECT_EQ(qv::home::without_trailing_comment(written), value);
}

struct PreviousFiles : testing::Test {
    void write(const fs::path& path, const std::string& text) const {
        fs::create_directories((home / path).parent_path());
        ASSERT_OK(platform::replace_file(home / path, text, {.durable = false}));
    }
    std::string import(ImportChoice choice) const {
        return write_json(to_json(import_previous_files(copy, choice)));
    }

    const test::TemporaryFolder home;
    const test::TemporaryVariable data{"QVUI_DATA_DIR", (home / "new").native()};
    const PreviousVersion copy{.config_dir = home / "old", .data_dirs = {home / "old", home / "older"}};
};

TEST_F(PreviousFiles, AnOverlongMpvConfIsCutAtALineEnd) {
    const std::string largest = "a=1\n" + std::string(262'140, 'x');
    const std::pair<std::string, std::string> cases[] = {{largest, largest},
                                                         {largest + "\n", "a=1\n"},
                                                         {std::string(262'145, 'x'), ""},
                                                         {"a=\xff", "a=\ufffd"}};
    for (const auto& [content, text] : cases) {
        write("old/mpv.conf", content);
        EXPECT_TRUE(read_previous_mpv_conf(home / "old") == text) << content.size();
    }
}

TEST_F(PreviousFiles, WhatCannotBeCopiedIsCountedAndStopsNothing) {
    const ImportChoice all{true, true, true};
    fs::create_directory(home / "new");
    EXPECT_EQ(import(all), R"({"fonts":0,"options":0,"apiKey":false,"failed":1})");  // the key

    write("old/subtitle-fonts/a.ttf", "a font");
    write("new/subtitle-fonts", "in the way");
    fs::create_directory(home / "old/mpv.conf");
    write("old/opensubtitles.key", "key");
    EXPECT_EQ(import({}), R"({"fonts":0,"options":0,"apiKey":false,"failed":0})");
    EXPECT_EQ(import(all), R"({"fonts":0,"options":0,"apiKey":true,"failed":2})");

    fs::remove(home / "old/mpv.conf");
    write("old/mpv.conf", "title=a\rscript=b\nvolume=70");
    EXPECT_EQ(import({.options = true}), R"({"fonts":0,"options":1,"apiKey":false,"failed":1})");
}

TEST_F(PreviousFiles, TheKeyReplacesOnlyABlankOne) {
    write("old/opensubtitles.key", " \n");
    write("older/opensubtitles.key", "\ufeffkey\r\n");
    write("new/opensubtitles.key.part", "left by a crash");
    for (const auto& [before, after] : {std::pair{"own", "own"}, {"\xff", "\xff"}, {" \n", "key"}}) {
        write("new/opensubtitles.key", before);
        const bool replaced = std::string_view(before) != after;
        EXPECT_EQ(preview_previous_files(copy).api_key, replaced);
        const ImportOutcome outcome = import_previous_files(copy, {.api_key = true});
        EXPECT_EQ(outcome.api_key, replaced);
        EXPECT_EQ(outcome.failed, 0U);
        EXPECT_EQ(platform::read_file(home / "new/opensubtitles.key"), after);
    }
    EXPECT_FALSE(fs::exists(home / "new/opensubtitles.key.part"));
}

}  // namespace
}  // namespace qv::system
