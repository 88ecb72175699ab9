#include "src/home/logs/mpv_log.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "platform/environment.h"
#include "platform/files.h"
#include "src/home/logs/log_tail.h"
#include "src/home/logs/private_terms.h"
#include "tests/support/second_process.h"
#include "tests/support/temporary_folder.h"

namespace qv::home {
namespace {

class MpvLog : public testing::Test {
protected:
    MpvLog() {
        platform::set_environment("QVUI_DATA_DIR", home.path().native());
        static_cast<void>(platform::create_folders(folder()));
    }
    ~MpvLog() override { platform::remove_environment("QVUI_DATA_DIR"); }

    static std::filesystem::path folder() { return mpv_log_folder(); }
    static void write(const char* name, const std::string& text) {
        ASSERT_TRUE(platform::replace_file(folder() / name, text));
    }
    static std::string content(const char* name) {
        return platform::read_file(folder() / name).value_or("none");
    }

    test::TemporaryFolder home;
};

TEST_F(MpvLog, MasksWhatIsPrivate) {
    const std::pair<const char*, const char*> cases[] = {
        {"open HTTPS://a.example/?key=1\nplain", "open ************************\nplain"},
        {"hex://00\r\nx", "********\r\nx"},
        {"http-header-fields=A: b", "***********************"},
        {"Cookie: a=1; path=/\nok", "Cookie: ***********\nok"},
        {"a; PATH=/", "*********"},
        {"AVOption headers = 'A: b\nCookie: c\nX: y\n] '  \nhttp:/ is none",
         "AVOption headers********\n*********\n****\n] '  \nhttp:/ is none"},
        {"AVOption headers\nA: b", "AVOption headers\n****"},
    };
    for (const auto& [text, masked] : cases) {
        write("mpv.log", text);
        EXPECT_EQ(blank_mpv_log(folder()).value(), std::string_view(text).size());
        EXPECT_EQ(content("mpv.log"), masked);
    }
}

// Logs are read in pieces, and a line or a list of headers may be in two of them.
TEST_F(MpvLog, MasksLargeLogs) {
    constexpr std::size_t piece = 1024 * 1024;
    const std::string begin = std::string(piece - 25, 'a') + "\nAVOption headers";
    const std::string end = "\n] '\n" + std::string(2 * piece, 'b');
    write("mpv.log", begin + " = 'A: b\nCookie: c" + end + "http://a");
    EXPECT_TRUE(blank_mpv_log(folder()));
    EXPECT_TRUE(content("mpv.log") == begin + "********\n*********" + end + "********");
}

TEST_F(MpvLog, StartsAtItsMarker) {
    const std::string text = "http://a\nhttp://b\nKino Kino";
    const std::pair<const char*, const char*> cases[] = {
        {"+9", "http://a\n********\nKino Kino"},  {"9", "http://a\n********\nKino Kino"},
        {"9\n", "********\n********\nKino Kino"}, {"-5", "********\n********\nKino Kino"},
        {"999", "http://a\nhttp://b\nKino Kino"},
    };
    for (const auto& [marker, masked] : cases) {
        write("mpv.log", text);
        write("mpv.private-from", marker);
        EXPECT_TRUE(blank_mpv_log(folder()));
        EXPECT_EQ(content("mpv.log"), masked) << marker;
    }
    const std::string terms[] = {"Kino", "htt"};
    EXPECT_TRUE(blank_mpv_log(folder(), terms));
    EXPECT_EQ(content("mpv.log"), "http://a\nhttp://b\n**** ****");
}

// The order of one run: what an earlier one left private, this one's log, a plugin's film, the next core.
TEST_F(MpvLog, KeepsPluginFilmsPrivateOverCrashesAndCores) {
    write("mpv.log", "http://left-by-a-crash");
    write("mpv.private-from", "0");
    rotate_mpv_log();
    EXPECT_EQ(content("mpv.prev.log"), "**********************");
    EXPECT_EQ(content("mpv.private-from"), "none");

    note_mpv_log((folder() / "mpv.log").native());
    EXPECT_TRUE(is_own_mpv_log(current_mpv_log_file().get().value()));
    EXPECT_EQ(content("mpv.private-from"), "none");
    write("mpv.log", "http://mine\n");
    ASSERT_TRUE(begin_private_log());
    ASSERT_TRUE(begin_private_log());
    EXPECT_EQ(content("mpv.private-from"), "12");
    write("mpv.log", "http://mine\nhttp://theirs\n");
    EXPECT_TRUE(mark_mpv_log_private(folder()));
    EXPECT_EQ(content("mpv.log"), "http://mine\n*************\n");
    EXPECT_EQ(content("mpv.private-from"), "none");

    note_mpv_log("");
    EXPECT_FALSE(current_mpv_log_file().get());
    EXPECT_EQ(content("mpv.private-from"), "0");
    rotate_mpv_log();  // only once in a process
    EXPECT_EQ(content("mpv.log"), "http://mine\n*************\n");
}

// What a run left behind that ended while a private film played.
TEST_F(MpvLog, IsNotKeptOfAnUnfinishedPrivateFilm) {
    if (test::played_part() == "next run") {
        platform::set_environment("QVUI_DATA_DIR", platform::environment_text("QV_TEST_HOME").value());
        claim_mpv_log_folder();
        rotate_mpv_log();
        return test::say("rotated");
    }
    set_privacy_rule([](std::string_view film, platform::Links) { return film.starts_with("/secret/"); });
    hide_in_mpv_logs_if_private("/open/a.mkv");
    EXPECT_EQ(content("mpv.private-film"), "none");
    hide_in_mpv_logs_if_private("/secret/a.mkv");
    EXPECT_EQ(content("mpv.private-film"), "");
    const std::string log = "[1][v][file] Opening /secret/a.mkv\n";
    write("mpv.log", log);
    write("mpv.prev.log", "before");
    test::SecondProcess next("next run", {{"QV_TEST_HOME", home.path().native()}});
    EXPECT_EQ(next.heard(), "rotated");
    EXPECT_EQ(content("mpv.log"), "none");
    EXPECT_EQ(content("mpv.prev.log"), "before");
    EXPECT_EQ(content("mpv.private-film"), "none");

    hide_in_mpv_logs_if_private("/secret/a.mkv");
    write("mpv.log", log);
    EXPECT_TRUE(mark_mpv_log_private(folder()));
    EXPECT_EQ(content("mpv.log"), "[1][v][file] Opening**************\n");
    EXPECT_EQ(content("mpv.private-film"), "none");
    set_privacy_rule([](std::string_view, platform::Links) { return false; });
}

TEST_F(MpvLog, StaysPrivateWhileItCannotBeMasked) {
    ASSERT_TRUE(platform::create_folder(folder() / "mpv.log"));  // neither to be read nor to be written
    write("mpv.private-from", "0");
    EXPECT_FALSE(mark_mpv_log_private(folder()));
    EXPECT_EQ(content("mpv.private-from"), "0");
}

TEST_F(MpvLog, TailBeginsWithAWholeLine) {
    const std::string log = "one\ntwo\nthr\xFF\n";
    write("mpv.log", log);
    const auto file = platform::File::open(folder() / "mpv.log", platform::OpenFor::reading);
    const std::pair<std::uint64_t, const char*> cases[] = {
        {100, "one\ntwo\nthr\uFFFD\n"}, {12, "two\nthr\uFFFD\n"}, {6, "thr\uFFFD\n"}, {0, ""}};
    for (const auto& [most, text] : cases) {
        const auto tail = read_file_tail(file.value(), log.size(), most);
        ASSERT_TRUE(tail);
        EXPECT_EQ(tail->text, text) << most;
        EXPECT_EQ(tail->total, log.size());
    }
    EXPECT_EQ(read_file_tail(file.value(), 7, 2)->text, "");
}

TEST(PrivateTerms, KeepEachNameOnce) {
    for (const char* name : {" Küche ", "Küche", "  ab ", "\u2003äöü"}) register_private_term(name);
    EXPECT_EQ(private_terms(), (std::vector<std::string>{"Küche", "äöü"}));
    for (int i = 0; i < 600; ++i) register_private_term("device " + std::to_string(i));
    EXPECT_EQ(private_terms().size(), 512);
}

}  // namespace
}  // namespace qv::home
