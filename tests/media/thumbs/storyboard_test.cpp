#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>

#include <future>

#include "src/media/thumbs/cell_pacer.h"
#include "tests/media/media_fixture.h"
#include "tests/support/eventually.h"
#include "tests/support/fresh_process.h"
#include "tests/support/silent_disk.h"
#include "tests/support/silent_server.h"

namespace qv::media {
namespace {

using namespace std::chrono_literals;
using test::eventually;
using test::failure_of;
using testing::IsEmpty;
using testing::SizeIs;

// As on a damaged disk: whatever this thread, or one that it starts, reads from there on fails.
void damage_files_from(std::uint32_t offset) {
    std::array steps{sock_filter BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                     sock_filter BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_pread64, 0, 3),
                     sock_filter BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args[3])),
                     sock_filter BPF_JUMP(BPF_JMP | BPF_JGE | BPF_K, offset, 0, 1),
                     sock_filter BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EIO),
                     sock_filter BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
    const sock_fprog filter{steps.size(), steps.data()};
    ASSERT_EQ(::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
    ASSERT_EQ(::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter), 0);
}

class Storyboards : public MediaFixture {
protected:
    Result<Picture> hover(const std::string& source, double position, Precision precision = Precision::grid) {
        return board.get_thumb_image(board.request(source), position, precision);
    }

    // Its thread makes no cell.
    void start_stopped(const std::string& source) {
        auto request = board.request(source);
        board.stop_thread();
        ASSERT_OK(board.start(std::move(request), 4));
    }

    Storyboard& board = media.storyboard();
    const std::string path = film();
};

TEST(StoryboardGrid, FollowsTheDuration) {
    for (const auto& [duration, spacing, cells] : {std::tuple{30.0, 0.25, 120U},
                                                   {2400, 10, 240},
                                                   {7200, 10, 720},
                                                   {20'000, 20, 1000},
                                                   {0, 0.25, 1},
                                                   {-5, 0.25, 1},
                                                   {NAN, 0.25, 1}}) {
        EXPECT_EQ(storyboard_spacing(duration), spacing);
        EXPECT_EQ(storyboard_cell_count(duration, spacing), cells);
    }
}

TEST(CellPacers, RestByThePowerSourceAndSaveEverMoreRarely) {
    const CellPacer::Clock::time_point zero;
    bool on_battery = false;
    CellPacer pacer(zero, [&] { return on_battery; });
    EXPECT_EQ(pacer.pause_after(zero, zero + 90ms), 30ms);
    on_battery = true;
    EXPECT_EQ(pacer.pause_after(zero, zero + 9s), 120ms);
    EXPECT_EQ(pacer.pause_after(zero + 11s, zero + 11'090ms), 180ms);
    EXPECT_EQ(pacer.pause_after(zero + 12s, zero + 12s), 5ms);
    std::vector<int> saves;
    for (int second = 0; second < 200; ++second) {
        if (pacer.take_due_save(zero + second * 1s)) saves.push_back(second);
    }
    EXPECT_EQ(saves, (std::vector{15, 45, 105, 165}));
}

TEST_F(Storyboards, AreMadeSavedAndLoadedAgain) {
    ASSERT_OK(board.start(board.request(path), 4));
    const auto file = *media.thumbs.thumb_file_path(path);
    ASSERT_TRUE(eventually([&] { return platform::path_exists(file); }));
    const ThumbFile made = board.snapshot();
    EXPECT_THAT(made.cells, SizeIs(16));
    for (const auto& [position, index] : {std::pair{0.62, 2U}, {0.63, 3}, {-1, 0}, {1e300, 15}}) {
        const Picture cell = hover(path, position).value();
        EXPECT_EQ(cell.time, index);
        EXPECT_EQ(cell.jpeg, made.cells.at(index).jpeg);
    }
    EXPECT_NEAR(hover(path, 1.25, Precision::exact).value().time, 1.3, 1e-6);

    board.stop(path);
    EXPECT_EQ(board.cells_made(), 0U);
    start_stopped(path);
    EXPECT_EQ(board.snapshot(), made);
    EXPECT_EQ(media.poster_maker.capture_poster_frame({"id", path, 2}).value().jpeg, made.cells.at(8).jpeg);
    EXPECT_THAT(cached(CacheKind::posters), IsEmpty());
}

TEST_F(Storyboards, AreSavedAgainWhenTheirFilmIsStartedAfterTheyWereForgotten) {
    for (const std::string& source : {path, "file://" + path}) {
        for (int start = 0; start < 2; ++start) {
            ASSERT_OK(board.start(board.request(source), 4));
            EXPECT_TRUE(eventually([&] { return !cached(CacheKind::thumbs).empty(); })) << source;
            media.forget_cached_thumbs_and_fingerprints(source);
            EXPECT_THAT(cached(CacheKind::thumbs), IsEmpty());
        }
    }
}

TEST_F(Storyboards, AreMadeAnewForAFilmThatWasTakenForShorter) {
    ASSERT_OK(board.start(board.request(path), 0));
    ASSERT_TRUE(eventually([&] { return !cached(CacheKind::thumbs).empty(); }));
    ASSERT_OK(board.start(board.request(path), 7200));
    EXPECT_EQ(board.snapshot().spacing, 10);
    EXPECT_EQ(hover(path, 700).value().time, 70);
}

TEST_F(Storyboards, UnsavedCellsAreSavedOnlyWhenAnotherFilmFollows) {
    const std::vector<std::function<void()>> losses{
        [&] { board.stop(path); }, [&] { board.cancel_thumb_work_for(folder.path()); },
        [&] { media.forget_under(folder.path()); }, [&] { set_private_media({.all = true}); }};
    const auto hover_and_move_on = [&](const std::function<void()>& meanwhile) {
        set_private_media({});
        start_stopped(path);
        ASSERT_OK(hover(path, 1));
        meanwhile();
        EXPECT_EQ(failure_of(hover("/gone.mkv", 1)), "open: No such file or directory");
    };
    for (const auto& loss : losses) hover_and_move_on(loss);
    EXPECT_THAT(cached(CacheKind::thumbs), IsEmpty());

    hover_and_move_on([&] { board.cancel_thumb_work_for(folder / "film"); });
    EXPECT_THAT(ThumbCache::read(*media.thumbs.thumb_file_path(path)).value().cells, SizeIs(1));
}

TEST_F(Storyboards, AForgetBeatsAStartThatStillWaitsForItsTurn) {
    auto request = board.request(path);
    board.stop_thread();
    media.forget_cached_thumbs_and_fingerprints(path);
    ASSERT_OK(board.start(std::move(request), 4));
    ASSERT_OK(hover(path, 1));
    EXPECT_FALSE(hover("/gone.mkv", 1));
    EXPECT_THAT(cached(CacheKind::thumbs), IsEmpty());
}

TEST_F(Storyboards, AreDecodedAtLowPriorityEvenAfterARequestOpenedTheFilm) {
    const int own = ::getpriority(PRIO_PROCESS, 0);
    if (own == PRIO_MAX - 1) GTEST_SKIP() << "there is no lower priority";
    const auto low_priority_threads = [own] {
        return std::ranges::count_if(
            platform::list_folder("/proc/self/task").value(), [own](const auto& task) {
                return ::getpriority(PRIO_PROCESS, static_cast<id_t>(std::stoi(task.name()))) > own;
            });
    };
    const auto of_pools = low_priority_threads();  // which a storyboard before this one has started
    ASSERT_OK(hover(path, 1));
    EXPECT_LE(low_priority_threads(), of_pools);
    ASSERT_OK(board.start(board.request(path), 4));
    ASSERT_TRUE(eventually([&] { return board.cells_made() == 16; }));
    EXPECT_GE(low_priority_threads(), 3);  // the decoder's
}

TEST_F(Storyboards, AReplacedFilmGetsNewCells) {
    start_stopped(path);
    const Bytes before = hover(path, 1).value().jpeg;
    std::filesystem::rename(film("other.mkv", "96x48"), path);
    start_stopped(path);
    EXPECT_NE(hover(path, 1).value().jpeg, before);

    board.stop_thread();  // closes the film
    std::filesystem::rename(film("other.mkv"), path);
    EXPECT_TRUE(eventually([&] { return hover(path, 1, Precision::exact) && board.cells_made() == 0; }));
}

// What is open keeps a disk from being ejected.
TEST_F(Storyboards, CloseTheirFilmWhenNobodyNeedsIt) {
    test::run_in_fresh_process([this] {
        const std::string removable = film("stick/a.mkv");
        const auto is_open = [&] {
            return std::ranges::any_of(platform::list_folder("/proc/self/fd").value(), [&](const auto& file) {
                std::error_code closed;
                return std::filesystem::read_symlink(file.path, closed) == removable;
            });
        };
        ASSERT_OK(board.start(board.request(removable), 4));
        ASSERT_TRUE(eventually([&] { return board.cells_made() == 16; }));
        EXPECT_TRUE(is_open());
        EXPECT_TRUE(eventually([&] { return !is_open(); }));
        ASSERT_OK(hover(removable, 1, Precision::exact));
        EXPECT_TRUE(is_open());
        board.stop_thread();
        EXPECT_TRUE(eventually([&] { return !is_open(); }, 5s));

        test::SilentDisk stick(folder / "stick");
        ASSERT_OK(hover(removable, 1, Precision::exact));
        stick.fall_silent();
        board.stop_thread();
        std::this_thread::sleep_for(500ms);  // so that it is being closed
        const auto began = platform::Clock::now();
        EXPECT_OK(hover(path, 1, Precision::exact));
        EXPECT_LT(platform::Clock::now() - began, 5s);
    });
}

TEST_F(Storyboards, LackWhatCouldNotBeReadUntilItCan) {
    test::run_in_fresh_process([this] {
        const auto make = [&](const std::string& source) {
            EXPECT_OK(board.start(board.request(source), 4));
            const auto file = *media.thumbs.thumb_file_path(source);
            EXPECT_TRUE(eventually([&] { return platform::path_exists(file); }));
            return board.snapshot().cells;
        };
        // The one has its index at the end, the other at the beginning.
        for (const std::string name : {"big.mkv", "big.mp4"}) {
            const std::string big = render(name, "testsrc2=r=10:d=4:s=320x240,noise=alls=60:allf=t",
                                           {"-c:v", "mpeg4", "-q:v", "2", "-g", "10", "-sc_threshold",
                                            "1000000000", "-movflags", "faststart"});
            const auto whole = make(big);
            ASSERT_THAT(whole, SizeIs(16));
            media.forget_cached_thumbs_and_fingerprints(big);
            board.stop(big);
            std::thread([&] {
                damage_files_from(static_cast<std::uint32_t>(std::filesystem::file_size(big) / 2));
                const auto readable = make(big);
                EXPECT_GE(readable.size(), 4U);
                EXPECT_LE(readable.size(), 12U);
                for (const auto& [index, cell] : readable) EXPECT_EQ(cell, whole.at(index)) << name << index;
            }).join();
            for (const auto& [index, cell] : whole)
                EXPECT_EQ(hover(big, index * 0.25).value().jpeg, cell.jpeg) << name << index;
        }

        std::filesystem::resize_file(path, std::filesystem::file_size(path) / 2);
        EXPECT_THAT(make(path), SizeIs(16));  // it only ends earlier than it says
    });
}

TEST_F(Storyboards, RequestsTakeEffectInTheirOrder) {
    auto start = board.request(path);
    auto cell = std::async(std::launch::async, [&, request = board.request(path)]() mutable {
        return board.get_thumb_image(std::move(request), 1, Precision::grid);
    });
    EXPECT_EQ(cell.wait_for(50ms), std::future_status::timeout);
    ASSERT_OK(board.start(std::move(start), 4));
    EXPECT_EQ(cell.get().value().time, 4);  // 0 by the spacing before any start
}

TEST_F(Storyboards, OnlyHdrHasPqLayers) {
    const std::string hdr =
        render("hdr.mkv", "testsrc2=s=64x48:d=1", {"-c:v", "ffv1", "-color_trc", "smpte2084"});
    for (const Precision precision : {Precision::grid, Precision::exact}) {
        EXPECT_EQ(failure_of(board.decode_thumb_cell(board.request(path), 0, precision)), "not an HDR file");
        EXPECT_FALSE(board.has_pq_layers(path));
        EXPECT_OK(board.decode_thumb_cell(board.request(hdr), 0, precision));
        EXPECT_TRUE(board.has_pq_layers(hdr));
    }
}

TEST_F(Storyboards, ASilentServerHoldsUpNoOtherFilm) {
    const test::SilentServer server;
    ASSERT_OK(board.start(board.request(server.url("/film.mkv")), 100));
    ASSERT_TRUE(eventually([&] { return server.has_client(); }));
    EXPECT_EQ(media.forget_under("/"), 0U);
    board.cancel_thumb_work_for(folder.path());
    auto between = board.request(path);
    const auto back_again = board.request(server.url("/film.mkv"));
    EXPECT_OK(board.get_thumb_image(std::move(between), 1, Precision::grid));
}

TEST_F(Storyboards, ARequestForALinkSaysWhenAnotherFilmTakesItsPlace) {
    const test::SilentServer server;
    auto overtaken =
        std::async(std::launch::async, [&, request = board.request(server.url("/film.mkv"))]() mutable {
            return board.get_thumb_image(std::move(request), 0, Precision::grid);
        });
    ASSERT_TRUE(eventually([&] { return server.has_client(); }));
    const auto next = board.request(path);
    EXPECT_EQ(failure_of(overtaken.get()), "another film is wanted by now");
}

TEST_F(Storyboards, AFilmOnASilentDiskHoldsUpOthersForSecondsOnly) {
    test::run_in_fresh_process([this] {
        const std::string silent = write("share/a.mkv", "a");
        test::SilentDisk share(folder / "share");
        share.fall_silent();
        auto start = std::async(std::launch::async, [&, request = board.request(silent)]() mutable {
            return board.start(std::move(request), 100);
        });
        EXPECT_OK(hover(path, 1));
        EXPECT_EQ(failure_of(start.get()), "the disk does not answer");
    });
}

TEST_F(Storyboards, TheCurrentFilmsDiskMayFallSilentToo) {
    test::run_in_fresh_process([this] {
        const std::string silent = film("share/a.mkv");
        test::SilentDisk share(folder / "share");
        start_stopped(silent);
        ASSERT_OK(hover(silent, 1));  // it is open now, and the next film closes it
        share.fall_silent();
        auto start = std::async(std::launch::async, [&, request = board.request(silent)]() mutable {
            return board.start(std::move(request), 4);
        });
        auto other = std::async(std::launch::async, [&] { return hover(path, 1); });
        EXPECT_EQ(other.wait_for(std::chrono::seconds(30)), std::future_status::ready);
        share.answer();
        EXPECT_EQ(failure_of(start.get()), "the disk does not answer");
    });
}

// The storyboard that reads there is left behind.
TEST_F(Storyboards, ADiskThatFallsSilentWhileAFilmIsReadKeepsOthersWaitingForSecondsOnly) {
    test::run_in_fresh_process([this] {
        const std::string silent = film("share/a.mkv");
        const std::string third = film("b.mkv");
        test::SilentDisk share(folder / "share");
        start_stopped(silent);
        share.fall_silent();
        auto cell = std::async(std::launch::async, [&] { return hover(silent, 1); });
        std::this_thread::sleep_for(500ms);  // so that it reads the film
        auto start = std::async(std::launch::async, [&, request = board.request(path)]() mutable {
            return media.start_storyboard(board, std::move(request), 4);
        });
        auto late = board.request(third);
        EXPECT_EQ(failure_of(hover(path, 1)), "a disk does not answer");
        EXPECT_OK(start.get());
        Storyboard& next = media.storyboard_for(path);
        EXPECT_EQ(next.get_thumb_image(next.request(path), 1, Precision::grid).value().time, 4);
        EXPECT_EQ(&media.storyboard_for(silent), &next);
        share.answer();
        EXPECT_OK(cell.get());
        EXPECT_OK(next.get_thumb_image(next.request(third), 1, Precision::grid));
        EXPECT_OK(media.start_storyboard(board, std::move(late), 4));
        EXPECT_TRUE(eventually([&] { return next.cells_made() == 16; }));
    });
}

TEST_F(Storyboards, AStopIsObeyedByAStartThatWaitsForAnotherFilmsSilentDisk) {
    test::run_in_fresh_process([this] {
        const std::string silent = film("share/a.mkv");
        test::SilentDisk share(folder / "share");
        start_stopped(silent);
        share.fall_silent();
        auto cell = std::async(std::launch::async, [&] { return hover(silent, 1); });
        std::this_thread::sleep_for(500ms);  // so that it reads the film
        const auto start = [&] {
            return std::async(std::launch::async, [&, request = board.request(path)]() mutable {
                return media.start_storyboard(board, std::move(request), 4);
            });
        };
        auto stopped = start();
        media.stop_storyboard();
        EXPECT_EQ(failure_of(stopped.get()), "a disk does not answer");
        EXPECT_EQ(media.storyboard_for(path).cells_made(), 0U);
        share.answer();
        EXPECT_OK(cell.get());
    });
}

// Nobody starts it anew.
TEST_F(Storyboards, AFilmKeepsItsStoryboardWhileItsDiskIsSilent) {
    test::run_in_fresh_process([this] {
        const std::string silent = film("share/a.mkv");
        test::SilentDisk share(folder / "share");
        start_stopped(silent);
        share.fall_silent();
        auto cell = std::async(std::launch::async, [&] { return hover(silent, 1); });
        ASSERT_TRUE(eventually([&] { return board.is_stuck(); }));
        Storyboard& same = media.storyboard_for(silent);
        EXPECT_EQ(failure_of(same.get_thumb_image(same.request(silent), 1, Precision::grid)),
                  "a disk does not answer");
        share.answer();
        EXPECT_OK(cell.get());
        EXPECT_EQ(same.get_thumb_image(same.request(silent), 1, Precision::grid).value().time, 4);
        EXPECT_EQ(&media.storyboard_for(path), &same);
    });
}

TEST_F(Storyboards, AStopEndsTheReadOfTheCellInTheMaking) {
    const test::SilentServer server;
    ASSERT_OK(board.start(board.request(server.url("/film.mkv")), 100));
    ASSERT_TRUE(eventually([&] { return server.has_client(); }));
    board.stop_thread();
    EXPECT_EQ(board.cells_made(), 0U);  // waits for that cell
}

}  // namespace
}  // namespace qv::media
