#include <fmt/format.h>
#include <gmock/gmock.h>

#include <future>
#include <regex>

#include "net/runtime.h"
#include "src/media/ffmpeg/capabilities.h"
#include "src/media/ffmpeg/conversion_job.h"
#include "src/media/ffmpeg/locate_ffmpeg.h"
#include "src/media/ffmpeg/prepare_slot.h"
#include "src/media/ffmpeg/source_probe.h"
#include "tests/support/eventually.h"
#include "tests/support/ffmpeg_stub.h"
#include "tests/support/film.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using test::eventually;
using test::failure_of;
using testing::ElementsAre;

struct Ffmpeg : testing::Test {
    fs::path stub(const std::string& script, const std::string& name = "stub") const {
        return test::write_ffmpeg_stub(folder / name, script);
    }
    // Like one that reads from a silent disk, it outlives being killed, as it has left its process group. It
    // ends when its file is deleted.
    fs::path immortal_stub() const {
        return stub(R"(exec perl -e '
            $| = 1;
            setpgrp(0, getpgrp(getppid));
            print "out_time_us=1\n";
            select(undef, undef, undef, 0.05) while -e $ARGV[0]' "$0")");
    }
    JobSettings settings(const fs::path& ffmpeg) const {
        fs::create_directory(folder / "out");
        return {ffmpeg, "/film", folder / "out", false, 0, 400, 100, 1000};
    }

    test::TemporaryFolder folder;
};

TEST_F(Ffmpeg, IsFoundInItsPlacesAndNeverInPath) {
    fs::create_directories(folder / "lib/ffmpeg.exe");
    fs::create_directories(folder / "ffmpeg-macos/bin");
    const test::TemporaryVariable named("QVUI_FFMPEG", folder / "lib");
    const test::TemporaryVariable libraries("MPV_LIB_DIR", folder / "lib");
    EXPECT_EQ(locate_ffmpeg_exe("/nonexistent"), std::nullopt);
    for (const char* better :
         {"lib/ffmpeg", "lib/../ffmpeg-macos/bin/ffmpeg", "lib/../ffmpeg-macos/bin/ffmpeg.exe"}) {
        const fs::path file = stub("", better);
        EXPECT_EQ(locate_ffmpeg_exe(), file);
    }
}

TEST_F(Ffmpeg, ListsWhatItCanWrite) {
    EXPECT_THAT(
        list_ffmpeg_capabilities(
            stub(R"(printf ' E = legend\n\t--\r\n E mov,mp4 text\r\n\n alone\n E ogg\r\n')"), "-muxers"),
        ElementsAre("mov", "mp4", "ogg"));
}

TEST_F(Ffmpeg, ReportsProgressByWholePercentsAndItsLastError) {
    PrepareSlot slot;
    std::vector<double> fractions;
    slot.set_progress_sink([&](double fraction) { fractions.push_back(fraction); });
    const auto run = [&](const fs::path& program) {
        return failure_of(slot.run_ffmpeg_child({program}, 100, slot.take_ticket()));
    };
    EXPECT_EQ(run(stub(R"(printf 'out_time_us=%s\n' N/A -5 25000000 25400000; echo out_time_ms=250000000)")),
              "(no failure)");
    EXPECT_THAT(fractions, ElementsAre(0, 0.25, 1));
    EXPECT_EQ(run(stub(R"(printf 'first\nsecond\r\n\n' >&2; exit 1)")), "second");
    EXPECT_EQ(run(stub("kill -9 $$")), "ffmpeg failed");
    EXPECT_THAT(run(folder / "missing"), testing::StartsWith("ffmpeg: No such file"));

    const fs::path list = folder / "a list.m3u8";
    ASSERT_OK(platform::create_file(list, "#EXTM3U"));
    const fs::path names_inputs = stub(R"(echo "$2 or ${4%/*}/part.ts" >&2; exit 1)");
    const platform::Command command{names_inputs, {"-i", "/a film", "-i", list}};
    EXPECT_EQ(failure_of(slot.run_ffmpeg_child(command, 0, slot.take_ticket())),
              "/a film or " + (folder / "part.ts").native());
}

TEST_F(Ffmpeg, TheNewestPreparationWinsInWhateverOrderTheyStart) {
    PrepareSlot slot;
    const fs::path program = stub(R"(touch "$last"; exec sleep 100)");
    const auto start = [&](PrepareTicket ticket, const char* mark) {
        return std::async(std::launch::async, [&, ticket, mark] {
            return failure_of(slot.run_ffmpeg_child({program, {folder / mark}}, 0, ticket));
        });
    };
    const PrepareTicket oldest = slot.take_ticket();
    auto older = start(slot.take_ticket(), "older");
    ASSERT_TRUE(eventually([&] { return fs::exists(folder / "older"); }));
    auto newest = start(slot.take_ticket(), "newest");
    EXPECT_EQ(older.get(), "canceled");
    EXPECT_EQ(start(oldest, "oldest").get(), "canceled");
    EXPECT_EQ(newest.wait_for(0s), std::future_status::timeout);
    slot.end_prepare_child();
    EXPECT_EQ(newest.get(), "canceled");
    EXPECT_OK(slot.run_ffmpeg_child({"/bin/true"}, 0, slot.take_ticket()));
    slot.close();
    EXPECT_EQ(start(slot.take_ticket(), "late").get(), "canceled");
}

TEST_F(Ffmpeg, ACanceledPreparationDoesNotWaitForAnFfmpegThatCannotEnd) {
    PrepareSlot slot;
    std::promise<void> started;
    slot.set_progress_sink([&](double) { started.set_value(); });
    const fs::path ffmpeg = immortal_stub();
    auto preparation = std::async(std::launch::async, [&] {
        return failure_of(slot.run_ffmpeg_child({ffmpeg}, 100, slot.take_ticket()));
    });
    ASSERT_EQ(started.get_future().wait_for(30s), std::future_status::ready);
    slot.end_prepare_child();
    EXPECT_EQ(preparation.wait_for(20s), std::future_status::ready);
    fs::remove(ffmpeg);
    EXPECT_EQ(preparation.get(), "canceled");
}

TEST_F(Ffmpeg, ARestartConvertsUpToTheNextSegmentThatExists) {
    JobSettings wanted =
        settings(stub(R"(echo "$*" >"${last%/*}/x"; mv "${last%/*}/x" "${last%/*}/seg00030.ts")"));
    wanted.h264_level = "4.1";
    wanted.video_kbps = 1000;
    wanted.gop = 96;
    wanted.audio_mode = AudioMode::automatic;
    wanted.audio_stream = 1;
    wanted.source_audio_codec = "eac3";
    wanted.source_channels = 8;
    stub("", "out/seg00040.ts");
    const auto job = std::make_shared<ConversionJob>(wanted);
    EXPECT_EQ(net::block_on(job->wait_for_segment(30, Restart::allowed)), SegmentWait::ready);
    EXPECT_EQ(
        std::regex_replace(platform::read_file(folder / "out/seg00030.ts").value(),
                           std::regex("-i [^ ]*/inputs/[^ ]*/0 "), "-i LINK "),
        fmt::format(
            "-y -hide_banner -loglevel error -nostats -nostdin -progress pipe:1 -ss 120.000 -i LINK -map "
            "0:0 "
            "-map 0:a:1? -sn -t 40.000 -vf bwdif=mode=send_frame:deint=interlaced,"
            "scale=trunc(iw/2)*2:trunc(ih/2)*2,format=nv12 -c:v libx264 -preset veryfast -profile:v high "
            "-level:v 4.1 -b:v 1000k -maxrate 1500k -bufsize 2000k -sc_threshold 0 -g 96 -force_key_frames "
            "expr:gte(t,n_forced*4) -c:a ac3 -b:a 448k -ac 6 -af {1} -f hls -hls_time 4 -hls_list_size 0 "
            "-hls_flags temp_file+independent_segments -start_number 30 -output_ts_offset 120.000 "
            "-hls_segment_filename {0}/seg%05d.ts {0}/ffmpeg.m3u8\n",
            wanted.output_dir.native(), joined_sound_filter));
    job->stop_conversion_job();
    EXPECT_FALSE(fs::exists(wanted.output_dir));
}

TEST_F(Ffmpeg, ASegmentThatAnEndedRunHasWrittenStartsNoOther) {
    const auto job = std::make_shared<ConversionJob>(settings(stub(R"(touch "${last%/*}/seg00007.ts")")),
                                                     JobLimits{.min_free_bytes = 0});
    job->start_run(7);
    ASSERT_TRUE(eventually([&] { return !job->progress().running; }));
    stub("exec sleep 100");
    for (const Restart restart : {Restart::forbidden, Restart::allowed}) {
        EXPECT_EQ(net::block_on(job->wait_for_segment(7, restart)), SegmentWait::ready);
        EXPECT_FALSE(job->progress().running);
    }
    EXPECT_EQ(net::block_on(job->wait_for_segment(8, Restart::forbidden)), SegmentWait::not_yet);
    job->stop_conversion_job();
}

TEST_F(Ffmpeg, AFailedRunStopsItsJobForGood) {
    const struct {
        std::string script;
        JobLimits limits;
        std::string failure;
    } cases[] = {
        {"exit 1", {.min_free_bytes = 0}, "encoder_failed"},
        {"while :; do echo out_time_us=0; sleep 0.05; done", {.stall_timeout = 200ms}, "stalled"},
        {"exec sleep 100", {.disk_check_interval = 0ms, .min_free_bytes = UINT64_MAX}, "no_space"},
        {R"(head -c 2000 /dev/zero >"$last"; exec sleep 100)", {.disk_check_interval = 0ms}, "no_space"},
    };
    for (const auto& row : cases) {
        const auto job = std::make_shared<ConversionJob>(settings(stub(row.script)), row.limits);
        EXPECT_EQ(net::block_on(job->wait_for_segment(0, Restart::allowed)), SegmentWait::never)
            << row.script;
        job->start_run(5);
        EXPECT_FALSE(job->progress().running);
        EXPECT_EQ(job->progress().failure, row.failure);
        job->stop_conversion_job();
    }
}

// As after a damaged time far ahead.
TEST_F(Ffmpeg, ARunWhoseClockStandsHasNotStalledWhilePicturesCome) {
    const auto job = std::make_shared<ConversionJob>(settings(stub(R"(for i in $(seq 40); do printf 'frame=%s
out_time_us=9
' $i; sleep 0.1; done)")),
                                                     JobLimits{.stall_timeout = 2s, .min_free_bytes = 0});
    job->start_run(0);
    EXPECT_TRUE(eventually([&] { return !job->progress().running; }));
    EXPECT_EQ(job->progress().failure, std::nullopt);
    job->stop_conversion_job();
}

TEST_F(Ffmpeg, ARunHasStalledTooWhenTheLastOneCannotEnd) {
    const fs::path ffmpeg = immortal_stub();
    const auto job = std::make_shared<ConversionJob>(settings(ffmpeg),
                                                     JobLimits{.stall_timeout = 2s, .min_free_bytes = 0});
    job->start_run(0);
    ASSERT_TRUE(eventually([&] { return job->progress().progressed; }));
    job->start_run(50);
    EXPECT_TRUE(eventually([&] { return job->progress().failure == "stalled"; }));
    fs::remove(ffmpeg);
    job->stop_conversion_job();
}

TEST_F(Ffmpeg, ASourceIsAsLongAsItsPictureAndACoverIsNone) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "sine=d=5", "-f", "lavfi", "-i", "testsrc2=s=64x48:r=25:d=2",
                      "-map", "0", "-map", "1", "-c:v", "mpeg4", "-c:a", "flac", folder / "film.mkv"});
    const SourceProbe probe = probe_conversion_source(folder / "film.mkv", 0).value();
    EXPECT_NEAR(probe.duration, 2, 0.01);
    EXPECT_EQ(std::tuple(probe.video_index, probe.width, probe.audio_codec, probe.audio_channels),
              std::tuple(1, 64, "flac", 1));
    EXPECT_EQ(probe_conversion_source(folder / "film.mkv", 1)->audio_codec, std::nullopt);

    test::run_ffmpeg({"-i", folder / "film.mkv", "-frames:v", "1", "-c:v", "mjpeg", "-disposition:v",
                      "attached_pic", folder / "song.flac"});
    EXPECT_EQ(failure_of(probe_conversion_source(folder / "song.flac", 0)), "no_video");
    EXPECT_EQ(failure_of(probe_conversion_source(stub(""), 0)), "unreadable");
}

// Its first and last times give the length of one part, and the others would be cut off.
TEST_F(Ffmpeg, AFilmJoinedFromPartsWithClocksOfTheirOwnHasNoKnownLength) {
    for (const std::string type : {".vob", ".ts"}) {
        const auto make = [&](const std::string& name, const std::string& seconds, const std::string& start,
                              const std::string& filter = "null") {
            test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=64x48:r=25:d=" + seconds, "-c:v", "mpeg2video",
                              "-vf", filter, "-output_ts_offset", start, folder / (name + type)});
            return platform::read_file(folder / (name + type)).value();
        };
        const std::string part = make("part", "60", "0");
        make("overflow", "60", "95420");  // 33 bits at 90 kHz last for 95,443 s
        ASSERT_OK(platform::create_file(folder / ("joined" + type), part + part));
        const std::string uneven = make("uneven", "60", "0", "noise=alls=90:allf=t:enable='lt(t,15)'");
        ASSERT_OK(platform::create_file(folder / ("two_uneven" + type), uneven + uneven));
        ASSERT_OK(platform::create_file(folder / ("short_first" + type), make("short", "6", "0") + part));
        const std::string dark_end =
            make("dark_end", "60", "0", "noise=alls=90:allf=t,drawbox=t=fill:color=black:enable='gte(t,50)'");
        const std::string plain = make("plain", "10", "0");
        ASSERT_OK(platform::create_file(folder / ("joined_dark_end" + type), plain + dark_end));
        const std::string noisy = make("noisy", "60", "0", "scale=160:120,noise=alls=90:allf=t");
        ASSERT_OK(platform::create_file(folder / ("small_first" + type), plain + noisy));
        ASSERT_OK(platform::create_file(folder / ("longer" + type), part + make("logo", "0.4", "0")));
        std::vector<long> lengths;
        for (const char* name : {"part", "overflow", "joined", "uneven", "two_uneven", "short_first",
                                 "dark_end", "joined_dark_end", "small_first", "longer"})
            lengths.push_back(std::lround(probe_conversion_source(folder / (name + type), 0)->duration));
        EXPECT_THAT(lengths, ElementsAre(60, 60, 0, 60, 0, 0, 60, 0, 0, 60)) << type;
    }
    // Here a picture is shown seconds before others that were stored ahead of it.
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=64x48:r=1:d=300", "-c:v", "libx264", "-bf", "8",
                      "-b_strategy", "0", folder / "slow.ts"});
    EXPECT_NEAR(probe_conversion_source(folder / "slow.ts", 0)->duration, 300, 1);
}

}  // namespace
}  // namespace qv::media
