// Where features meet. Each test runs in the first player and in a guest window at the same time.
#include <fmt/core.h>
#include <gmock/gmock.h>

#include <csignal>
#include <sstream>

#include "base/text_parsing.h"
#include "platform/program.h"
#include "src/guests/guest_folder.h"
#include "tests/app/cast_script.h"
#include "tests/app/plugin_script.h"
#include "tests/app/scripted_player.h"
#include "tests/support/cast_receiver.h"
#include "tests/support/episode.h"
#include "tests/support/eventually.h"
#include "tests/support/ffmpeg_stub.h"
#include "tests/support/process_status.h"
#include "tests/support/stand_in_service.h"
#include "tests/support/swarm.h"

namespace qv::test {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::AnyOf;
using testing::Contains;
using testing::ContainsRegex;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

using ProcessId = std::uint32_t;

// `device` is the window's own one of two Receivers.
constexpr const char* opening = R"(
    const torrents = native("torrents"), askTorrents = askerOf(torrents);
    const device = { id: "1", name: "Den", model: "", ip: `192.168.${mpv.isGuest() ? 78 : 77}.2`, port: 8009 };
    async function openTorrent(link) {
        const torrent = await askTorrents("torrentAdd", link, torrentPrefs);
        torrents.torrentKeep([torrent.info_hash], torrent.info_hash, 0);
        return torrent;
    }
    async function startCore() {
        mpv.init([["ao", "null"], ["ytdl", false], ["idle", true], ["keep-open", true], ["log-file", await mpv.mpvLogPath()]], []);
        ui.place("video", { x: 0, y: 0, width: 128, height: 96 });
    }
    async function hover(file, time, source = file) {
        mpv.previewFrame(1, file, source, time, 320, true, 200);
        const { value, error } = await once(mpv, "preview");
        return value ?? error;
    }
)";

struct Receivers {
    const CastReceiver of_first{"", 77};
    const CastReceiver of_guest{"", 78};
};

std::vector<ProcessId> children_of(ProcessId parent) {
    std::istringstream ids(
        platform::run_program({.program = "/usr/bin/pgrep", .arguments = {"-P", std::to_string(parent)}})
            .value()
            .output);
    return {std::istream_iterator<ProcessId>(ids), {}};
}

struct FeaturesTogether : ScriptedPlayer {
    FeaturesTogether() {
        for (const char* name : {"no_proxy", "NO_PROXY", "http_proxy", "all_proxy", "ALL_PROXY"}) {
            player.environment.push_back({name, std::nullopt});
        }
        player.environment.push_back({"DBUS_SESSION_BUS_ADDRESS", "unix:path=/none"});
        write_obedient_plugin(player, "one");
    }

    std::string with_tools(const std::string& script) const {
        return cast_script("castStatus") + plugin_script(server.url()) + opening + "try {" + script +
               "} catch (error) { console.log(error.message); } console.log('end');";
    }

    // Returns when the script has come to its end in both windows, which stay open. The first one does
    // `beforehand` before it opens the other. A plugin that both install at once may be refused to one of
    // them.
    void run_in_both(const std::string& script, const std::string& beforehand = "") {
        auto logged = command(
            with_tools("if (!mpv.isGuest()) {" + beforehand + "; await mpv.openWindow([]); }" + script),
            {"-c", R"(exec "$0" 2>log)", player.program});
        logged.program = "/bin/sh";
        running = start(logged);
        for (int ended = 0; ended < 2;) {
            const std::string line = running->output.next_line().value_or("both windows are gone");
            ASSERT_EQ(line, "end") << log();
            ++ended;
        }
        first = running->process.id();
        guest_folder = fs::directory_iterator(player.folder / "data/cache/guests")->path();
        guest = static_cast<ProcessId>(guests::read_guest_pid(guest_folder).value());
    }

    // A window, and whom it may rightly wait for: its children, the display and the other far ends.
    std::vector<ProcessId> with_partners(ProcessId window) const {
        std::vector<ProcessId> all;
        for (const ProcessId parent : {platform::process_id(), window}) {
            std::ranges::copy(children_of(parent), std::back_inserter(all));
        }
        std::erase(all, first);
        std::erase(all, guest);
        all.push_back(window);
        return all;
    }

    // SIGTERM closes a window as its viewer does. A busy machine, a slow disk or a sanitizer stretches the
    // work of an exit, so the limit is on the time for which nobody works at it, as when a timeout runs out.
    void end(ProcessId window, int signal = SIGTERM) const {
        constexpr auto sample_period = 10ms;
        const auto involved = with_partners(window);
        const auto is_busy = [](ProcessId process) { return ProcessStatus(process).is_busy(); };
        const auto began = std::chrono::steady_clock::now();
        const platform::Deadline deadline = 30s;
        ::kill(static_cast<pid_t>(window), signal);
        auto asleep = 0ms;
        while (!platform::wait_for_process(window, sample_period)) {
            ASSERT_FALSE(deadline.passed());
            if (std::ranges::none_of(involved, is_busy)) asleep += sample_period;
        }
        fmt::print("the exit took {} ms, {} ms of them asleep\n",
                   (std::chrono::steady_clock::now() - began) / 1ms, asleep.count());
        EXPECT_LT(asleep / 1ms, 2000) << "the exit waits for something";
    }
    void expect_two_clean_exits() {
        EXPECT_EQ(running->process.wait(), 0);
        EXPECT_THAT(log(), ContainsRegex("exit clean=true.*exit clean=true"));
    }
    void close_both() {
        end(guest);
        end(first);
        expect_two_clean_exits();
    }

    // Runs the script in a new first player. Returns its log.
    std::string start_again(const std::string& script) {
        const auto done = run(with_tools(script) + "ui.close();");
        EXPECT_EQ(done.output, "end\n") << done.errors;
        return done.errors;
    }

    // Of both windows.
    std::string log() const { return player.text_of("log"); }

    // The cache folder and the guest's folder lie in the data folder.
    template <class Condition>
    std::vector<std::string> kept_files_that(Condition condition) const {
        std::vector<std::string> found;
        for (const auto& entry : fs::recursive_directory_iterator(player.folder / "data")) {
            if (condition(entry.path())) found.push_back(entry.path());
        }
        return found;
    }

    StandInService server;
    std::optional<platform::Started> running;
    ProcessId first = 0;
    ProcessId guest = 0;
    fs::path guest_folder;
};

TEST_F(FeaturesTogether, EachWindowCastsTheSameTorrentWhileItDownloads) {
    RUN_IN_OWN_NETWORK();
    const Receivers receivers;
    make_h264_film(player.folder / "film.mkv", "4");
    const Swarm swarm(files_of(player.folder, {"film.mkv"}));
    ASSERT_NO_FATAL_FAILURE(run_in_both("const link = '" + swarm.link + R"(';
        expect(await askTorrents("torrentSetDir", `${here}/films`),
               mpv.isGuest() ? "!a window opened by another player keeps its torrents in its own folder" : null);
        const { info_hash, created } = await openTorrent(link);
        expect(created.startsWith(mpv.isGuest() ? mpv.dataDir() : `${here}/films`), true);
        cast.castConnect(device);
        cast.castLoadUrl(await ask("castServeTorrent", info_hash, 0, "film.mkv", device.ip, false), "film.mkv", 0, null);
        expect((await becomes("ended", "error")).state, "ended");
    )"));
    EXPECT_THAT(receivers.of_first.diary("played"), ElementsAre(CastReceiver::played(4, 100)));
    EXPECT_THAT(receivers.of_guest.diary("played"), ElementsAre(CastReceiver::played(4, 100)));
    close_both();
    EXPECT_FALSE(fs::exists(guest_folder));
}

TEST_F(FeaturesTogether, EachWindowFindsTheIntroInTorrentEpisodesAndInAPluginsFilms) {
    RUN_IN_OWN_NETWORK();
    server.serve_file("/1", Episode(1, 910).play(7, 40, 60).write(player.folder / "1.wav"));
    server.serve_file("/2", Episode(2, 910).play(7, 200, 60).write(player.folder / "2.wav"));
    const Swarm swarm(files_of(player.folder, {"1.wav", "2.wav"}));
    ASSERT_NO_FATAL_FAILURE(run_in_both("const link = '" + swarm.link + R"(';
        const roughly = (found) => found?.end ? [found.start, found.end].map((time) => 10 * Math.round(time / 10)) : found;
        const film = (name) => ({ plugin: "one", reference: `plugin://one/${name}`, address: `${server}/${name}` });
        const { info_hash: infoHash } = await openTorrent(link);
        const found = await Promise.all([
            askTorrents("torrentSkipFind", "intro", { infoHash, index: 0 }, [[infoHash, 1]], 910, false),
            askerOf(plugins)("skipFind", "intro", film(2), [film(1)])]);
        expect(found.map(roughly), [[40, 100], [200, 260]]);
    )",
                                        R"(await install("one"))"));
    close_both();
}

// --- A private film ---------------------------------------------------------------------------------

struct PrivateEvening : FeaturesTogether {
    // Each word of the name gives it away, however the rest is encoded.
    static bool names_the_film(std::string_view text) {
        return text.contains("Nightjar") || text.contains("tournelle");
    }
    std::vector<std::string> files_that_name_the_film() const {
        return kept_files_that([](const fs::path& path) {
            return names_the_film(path.native()) || names_the_film(platform::read_file(path).value_or(""));
        });
    }

    void spend_it() {
        receivers.emplace();
        fs::create_directory(player.folder / "secret");
        make_h264_film(player.folder / "plain.mkv", "8");
        player.write("secret/Nightjar étournelle.srt", "1\n00:00:01,000 --> 00:00:02,000\nHello\n");
        run_ffmpeg({"-i", player.folder / "plain.mkv", "-c", "copy", "-metadata", "title=Nightjar",
                    "-metadata:s:a", "title=Nightjar", player.folder / "secret/Nightjar étournelle.mkv"});
        player.write("data/opensubtitles.key", "key");
        for (const auto& change : subtitle_service.environment(player.folder / "trusted.pem")) {
            player.environment.push_back(change);
        }
        for (const char* name : {"QVUI_POSTER_LOG", "QVUI_PREVIEW_LOG", "QVUI_MPV_LOG"}) {
            player.environment.push_back({name, "1"});
        }
        run_in_both(R"(
            const film = `${here}/secret/Nightjar étournelle.mkv`, captions = film.replace("mkv", "srt");
            mpv.setPrivatePaths([`${here}/secret`], false, [], false, "");
            mpv.debugLogSet(true);
            await startCore();
            expect(await play(film), true);
            mpv.command("sub-add", [captions]);

            await mpv.thumbStart(film, 8);
            await mpv.thumbGet(film, 2, false);
            expect(await hover(film, 4), 4);

            // A busy machine may miss its 1.5 s. The log shows that the film was read either way.
            await mpv.posterFrameWide(film, 1, 0, "poster", -1).catch(() => {});
            mpv.command("screenshot-to-file", [mpv.posterFramePath(), "video"]);
            expect(await mpv.posterFromFrame("poster", film), false);

            cast.castConnect(device);
            expect(await ask("castLoad", film, 0, "Nightjar", true, null), null);
            expect((await becomes("ended", "error")).state, "ended");
            const tracks = { path: film, audio: [{ index: 0, transcode: true }], subs: [{ file: captions, index: 0 }] };
            const copy = { path: film, audio_index: 0, transcode_audio: true };
            const made = [await ask("castPrepare", copy), await ask("castPrepareTracks", { ...tracks, cap_bytes: 1e9 }),
                          await ask("castHlsPrepare", copy),
                          await ask("airplayHlsPrepare", film, { ...tracks, hevcTag: false, width: 64, height: 48, hidden: true }, 8)];
            expect(await mpv.pathsExist(made), [true, true, true, true]);
            expect((await ask("castConvertStart", [film, "hls"])).path, film);

            expect(await askerOf(native("subtitles"))("subsSearch", { path: film, text: "Nightjar" }), "!private");
        )");
    }

    std::optional<Receivers> receivers;
    StandInService subtitle_service{Scheme::https, "DNS:*.opensubtitles.com"};
};

TEST_F(PrivateEvening, LeavesTheFilmsNameInNoFile) {
    RUN_IN_OWN_NETWORK();
    ASSERT_NO_FATAL_FAILURE(spend_it());
    end(first);  // so nobody but the guest is left to delete its folder
    end(guest);
    expect_two_clean_exits();
    EXPECT_FALSE(fs::exists(guest_folder));
    EXPECT_THAT(player.text_of("data/cache/logs/mpv.log"), HasSubstr("[cplayer]"));
    EXPECT_THAT(files_that_name_the_film(), IsEmpty());
    EXPECT_THAT(log(), HasSubstr("[poster] (a private file): "));
    EXPECT_FALSE(names_the_film(log())) << log();
    EXPECT_THAT(subtitle_service.requests(), IsEmpty());
    EXPECT_THAT(receivers->of_first.diary("LOAD"), Not(Contains(testing::Truly(names_the_film))));
}

TEST_F(PrivateEvening, ThatEndsInACrashIsClearedAwayByTheNextStart) {
    RUN_IN_OWN_NETWORK();
    ASSERT_NO_FATAL_FAILURE(spend_it());
    end(first, SIGKILL);
    end(guest, SIGKILL);
    start_again(R"(
        await until(async () => await cast.castCacheSize() === 0);
        await until(async () => !(await mpv.pathsExist([")" +
                guest_folder.native() + R"("]))[0]);
        await plugins.list();  // masks what plugins left in the last log, and knows nothing of the film
        await mpv.mpvLogPath();
    )");
    EXPECT_THAT(files_that_name_the_film(), IsEmpty());
}

// --- The end in the middle of everything ------------------------------------------------------------

struct EverythingAtOnce : FeaturesTogether {
    // The windows share one seeder, so slow that whatever reads the torrent mostly waits for it. The
    // conversion takes minutes.
    void begin() {
        receivers.emplace();
        make_h264_film(player.folder / "film.mkv", "300");
        fs::copy_file(player.folder / "film.mkv", player.folder / "shared.mkv");
        swarm.emplace(files_of(player.folder, {"shared.mkv"}), 100'000);
        server.answer("/silent", http_silence);
        const auto slow_ffmpeg = write_ffmpeg_stub(player.folder / "ffmpeg", R"(
            case "$*" in *film.mkv*) set -- -readrate 3 "$@";; esac
            exec /usr/bin/ffmpeg "$@")");
        player.environment.push_back({"QVUI_FFMPEG", slow_ffmpeg});
        run_in_both("const link = '" + swarm->link + R"js(';
            await inside("one", "api.storeSet(false, 'key', 'kept')");
            inside("one", `(async () => { for (;;) await plugin.fetch("${server}/silent").catch(() => {}); })();
                           (async () => { for (;;) await api.storeSet(false, "time", "" + Date.now()); })()`);

            const [{ url }] = (await openTorrent(link)).files;
            await startCore();
            expect(await play(url), true);
            expect(await hover(`${here}/film.mkv`, 0, url), 0);
            await mpv.thumbStart(url, 300);
            (async () => { for (let time = 150; ; time = (time + 70) % 300) {
                await hover(`${here}/film.mkv`, time, url);
                await sleep(20);
            } })();

            await ask("castConvertStart", [`${here}/film.mkv`, "hls"]);
            cast.castConnect(device);
            expect(await ask("castLoadConverted", 0, null, false), null);
            await until(() => statusNow().fetches > 0, statusNow);
        )js",
                    R"(await install("one"))");
    }

    void end_and_see_no_child(ProcessId window, int signal) const {
        auto children = children_of(window);
        std::erase(children, guest);
        EXPECT_GE(children.size(), 2U) << "ffmpeg and the plugin";
        const auto threads = ProcessStatus(window).thread_names();
        EXPECT_THAT(threads, Contains("storyboard"));
        EXPECT_THAT(threads, Contains(testing::StartsWith("mpv-preview")));
        end(window, signal);
        for (const ProcessId child : children) EXPECT_TRUE(platform::wait_for_process(child, 20s));
    }

    void expect_clean_start() {
        const std::string next_log =
            start_again("const link = '" + swarm->link + "', guest = '" + guest_folder.native() + R"js(';
            expect((await plugins.list()).map(({ id, enabled, error }) => [id, enabled, error]), [["one", true, null]]);
            expect(await inside("one", "api.storeGet(false, 'key')"), "kept");
            const { files: [{ url }], created } = await openTorrent(link);
            await startCore();
            expect([created, await play(url)], [null, true]);
            await mpv.thumbStart(url, 300);
            await mpv.thumbGet(url, 0, false);
            await until(async () => await cast.castCacheSize() === 0 && !(await mpv.pathsExist([guest]))[0]);
        )js");
        const auto views = split(next_log, '\n');
        const std::vector<std::string> lines(views.begin(), views.end());
        // This network has no DHT, and the torrent's preferences ask for no uploads.
        EXPECT_THAT(lines, Each(AnyOf(Not(ContainsRegex("WARN|ERROR")),
                                      ContainsRegex("in bootstrap|uploading disabled"))));
        const auto is_half_made = [](const fs::path& path) {
            return path.extension() == ".new" || path.extension() == ".part" ||
                   path.filename().native().starts_with("conv-");
        };
        EXPECT_THAT(kept_files_that(is_half_made), IsEmpty());
    }

    std::optional<Receivers> receivers;
    std::optional<Swarm> swarm;
};

TEST_F(EverythingAtOnce, EndsWhenTheWindowIsClosed) {
    RUN_IN_OWN_NETWORK();
    ASSERT_NO_FATAL_FAILURE(begin());
    end_and_see_no_child(guest, SIGTERM);
    end_and_see_no_child(first, SIGTERM);
    expect_two_clean_exits();
    EXPECT_TRUE(eventually([&] {
        return !receivers->of_first.diary("STOP").empty() && !receivers->of_guest.diary("STOP").empty();
    }));
    expect_clean_start();
}

TEST_F(EverythingAtOnce, EndsWhenThePlayerIsKilled) {
    RUN_IN_OWN_NETWORK();
    ASSERT_NO_FATAL_FAILURE(begin());
    end_and_see_no_child(first, SIGKILL);
    end_and_see_no_child(guest, SIGKILL);
    expect_clean_start();
}

}  // namespace
}  // namespace qv::test
