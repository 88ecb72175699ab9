#include "src/media/private_media.h"

#include <gtest/gtest.h>

#include <fmt/format.h>
#include <poll.h>
#include <sys/inotify.h>
#include <sys/stat.h>

#include "host/storage_file.h"
#include "platform/descriptor.h"
#include "src/media/history_settings.h"
#include "src/media/indirect_sources.h"
#include "src/media/media_source.h"
#include "tests/support/eventually.h"
#include "tests/support/fresh_process.h"
#include "tests/support/silent_disk.h"
#include "tests/support/temporary_folder.h"

namespace qv::media {
namespace {

const std::string hash = "0123456789abcdefABCDEF0123456789abcdef01";

TEST(MediaSource, IsWhatItsTextLooksLike) {
    using enum MediaSourceKind;
    const std::pair<std::string, MediaSourceKind> cases[] = {
        {"  Magnet:?xt=1", torrent},
        {"TORRENT:" + hash, torrent},
        {"http://127.0.0.1:8080/t/" + hash + "/3", torrent},
        {"HTTPS://127.0.0.1:8080/t/" + hash + "/3/film.mkv", torrent},
        {"http://127.0.0.1:8080/t/" + hash.substr(1) + "/3", link},
        {"http://127.0.0.1:8080/t/" + hash + "/", link},
        {"http://127.0.0.1:8080/t/" + hash + "/3x", link},
        {"http://127.0.0.1:8080/" + hash + "/3", link},
        {"http://127.0.0.1:/t/" + hash + "/3", link},
        {R"(C:\Films\a.mkv)", local},
        {"c:/films/a.mkv", local},
        {R"(\\server\share\a.mkv)", local},
        {"/home/a.mkv", local},
        {"FILE:///C:/a.mkv", local},
        {"C:", link},
        {"c:a.mkv", link},
        {"https://example.org/a", link},
        {"abc", other},
        {"1http:x", other},
        {"a b:c", other},
        {"\u00a0 ", other},
        {"", other},
    };
    for (const auto& [text, kind] : cases) EXPECT_EQ(classify_media_source(text), kind) << text;
}

TEST(MediaSource, LiesInFoldersWhateverTheirSpelling) {
    EXPECT_TRUE(path_is_under_folder(R"(D:\Films\A.mkv)", "d:/films//"));
    EXPECT_TRUE(path_is_under_folder("/ÉTÉ/a", "/été"));
    EXPECT_TRUE(path_is_under_folder(R"(D:\Films)", R"(D:\Films\)"));
    EXPECT_FALSE(path_is_under_folder(R"(D:\Filmsx\a.mkv)", R"(D:\Films)"));
    for (const char* folder : {"/films/caf\xe9", "/FILMS/caf\xef\xbf\xbd"})
        EXPECT_TRUE(path_is_under_folder("/Films/caf\xe9/a.mkv", folder)) << folder;
    EXPECT_FALSE(path_is_under_folder("/films/caf\xe9/a.mkv", "/films/caf\xe8"));
    for (const char* nothing : {"", "/", "\\", "//"}) EXPECT_FALSE(path_is_under_folder("/a", nothing));
}

// The names of cache files depend on it.
TEST(MediaSource, HasTheSameKeyInEveryRun) {
    EXPECT_EQ(fmt::format("{:016x}", stable_str_hash("abc")), "ef09e0f4895a251d");
}

TEST(PrivateMedia, FollowsTheViewersLists) {
    const PrivateMediaList excluding{.paths = {"/films/secret", "https://example.org/"}};
    const PrivateMediaList allowing{.paths = {R"(D:\Media\Own)"}, .allowed = {"  ", R"(D:\Media)"}};
    PrivateMediaList with_links = allowing;
    with_links.links = true;
    PrivateMediaList with_torrents = allowing;
    with_torrents.torrent_root = "d:/media/torrents";
    const PrivateMediaList whole_machine{.paths = {"/own"}, .allowed = {" / "}};
    const PrivateMediaList everything{.all = true};
    const PrivateMediaList hidden_link{.paths = {"https://ada:pass@example.org/films"}};
    const PrivateMediaList hidden_torrents{.paths = {"/films"}, .torrent_root = "/films/torrents"};
    const PrivateMediaList hidden_torrent{.paths = {"torrent:" + std::string(40, 'a') + "/"}};
    const std::string torrent = "http://127.0.0.1:9/t/" + std::string(40, 'a') + "/0";

    const struct {
        const PrivateMediaList& list;
        std::string source;
        bool is_private;
    } cases[] = {
        {excluding, "/films/secret/a.mkv", true},
        {excluding, "/films/a.mkv", false},
        {excluding, "HTTPS://example.org/a", true},
        {excluding, "https://ada:pass@example.org/a", true},
        {excluding, "https://ada:pass@example.com/a", false},
        {excluding, "ytdl://https://example.org/a", true},
        {hidden_link, "https://example.org/films/a", true},
        {hidden_link, "https://example.org/films?token=1", true},
        {hidden_link, "https://example.org/films2?token=1", false},
        {excluding, "magnet:?xt=1", false},
        {excluding, "", false},
        {excluding, torrent, false},
        {hidden_torrents, torrent, true},
        {hidden_torrent, torrent, true},
        {allowing, R"(D:\Media\a.mkv)", false},
        {allowing, R"(D:\Media\own\a.mkv)", true},
        {allowing, R"(E:\a.mkv)", true},
        {allowing, R"(D:\Media\..\x.mkv)", true},
        {allowing, "file:///D:/Media/a.mkv", true},
        {allowing, "https://example.org/a", true},
        {allowing, "magnet:?xt=1", true},
        {allowing, "abc", true},
        {with_links, "https://example.org/a", false},
        {with_torrents, "magnet:?xt=1", false},
        {whole_machine, "/films/a.mkv", false},
        {whole_machine, "/films/./a.mkv", true},
        {whole_machine, "/own/a.mkv", true},
        {everything, "", true},
        {{.allowed = {" "}}, "abc", false},
    };
    for (const auto& [list, source, is_private] : cases) {
        EXPECT_EQ(source_matches_private_list(source, list), is_private) << source;
        const bool placeless_torrent = &list == &allowing && source.starts_with("magnet:");
        EXPECT_EQ(source_is_private_in(source, list), is_private && !placeless_torrent) << source;
    }
    PrivateMediaList named = allowing;
    named.paths = {"torrent:abc"};
    EXPECT_TRUE(source_is_private_in("torrent:abc/1", named));

    EXPECT_FALSE(is_private_media("/films/secret/a.mkv"));
    set_private_media(excluding);
    EXPECT_TRUE(is_private_media("/films/secret/a.mkv"));
    set_private_media({});
}

TEST(PrivateMedia, ATorrentsFilmHasTwoNames) {
    const std::string hidden(40, 'a');
    const std::string folder = "/torrents/Show [" + hidden + "]";
    set_torrent_names([&](const std::vector<std::string>& names) -> std::vector<std::string> {
        if (path_is_under_any_folder(folder, names)) return {"torrent:" + hidden};
        if (path_is_under_any_folder("torrent:" + hidden, names)) return {folder};
        return {};
    });
    const std::string other = "/torrents/Show [" + hash + "]";
    for (const PrivateMediaList& list : {
             PrivateMediaList{.paths = {"torrent:" + hidden + "/"}},
             PrivateMediaList{.paths = {folder}, .torrent_root = "/other"},
             PrivateMediaList{.paths = {folder}, .allowed = {"/torrents"}},
         }) {
        SCOPED_TRACE(list.paths[0]);
        set_private_media(list);
        const auto is_deleted = private_source_filter(list);
        const bool knows_torrents = !list.has_allowed_folders();
        const std::tuple<std::string, bool, bool> cases[] = {
            {folder + "/film.mkv", true, true},
            {"http://127.0.0.1:9/t/" + hidden + "/0/film.mkv", true, true},
            {"lavf://http://127.0.0.1:9/t/" + hidden + "/0", true, true},
            {"torrent:" + hidden + "/0", true, true},
            {other + "/film.mkv", false, false},
            {"http://127.0.0.1:9/t/" + hash + "/0/film.mkv", !knows_torrents, false},
        };
        for (const auto& [source, is_private, goes] : cases) {
            EXPECT_EQ(is_private_media(source), is_private) << source;
            EXPECT_EQ(is_known_as_private(source), is_private) << source;
            EXPECT_EQ(is_deleted(source), goes) << source;
        }
    }
    set_torrent_names({});
    set_private_media({});
}

TEST(PrivateMedia, IsReadFromWhatTheInterfaceKeeps) {
    const auto read = [](const char* settings) {
        return read_private_media_settings(
            {JsonArray{"quorvane.torrentRoot", "/torrents"}, JsonArray{"quorvane.history", settings}},
            "quorvane.history");
    };
    const auto whole =
        read(R"({"enabled":false,"excluded":["/a",1,"/b"],"allowed":["/c"],"allowLinks":true})");
    EXPECT_EQ(whole.paths, (std::vector<std::string>{"/a", "/b"}));
    EXPECT_EQ(whole.allowed, std::vector<std::string>{"/c"});
    EXPECT_TRUE(whole.all && whole.links);
    EXPECT_EQ(whole.torrent_root, "/torrents");
    for (const char* odd : {"", "[]", R"({"enabled":0,"excluded":"/a","allowed":null,"allowLinks":1})"}) {
        const auto usual = read(odd);
        EXPECT_TRUE(usual.paths.empty() && usual.allowed.empty() && !usual.all && !usual.links) << odd;
    }
}

TEST(PrivateMedia, DetoursLeadToTheSameFolder) {
    const PrivateMediaList list{.paths = {"/films/secret"}};
    for (const char* source : {"/films/open/../secret/a.mkv", "/films//secret/a.mkv", "/films/./secret/a.mkv",
                               "file:///films/s%65cret/a.mkv", "FILE://localhost/films/secret/a.mkv"}) {
        EXPECT_TRUE(source_matches_private_list(source, list)) << source;
    }
    EXPECT_FALSE(source_matches_private_list("/films/open/../a.mkv", list));
    EXPECT_FALSE(source_matches_private_list("https://example.org/films/secret/a.mkv", list));
}

TEST(PrivateMedia, AWrappedFileIsAsPrivateAsTheFile) {
    const PrivateMediaList excluding{.paths = {"/films/hide"}};
    const PrivateMediaList allowing{.allowed = {"/films/open"}, .links = true};
    for (const char* pattern :
         {"lavf://{}/a.mkv",
          "ffmpeg://file:{}/a.mkv",
          "appending://{}/a.mkv",
          "slice://0-9@lavf://cache:async:{}/a@b.mkv",
          "mf://{}/*.png",
          "mf:///films/open/a.png,{}/b.png",
          "mf://@{}/list",
          "archive://{}%2Fa.zip|/films/hide/a.mkv",
          "edl://{}/a.mkv",
          "edl://!no_chapters;/films/open/a.mkv,0,5,title=/films/hide\nlength=1,file={}/b.mkv",
          "edl://%19%https://a.org/;,a=b,0;%19%{}/a;b.mkv",
          "av://lavfi:movie=/films/open/a.mkv[out0];amovie=filename='{}/a.mkv'[out1]",
          "lavf://concat:/films/open/a.ts|{}/b.ts",
          "lavf://concatf:{}/list",
          "lavf://subfile,,start,0,end,0,,:{}/a.mkv",
          "lavf://subfile:{}/a.mkv",
          "EDL://{}/a.mkv",
          "av://lavfi:movie@a = {}/a=b.mkv:loop=1",
          "av://lavfi:movie=loop=1:filename={}/a.mkv",
          "dvd:///{}/a.iso",
          "dvdnav://longest/{}",
          "bd://1/{}/a",
          "bluray://mpls/800/{}/a",
          "ffmpeg://bluray:{}/a",
          "cdda://{}/a.cue",
          "av://libcdio:{}/a.cue"}) {
        for (const std::string_view folder : {"/films/hide", "/films/open"}) {
            const std::string source = fmt::format(fmt::runtime(pattern), folder);
            for (const PrivateMediaList* list : {&excluding, &allowing}) {
                EXPECT_EQ(source_matches_private_list(source, *list), folder == "/films/hide") << source;
                EXPECT_EQ(source_is_private_in(source, *list), folder == "/films/hide") << source;
            }
        }
    }
    for (const char* source :
         {"lavf://https://a.org/films/hide/a.mkv", "lavf://", "edl://%", "edl://%99%/a", "slice://"})
        EXPECT_FALSE(source_matches_private_list(source, excluding)) << source;
    EXPECT_TRUE(source_matches_private_list("dvd:///films/hide/a.iso", excluding));
    EXPECT_FALSE(source_matches_private_list("dvd://1", allowing));
}

TEST(PrivateMedia, ADiscIsPrivateWithAnythingOnIt) {
    const struct {
        const char* source;
        const char* hidden;
        bool is_private;
    } cases[] = {
        {"/films/X", "/films/X/VIDEO_TS", true},
        {"/films/X/", "/films/X/VIDEO_TS/VTS_01_1.VOB", true},
        {"/films/X/VIDEO_TS", "/films/X/VIDEO_TS/VTS_01_1.VOB", true},
        {"/films/X/VIDEO_TS/VIDEO_TS.IFO", "/films/X/VIDEO_TS/VTS_01_1.VOB", true},
        {"/films/X", "/films/X/VTS_01_1.VOB", true},
        {"/films/X", "/films/X/BDMV/STREAM/00000.m2ts", true},
        {"/films/X/BDMV/MovieObject.bdmv", "/films/X/BDMV/STREAM/00000.m2ts", true},
        {"bd:///films/X", "/films/X/BDMV", true},
        {"/films/X/VIDEO_TS/VTS_02_1.VOB", "/films/X/VIDEO_TS/VTS_01_1.VOB", false},
        {"/films/X", "/films/X2/VIDEO_TS", false},
        {"/films/X", "/films/X/a.mkv", false},
        {"/films", "/films/X/VIDEO_TS", false},
    };
    for (const auto& [source, hidden, is_private] : cases)
        EXPECT_EQ(source_matches_private_list(source, {.paths = {hidden}}), is_private)
            << source << ' ' << hidden;
}

TEST(PrivateMedia, WhatIsWrappedTooDeeplyToTellIsPrivate) {
    const PrivateMediaList list{.paths = {"/films/hide"}};
    std::string source = "/films/open/a.mkv";
    for (int depth = 1; depth <= 10; ++depth) {
        source.insert(0, "cache:");
        EXPECT_EQ(source_matches_private_list(source, list), depth > 8) << source;
        EXPECT_EQ(source_is_private_in(source, list), depth > 8) << source;
        EXPECT_FALSE(source_matches_private_list(source, {})) << source;
    }
}

// Each would be asked for on the disk, while the next film waits.
TEST(PrivateMedia, WhatNamesTooManyFilesToAskForIsPrivate) {
    const PrivateMediaList list{.paths = {"/films/hide"}};
    std::string source = "edl:///a";
    for (int files = 1; files < 1000; ++files) source += ";/a";
    EXPECT_FALSE(source_matches_private_list(source, list));
    EXPECT_TRUE(source_matches_private_list(source + ";/a", list));
}

TEST(PrivateMedia, AFileInAnAddressMayListPrivateOnes) {
    const PrivateMediaList list{.paths = {"/films/hide"}};
    for (const char* source : {"memory://#EXTM3U\n/films/hide/a.mkv", "slice://0@HEX://23455854"}) {
        EXPECT_TRUE(source_matches_private_list(source, list)) << source;
        EXPECT_FALSE(source_matches_private_list(source, {})) << source;
    }
}

// The words are those that mpv reports for such films.
TEST(IndirectSource, MayLeadToFilesThatItDoesNotName) {
    const struct {
        const char* source;
        const char* demuxer;
        const char* format;
        bool is_indirect;
    } cases[] = {
        {"/a.mkv", "mkv", "mkv", false},
        {"/a.mkv", "timeline", "mkv_oc/mkv", true},
        {"/a.mpd", "lavf", "dash", true},
        {"lavf://a.m3u8", "lavf", "hls", true},
        {"https://example.org/a.m3u8", "lavf", "hls", false},
        {"https://example.org/watch", "timeline", "edl/mkv", false},
        {"mf://@/list", "mf", "mf", true},
        {"/a.png", "mf", "mf", false},
        {"dvd://", "disc", "disc", true},
        {"dvd:///a.iso", "disc", "disc", false},
    };
    for (const auto& [source, demuxer, format, is_indirect] : cases)
        EXPECT_EQ(is_indirect_source(source, demuxer, format), is_indirect) << source << ' ' << format;
}

TEST(ListOfLinks, IsNoFilmOrAlbumThatOnlyMentionsThem) {
    const struct {
        std::string_view text;
        bool names_links;
    } cases[] = {
        {"#EXTM3U\nhttps://a.example/1.mkv\n", true},
        {"#EXTM3U\n## Made with https://a.example/packager\n#EXTINF:5,\n1.ts\n", false},
        {"#EXTM3U\n#EXT-X-MAP:URI=\"https://a.example/1.mp4\"\n#EXTINF:5,\n1.m4s\n", true},
        {"# mpv EDL v0;https://a.example/1.mkv,0,5", true},
        {"Words by https://a.example/\n", false},
        {"REM COMMENT \"https://a.example/mix\"\nFILE \"mix.mp3\" MP3\n", false},
        {"<MPD xmlns:x=\"http://a.example/x\" x:schemaLocation=\"urn:mpd http://a.example/MPD.xsd\">"
         "<SegmentTemplate media=\"$Number$.m4s\"/></MPD>",
         false},
        {"<MPD xmlns=\"http://a.example/x\"><BaseURL>https://a.example/</BaseURL></MPD>", true},
        {"<MPD><SegmentURL media=\"https://a.example/1.m4s\"/></MPD>", true},
    };
    const test::TemporaryFolder home;
    for (const auto& [text, names_links] : cases) {
        platform::replace_file(home / "list", text, {.durable = false}).value();
        EXPECT_EQ(is_list_of_links(home / "list"), names_links) << text;
    }
}

TEST(PrivateMedia, APipeIsNotOpenedToSeeWhetherItIsAList) {
    const test::TemporaryFolder home;
    const auto pipe = home / "pipe";
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    const platform::Descriptor watch(::inotify_init1(IN_CLOEXEC));
    ASSERT_GE(::inotify_add_watch(watch.get(), pipe.c_str(), IN_OPEN), 0);
    EXPECT_FALSE(is_list_file(pipe));
    pollfd opened{.fd = watch.get(), .events = POLLIN, .revents = 0};
    EXPECT_EQ(::poll(&opened, 1, 0), 0);
}

TEST(PrivateMedia, AnAllowedFolderOrItsFilmMayBeNamedThroughALink) {
    const test::TemporaryFolder home;
    std::filesystem::create_directory(home / "disk");
    std::filesystem::create_directory_symlink("disk", home / "films");
    std::filesystem::create_directory_symlink("..", home / "disk/out");
    set_private_media({.allowed = {(home / "films").native()}});
    EXPECT_FALSE(is_private_media((home / "films/a.mkv").native()));
    EXPECT_FALSE(is_private_media((home / "disk/a.mkv").native()));
    EXPECT_TRUE(is_private_media((home / "films/out/a.mkv").native()));

    set_private_media({.allowed = {(home / "films").native()}, .links = true});
    const auto is_deleted = private_source_filter(private_media());
    for (const auto& [path, is_private] : {std::pair{"disk/a.mkv", false}, {"films/out/a.mkv", true}}) {
        EXPECT_EQ(is_private_media("lavf://" + (home / path).native()), is_private) << path;
        EXPECT_EQ(is_deleted("lavf://" + (home / path).native()), is_private) << path;
    }

    // Its disk may be away.
    std::filesystem::create_directory_symlink(home / "stick/films", home / "away");
    const std::string on_stick = home / "stick/films/a.mkv";
    set_private_media({.allowed = {(home / "away").native()}});
    EXPECT_FALSE(private_source_filter(private_media())(on_stick));
    set_private_media({.paths = {(home / "away").native()}});
    EXPECT_TRUE(private_source_filter(private_media())(on_stick));

    // Where torrents are kept may be one, too.
    const std::string torrent = "http://127.0.0.1:9/t/" + hash + "/0/film.mkv";
    for (const auto& [root, is_private] : {std::pair{"films", false}, {"disk/out", true}}) {
        set_private_media({.allowed = {(home / "disk").native()}, .torrent_root = home / root});
        EXPECT_EQ(is_private_media(torrent), is_private) << root;
    }

    // Or the film may be opened through one.
    set_private_media({.allowed = {(home / "disk").native()}});
    for (const auto& [path, is_private] : {std::pair{"films/a.mkv", false}, {"films/out/a.mkv", true}}) {
        const std::string film = home / path;
        EXPECT_EQ(is_private_media(film), is_private) << path;
        EXPECT_EQ(is_known_as_private(film), is_private) << path;
        EXPECT_EQ(private_source_filter(private_media())(film), is_private) << path;
    }
    set_private_media({});
}

TEST(PrivateMedia, FoldersThatDifferInLetterCaseAreTwoWhereTheDiskHasBoth) {
    const test::TemporaryFolder home;
    std::filesystem::create_directories(home / "Secret/Films");
    const std::string film = home / "secret//films/a.mkv";
    set_private_media({.paths = {(home / "Secret/Films/").native()}});
    EXPECT_TRUE(is_private_media(film));
    std::filesystem::create_directories(home / "secret/films");
    EXPECT_TRUE(is_private_media((home / "Secret/Films/a.mkv").native()));
    EXPECT_FALSE(is_private_media(film));
    EXPECT_FALSE(is_known_as_private("file://" + film));
    EXPECT_TRUE(is_private_media((home / "Secret\\FILMS").native()));
    EXPECT_FALSE(private_source_filter(private_media())(film));
    set_private_media({});
}

TEST(PrivateMedia, WhatCannotBeOpenedLiesWhereItsPathLeads) {
    const test::TemporaryFolder home;
    std::filesystem::create_directory(home / "secret");
    std::filesystem::create_directory_symlink("secret", home / "shortcut");
    set_private_media({.paths = {(home / "secret").native()}});
    const std::string too_long(300, 'a');  // root may enter every folder, but this fails for everybody
    for (const std::string& name : {std::string("gone.mkv"), std::string("gone/a/../b.mkv"), too_long}) {
        EXPECT_TRUE(is_private_media((home / "shortcut" / name).native())) << name;
        EXPECT_FALSE(is_private_media((home / name).native())) << name;
    }
    EXPECT_FALSE(is_private_media(""));
    set_private_media({});
}

TEST(PrivateMedia, IsKnownThoughManyFoldersOfTheListLieOnASilentDisk) {
    test::run_in_fresh_process([] {
        const test::TemporaryFolder home;
        std::filesystem::create_directories(home / "share/films");
        std::filesystem::create_directory_symlink(home / "share/films", home / "films");
        std::filesystem::create_directory_symlink("local", home / "link");
        test::SilentDisk share(home / "share", home / "films");
        share.fall_silent();
        const std::vector<std::string> silent = {home / "share/1", home / "share/2", home / "share/3",
                                                 home / "films"};
        const std::string local = home / "local/a.mkv";
        set_private_media({.allowed = silent});
        // Nobody has seen yet where they lead: to any film that is not hidden itself.
        EXPECT_FALSE(private_source_filter(private_media())(local));
        EXPECT_FALSE(is_known_as_private(local));
        EXPECT_TRUE(private_source_filter({.paths = {local}, .allowed = silent})(local));
        share.answer();
        EXPECT_TRUE(test::eventually([&] { return is_known_as_private(local); }));
        share.fall_silent();
        const auto is_deleted = private_source_filter(private_media());
        EXPECT_TRUE(is_deleted(local));
        EXPECT_TRUE(is_known_as_private(local));
        set_private_media({.paths = {silent[0], silent[1], silent[2], home / "link"}});
        // Where several disks are silent, another one has but a moment, in which a busy machine may miss it.
        EXPECT_TRUE(test::eventually([&] { return is_known_as_private(local); }));
        share.answer();
        EXPECT_FALSE(is_deleted((home / "share/films/a.mkv").native()));
    });
}

TEST(PrivateMedia, AFilmStaysSoWhenTheDiskIsPulledOnWhichALinkHidesIt) {
    const test::TemporaryFolder home;
    std::filesystem::create_directories(home / "stick/films");
    std::filesystem::create_directory_symlink("films", home / "stick/link");
    const std::string film = home / "stick/films/a.mkv";
    const auto hide = [&](std::vector<std::string> paths) {
        set_private_media({.paths = std::move(paths)});
        return is_known_as_private(film);
    };
    EXPECT_TRUE(hide({home / "stick/link"}));
    std::filesystem::rename(home / "stick", home / "pulled");
    EXPECT_TRUE(hide({home / "stick/link"}));
    EXPECT_FALSE(hide({home / "stick/other"}));
    std::filesystem::rename(home / "pulled", home / "stick");
    std::filesystem::remove(home / "stick/link");
    std::filesystem::create_directory(home / "stick/link");
    EXPECT_FALSE(hide({home / "stick/link"}));
    set_private_media({});
}

// As a hostile list may name, and the next film waits for the answer.
TEST(PrivateMedia, APathOfAMillionFoldersTakesNoTime) {
    std::string path;
    for (int i = 0; i < 1'000'000; ++i) path += "/x";
    const auto began = std::chrono::steady_clock::now();
    EXPECT_FALSE(is_private_media(path));
    set_private_media({.paths = {"/secret/film"}});
    EXPECT_TRUE(is_private_media(path));
    EXPECT_LT(std::chrono::steady_clock::now() - began, std::chrono::seconds(1));
    EXPECT_TRUE(is_private_media("file:///secret/film%00x"));
    set_private_media({});
}

}  // namespace
}  // namespace qv::media
