#include "src/commands/player/file_commands.h"

#include <fmt/core.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <chrono>
#include <cstddef>
#include <filesystem>
#include <future>
#include <iterator>
#include <string>
#include <thread>
#include <utility>

#include "platform/files.h"
#include "src/media/commands/media_commands.h"
#include "src/media/disk_wait.h"
#include "src/media/private_media.h"
#include "src/media/services/media_services.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/fresh_process.h"
#include "tests/support/interface.h"
#include "tests/support/silent_disk.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::commands {
namespace {

TEST(FileCommands, AnswerAsInterfacesExpect) {
    const test::TemporaryFolder home;
    const test::TemporaryVariable data("QVUI_DATA_DIR", home.path().native());
    const test::TemporaryVariable trash("XDG_DATA_HOME", home.path().native());
    const test::TemporaryVariable disk_of_trash("HOME", home.path().native());
    for (const char* name : {"a.mkv", ".b.mkv", "Secret/c.mkv"}) {
        ASSERT_TRUE(platform::create_folders((home / name).parent_path()));
        ASSERT_TRUE(platform::replace_file(home / name, std::string(131'072, '\0')));
    }
    media::set_private_media({.paths = {home / "Secret"}});

    Commands commands;
    const auto media = std::make_shared<media::MediaServices>("/nonexistent");
    media->forget_copies = [](const auto&, const auto&) {};
    add_file_commands(commands, windows::new_player_state({}, false, {}), media);
    media::add_analysis_commands(commands, media);
    test::TestInterface interface(std::move(commands).modules().value());
    interface.run("globalThis.mpv = native('mpv'); globalThis.home = '" + home.path().native() + "/'");
    const std::pair<const char*, std::string> cases[] = {
        {"folderEntries(home + 'none.mkv')", "[\"" + (home / "a.mkv").native() + "\"]"},
        {"folderEntries('')", R"("Error: the file has no parent directory")"},
        {"pathsExist([home, home + 'none', ''])", "[true,false,false]"},
        {"externalTrackDirs(home + 'a.mkv')", R"({"subs":[],"audio":[]})"},
        {"releaseHash(home + 'a.mkv')", R"({"hash":"0000000000020000","size":131072})"},
        {"releaseHash(home + 'Secret/c.mkv')", R"("Error: private")"},
        {"releaseHash('https://a.example')", R"("Error: not a local file")"},
        {"trashFile('a.mkv')", R"("Error: not an absolute path")"},
        {"trashFile(home)", R"("Error: not a file")"},
        {"subtitleFontsList()", "[]"},
        {"subtitleFontAdd(home + 'a.mkv')", R"("Error: font_invalid")"},
        {"subtitleFontRemove('a/b.ttf')", R"("Error: invalid font name")"},
        {"subtitleFontsDir()", "\"" + (home / "subtitle-fonts").native() + "\""},
    };
    for (const auto& [call, expected] : cases) {
        EXPECT_EQ(interface.run("return mpv." + std::string(call)), expected) << call;
    }
    media::set_private_media({});

    // Each of them answers all the same while its disk does not.
    test::run_in_fresh_process([&] {
        using std::chrono_literals::operator""s;
        test::SilentDisk disk(home.path());
        interface.run("globalThis.film = home + 'a.mkv'; globalThis.answers = {}");
        const auto start = [&](const std::string& call) {
            interface.run(
                fmt::format("answers['{0}'] = null; mpv.{0}.catch(({{ message }}) => message)"
                            ".then((answer) => (answers['{0}'] = [answer]))",
                            call));
        };
        const auto answer_to = [&](const std::string& call) {
            return interface.run("return answers['" + call + "']");
        };
        // Returns when all calls have their answers, or time is up.
        const auto wait = [&](const auto& while_waiting) {
            const auto are_there = [&] {
                while_waiting();
                return interface.run("return Object.values(answers).every(Boolean)") == "true";
            };
            EXPECT_TRUE(test::eventually(are_there, 30s));
        };

        const std::string silence = R"(["the disk does not answer"])";
        const std::pair<std::string, std::string> silent_cases[] = {
            {"externalTrackDirs(film)", R"([{"subs":[],"audio":[]}])"},
            {"folderEntries(film)", silence},
            {"pathsExist([film])", silence},
            {"releaseHash(film)", silence},
            {"cropDetect(film)", silence},
            {"frameStepProbe(film, 0)", silence},
            {"containerTitles([film])", silence},
            {"audioTrackNumbers([film])", silence},
            {"audioDurations([film])", silence},
            {"introFind(film, film + 2)", silence},
            {"creditsFind(film, [], [])", silence},
            {"trashFile(film)", silence},
        };
        disk.fall_silent();
        for (const auto& each : silent_cases) start(each.first);
        wait([] {});
        for (const auto& [call, expected] : silent_cases) EXPECT_EQ(answer_to(call), expected) << call;

        // One that is slow has not fallen silent.
        const auto wake_briefly = [&] {
            std::this_thread::sleep_for(4s);
            disk.answer();
            disk.fall_silent();
        };
        const std::string slow_call = "audioDurations([film, film])";
        const auto began = std::chrono::steady_clock::now();
        start(slow_call);
        wait(wake_briefly);
        EXPECT_EQ(answer_to(slow_call), "[[null,null]]");
        EXPECT_GT(std::chrono::steady_clock::now() - began, media::film_disk_timeout);
        disk.answer();

        // What was refused does not happen later, and nothing calls back a move that has begun.
        ASSERT_TRUE(platform::path_exists(home / "a.mkv"));
        const auto silence_at_move = std::async(std::launch::async, [&] { disk.fall_silent_at_rename(); });
        std::this_thread::sleep_for(1s);
        start("trashFile(film)");
        wait([] {});
        EXPECT_EQ(answer_to("trashFile(film)"),
                  R"(["the disk does not answer, and may still move the file to the Recycle Bin"])");
        disk.answer();
        EXPECT_TRUE(test::eventually([&] { return !platform::path_exists(home / "a.mkv"); }));
    });
}

// From now on, whatever this thread and those that it starts read of a film takes a tenth of a second each
// time.
void slow_down_disks() {
    std::promise<int> questions;
    std::thread([given = questions.get_future()]() mutable {
        const int listener = given.get();
        for (seccomp_notif question{}; ::ioctl(listener, SECCOMP_IOCTL_NOTIF_RECV, &question) == 0;
             question = {}) {
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            seccomp_notif_resp go_on{.id = question.id, .flags = SECCOMP_USER_NOTIF_FLAG_CONTINUE};
            ::ioctl(listener, SECCOMP_IOCTL_NOTIF_SEND, &go_on);
        }
    }).detach();
    sock_filter steps[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                           BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_pread64, 0, 3),
                           BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args[2])),
                           BPF_JUMP(BPF_JMP | BPF_JGE | BPF_K, 32'768, 0, 1),
                           BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_USER_NOTIF),
                           BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
    const sock_fprog filter{std::size(steps), steps};
    ::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
    questions.set_value(static_cast<int>(
        ::syscall(SYS_seccomp, SECCOMP_SET_MODE_FILTER, SECCOMP_FILTER_FLAG_NEW_LISTENER, &filter)));
}

TEST(FileCommands, DeletingAFilmWaitsForItsPreviewOnASlowDisk) {
    test::run_in_fresh_process([] {
        const test::TemporaryFolder home;
        const test::TemporaryVariable trash("XDG_DATA_HOME", home.path().native());
        const test::TemporaryVariable disk_of_trash("HOME", home.path().native());
        const auto film = home / "film.mkv";
        test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x240:r=10:d=8,noise=alls=60:allf=t", "-c:v",
                          "mpeg4", "-q:v", "2", "-g", "900", "-sc_threshold", "1000000000", "-fs", "1500000",
                          film});

        slow_down_disks();
        const auto media = std::make_shared<media::MediaServices>(home / "cache");
        media->forget_copies = [](const auto&, const auto&) {};
        Commands commands;
        add_file_commands(commands, windows::new_player_state({}, false, {}), media);
        test::TestInterface interface(std::move(commands).modules().value());
        auto preview = std::async(std::launch::async, [&] {
            return media->storyboard().get_thumb_image(media->storyboard().request(film), 8,
                                                       media::Precision::exact);
        });
        std::this_thread::sleep_for(std::chrono::seconds(2));
        interface.run("native('mpv').trashFile('" + film.native() +
                      "').catch(({ message }) => message).then((answer) => (globalThis.answer = [answer]))");
        EXPECT_TRUE(preview.get());
        EXPECT_TRUE(test::eventually([&] { return interface.run("return globalThis.answer") != "null"; }));
        EXPECT_EQ(interface.run("return answer"), "[null]");
        EXPECT_FALSE(platform::path_exists(film));
    });
}

}  // namespace
}  // namespace qv::commands
