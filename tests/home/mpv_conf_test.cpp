#include "src/home/mpv_conf.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "platform/files.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::home {
namespace {

class MpvConfFile : public testing::Test {
protected:
    void write(const std::string& text) {
        ASSERT_TRUE(platform::create_folders(file.parent_path()));
        ASSERT_TRUE(platform::replace_file(file, text));
    }
    std::string content() const { return platform::read_file(file).value_or("none"); }

    test::TemporaryFolder home;
    test::TemporaryVariable data{"QVUI_DATA_DIR", home.path().native()};
    std::filesystem::path file = home / "config/mpv.conf";
};

TEST_F(MpvConfFile, IsMadeWithCommentsAlone) {
    const auto conf = read_mpv_conf().value();
    EXPECT_EQ(conf.file, file);
    EXPECT_TRUE(conf.options.empty());
    EXPECT_TRUE(content().starts_with("# Quorvane — low-level mpv options.\r\n#"));
    EXPECT_TRUE(content().ends_with("#hwdec=no\r\n"));
    ASSERT_TRUE(set_mpv_conf_key("volume", "80"));
    EXPECT_TRUE(content().ends_with("\n#hwdec=no\nvolume=80\n"));
    EXPECT_EQ(content().find('\r'), std::string::npos);
}

TEST_F(MpvConfFile, IsReadAsMpvWouldReadIt) {
    write(
        "\ufeff\u00a0hwdec = 'no' \r\nglsl=\"a b\"\n #x=1\nwid=5\n=3\nplain\nsub=\nhwdec=a=b\nvolume=40 # "
        "quiet\n"
        "color=#fff\nno-osc # none\ntwo words\nprofile=gpu-hq,mine\n[night]\nbrightness=-20\n[mine]\nfs\n"
        "[default] # for all\naf=x=\"f=2\"\n--vf=\"a\" # x\nid=%7%\"a\" # b\ntitle=\"film #1\"\t# x\nvo=gpu" +
        std::string(1, '\0'));
    const std::vector<std::pair<std::string, std::string>> expected = {
        {"hwdec", "no"},     {"glsl", "a b"},   {"plain", "yes"},    {"sub", ""},           {"hwdec", "a=b"},
        {"volume", "40"},    {"color", "#fff"}, {"osc", "no"},       {"profile", "gpu-hq"}, {"fs", "yes"},
        {"af", "x=\"f=2\""}, {"vf", "a"},       {"id", "\"a\" # b"}, {"title", "film #1"}};
    EXPECT_EQ(read_mpv_conf().value().options, expected);
    for (const char* value : {"film #2", "%F #%n", "film # 2", "the \"film\" # 2", "it's # 2"}) {
        ASSERT_TRUE(set_mpv_conf_key("title", value));
        EXPECT_EQ(read_mpv_conf().value().options.back().second, value);
    }
    EXPECT_FALSE(set_mpv_conf_key("title", "it's the \"film\" # 2"));
    write("name=\xff");
    EXPECT_FALSE(read_mpv_conf());
    EXPECT_FALSE(set_mpv_conf_key("a", "1"));
    EXPECT_EQ(content(), "name=\xff");
}

TEST_F(MpvConfFile, ChangesOneOption) {
    struct Case {
        const char* key;
        std::optional<std::string> value;
        const char* after;
    };
    const Case cases[] = {
        {"hwdec", "auto", "hwdec=no\n#hwdec=x\nhwdec=auto\nvo=gpu\n"},
        {"hwdec", std::nullopt, "#hwdec=no\n#hwdec=x\n# hwdec = no\nvo=gpu\n"},
        {"Hwdec", " a ", "hwdec=no\n#hwdec=x\n hwdec = no\nvo=gpu\nHwdec= a \n"},
        {"Hwdec", std::nullopt, "hwdec=no\n#hwdec=x\n hwdec = no\nvo=gpu\n"},
    };
    for (const auto& [key, value, after] : cases) {
        write("hwdec=no\r\n#hwdec=x\r\n hwdec = no\r\nvo=gpu");
        ASSERT_TRUE(set_mpv_conf_key(key, value));
        EXPECT_EQ(content(), after);
    }
    write("fs\n[night]\nvolume=10\n");  // and nothing of a profile
    ASSERT_TRUE(set_mpv_conf_key("fs", "no") && set_mpv_conf_key("volume", "50"));
    EXPECT_EQ(content(), "fs=no\nvolume=50\n[night]\nvolume=10\n");
}

TEST_F(MpvConfFile, StaysAsItIsWhereWhatWasReadIsSetAgain) {
    const std::string text = "title='\"Film\"'\nosd-msg1=\" a \"\nvolume=80 # quiet\n";
    write(text);
    const MpvConf conf = read_mpv_conf().value();
    for (const auto& [key, value] : conf.options) EXPECT_TRUE(set_mpv_conf_key(key, value));
    EXPECT_EQ(content(), text);
}

TEST_F(MpvConfFile, TakesNoSecondLine) {
    write("a=1\r\n");
    const std::string bad[] = {"x\nscript=/tmp/x.lua", "x\rb=2", std::string("x\0", 2)};
    for (const std::string& text : bad) {
        EXPECT_FALSE(set_mpv_conf_key("a", text));
        EXPECT_FALSE(set_mpv_conf_key(text, "1"));
        EXPECT_FALSE(set_mpv_conf_key(text, std::nullopt));
    }
    EXPECT_EQ(content(), "a=1\r\n");
}

TEST_F(MpvConfFile, TakesNoNameThatItWouldReadAsAnother) {
    write("a=1\n");
    for (const char* name : {"", "a=b", "#a", " a", "a\t", "[a]"})
        EXPECT_FALSE(set_mpv_conf_key(name, "2")) << name;
    EXPECT_EQ(content(), "a=1\n");
}

TEST_F(MpvConfFile, KeepsChangesThatComeAtTheSameTime) {
    write("");
    {
        std::vector<std::jthread> windows;
        for (int i = 0; i < 4; ++i) {
            windows.emplace_back([name = "a" + std::to_string(i)] {
                for (int round = 0; round < 2; ++round)  // on a slow disk more would not wait for their turn
                    EXPECT_TRUE(set_mpv_conf_key(name + std::to_string(round), "1"));
            });
        }
    }
    EXPECT_EQ(read_mpv_conf().value().options.size(), 8U);
}

TEST_F(MpvConfFile, MayBeALink) {
    const auto elsewhere = home / "dotfiles.conf";
    ASSERT_TRUE(platform::replace_file(elsewhere, "a=1\n"));
    ASSERT_TRUE(platform::create_folders(file.parent_path()));
    std::filesystem::create_symlink(elsewhere, file);
    ASSERT_TRUE(set_mpv_conf_key("a", "2"));
    EXPECT_EQ(platform::read_file(elsewhere), "a=2\n");

    std::filesystem::remove(elsewhere);  // as on a disk that is not there now
    EXPECT_TRUE(read_mpv_conf());
    EXPECT_FALSE(set_mpv_conf_key("a", "3"));
    EXPECT_TRUE(std::filesystem::is_symlink(file));
}

}  // namespace
}  // namespace qv::home
