#include <algorithm>
#include <chrono>
#include <future>

#include "base/json.h"
#include "platform/clock.h"
#include "src/media/cache/link_marks.h"
#include "src/media/media_source.h"
#include "tests/media/media_fixture.h"
#include "tests/support/fresh_process.h"
#include "tests/support/network_namespace.h"
#include "tests/support/shell.h"
#include "tests/support/silent_disk.h"
#include "tests/support/silent_file.h"

namespace qv::media {
namespace {

class Forgetting : public MediaFixture {
protected:
    // Writes five files: a storyboard, a poster, and fingerprints of the whole file and of a torrent's part.
    std::string remember(const std::string& name, ByteView content = Bytes(4)) {
        const std::string source = write(name, content);
        const CacheJob now = job_for(source);
        EXPECT_EQ(media.thumbs.write(*media.thumbs.thumb_file_path(source), {.source = source}, now), true);
        EXPECT_EQ(media.posters.store(name, source, "jpeg", PosterOrigin::chosen, now), true);
        media.fingerprints.write_file({source}, SoundWindow::opening, {{1}}, now);
        media.fingerprints.write_file({source}, SoundWindow::ending, {{1}}, now);
        media.fingerprints.write_file({source + "#pieces"}, SoundWindow::opening, {{1}}, now);
        return source;
    }

    CacheJob job_for(const std::string& source) { return {media.store.generation(), identify_film(source)}; }

    int files_naming(const std::string& source) const {
        int count = 0;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(media.store.root())) {
            count += platform::read_file(entry).value_or("").contains(source) ? 1 : 0;
        }
        return count;
    }

    const std::string gone = remember("films/a.mkv");
    const std::string kept = remember("filmsx/b.mkv");
};

TEST_F(Forgetting, AFilmLeavesOnlyItsPosterEvenAfterItChanged) {
    write("films/a.mkv", "another film");
    media.forget_cached_thumbs_and_fingerprints(gone);
    media.fingerprints.write_file({gone + "#pieces"}, SoundWindow::ending, {{1}}, {});
    EXPECT_EQ(files_naming(gone), 1);
    EXPECT_EQ(files_naming(kept), 5);
    EXPECT_EQ(media.store.generation(), 1U);
}

TEST_F(Forgetting, ATorrentsFileLosesItsFingerprints) {
    media.forget_thumbs_for_source(gone);
    EXPECT_EQ(files_naming(gone), 2);
    EXPECT_EQ(files_naming(kept), 5);
}

TEST_F(Forgetting, AFolderTakesDamagedFilesAlong) {
    write("cache/thumbs/damaged.ktb", "7BTK");
    EXPECT_EQ(media.forget_under(folder / "FILMS"), 2U);
    EXPECT_EQ(files_naming(gone), 0);
    EXPECT_EQ(files_naming(kept), 5);
    media.clear();
    EXPECT_EQ(files_naming(kept), 0);
}

TEST_F(Forgetting, SubtitlesGoWithTheirFilms) {
    const auto save = [&](const std::vector<std::string>& sources, CacheGeneration began) {
        return media.subtitles.save("7.en", sources, "Hello", {began, {}});
    };
    const std::string link = "https://site.test/film.mkv";
    const std::string torrent = "http://127.0.0.1:9/t/" + std::string(40, 'a') + "/0";
    const auto now = media.store.generation();
    const auto of_link = save({link}, now).value();
    const auto of_torrent = save({torrent, folder / "films/Night"}, now).value();
    const auto of_nobody = save({}, now).value();
    EXPECT_EQ(of_torrent.filename(), "7.en (2).srt");

    media.forget_under(folder / "films");
    EXPECT_TRUE(platform::path_exists(of_link));
    EXPECT_FALSE(platform::path_exists(of_torrent) || platform::path_exists(of_nobody));
    EXPECT_EQ(files_naming("Night"), 0);
    EXPECT_EQ(test::failure_of(save({torrent, folder / "films/Night"}, now)), "private");

    // The viewer deletes one, and another film's takes its name.
    ASSERT_TRUE(platform::remove_file(of_link));
    EXPECT_EQ(save({"https://ada:secret@other.test/film.mkv?token=1"}, now).value(), of_link);
    EXPECT_EQ(files_naming("secret") + files_naming("token"), 0);
    media.forget_private({.paths = {"https://site.test"}});
    EXPECT_TRUE(platform::path_exists(of_link));
    set_private_media({.paths = {"https://other.test"}});
    EXPECT_EQ(test::failure_of(save({"https://other.test/film.mkv"}, now)), "private");
    media.forget_private(private_media());
    EXPECT_TRUE(cached(CacheKind::subtitles).empty());
}

TEST_F(Forgetting, NoSecretOfALinkIsKeptWithItsSubtitles) {
    const std::string hash(40, 'a');
    const std::string magnet = "magnet:?dn=Night&xt=urn:btih:" + hash + "&tr=https%3A%2F%2Ft.test%2Fsecret";
    const std::string link = "https://ada:secret@site.test/film.mkv";
    const auto save = [&](const std::string& stem, const std::string& source) {
        return media.subtitles.save(stem, {source}, "Hello", {media.store.generation(), {}}).value();
    };
    // An earlier version has left these.
    for (const std::string& source : {magnet, link})
        write("cache/subtitles/" + source.substr(0, 5) + ".srt.sources", write_json(JsonArray{source}));
    write("cache/subtitles/magne.srt", "Hello");
    write("cache/subtitles/https.srt", "Hello");

    for (const std::string& hidden : {magnet, "torrent:" + hash + "/"}) {
        const auto saved = save("7.en", magnet);
        EXPECT_EQ(files_naming("secret") + files_naming("Night"), 0);
        media.forget_private({.paths = {"magnet:?xt=urn:btih:" + std::string(40, 'b')}});
        EXPECT_TRUE(platform::path_exists(saved));
        media.forget_private({.paths = {hidden}});
        EXPECT_FALSE(platform::path_exists(saved)) << hidden;
    }
    EXPECT_EQ(cached(CacheKind::subtitles).size(), 2U);
    media.forget_private({.paths = {"https://site.test"}});
    EXPECT_TRUE(cached(CacheKind::subtitles).empty());
}

TEST_F(Forgetting, NoSecretOfALinkIsKeptWithItsPoster) {
    const std::string link = "https://ada:secret@site.test/films/film.mkv?token=1";
    const auto keep = [&](const std::string& id, const std::string& source) {
        return media.posters.store(id, source, "jpeg", PosterOrigin::chosen, {media.store.generation(), {}});
    };
    write("cache/posters/0123456789abcdef.qvp",  // by an earlier version
          build_poster_file({PosterFileKind::picture, link, "jpeg"}));
    EXPECT_EQ(keep("plain", link), true);
    EXPECT_EQ(keep("page", "ytdl://" + link), true);
    EXPECT_EQ(keep("wrapped", "lavf://" + link), true);
    EXPECT_EQ(media.forget_private({.paths = {"https://site.test/series"}}), 0U);
    EXPECT_EQ(files_naming("secret") + files_naming("token"), 0);
    EXPECT_OK(media.posters.load("plain"));
    EXPECT_EQ(files_naming("link-marks:"), 4);
    media.forget_private({.paths = {"https://site.test/films"}});
    EXPECT_EQ(files_naming("link-marks:"), 0);
}

TEST_F(Forgetting, FindsAWebPagesFilmThatAnEarlierVersionHasMarked) {
    const auto is_hidden = link_marks_filter([](std::string_view) { return false; }, {"https://site.test"});
    EXPECT_TRUE(is_hidden(cache_file_stem("ytdl://https://site.test") + ' '));
}

TEST_F(Forgetting, KeepsOtherPostersThanThoseOfHiddenLinks) {
    const std::string torrent = std::string(40, 'a');
    for (const std::string source : {"lavf://https://site.test/a", "smb://nas/a.mkv", "https://site.test/b"})
        EXPECT_EQ(media.posters.store(source, source, "jpeg", PosterOrigin::chosen, {}), true);
    EXPECT_EQ(media.posters.store("magnet", "magnet:?xt=urn:btih:" + torrent + "&tr=http://t.test/passkey",
                                  "jpeg", PosterOrigin::chosen, {}),
              true);
    EXPECT_EQ(files_naming("passkey"), 0);
    media.forget_private({.paths = {"/films"}});
    EXPECT_OK(media.posters.load("lavf://https://site.test/a"));
    media.forget_private({.paths = {"torrent:" + torrent + "/"}});
    EXPECT_FALSE(media.posters.load("magnet"));
    EXPECT_EQ(media.posters.forget_links(), 1);
    EXPECT_OK(media.posters.load("smb://nas/a.mkv"));
}

TEST_F(Forgetting, WhatIsPrivateIsNeitherReadNorKept) {
    EXPECT_EQ(media.forget_private({.all = true}), 0U);
    set_private_media({.paths = {gone}});
    EXPECT_FALSE(media.fingerprints.find({gone + "#pieces"}, SoundWindow::opening));
    EXPECT_FALSE(media.thumbs.thumb_file_path(gone));
    EXPECT_EQ(media.forget_private(private_media()), 1U);
    media.fingerprints.write_file({gone + "#pieces"}, SoundWindow::ending, {{1}}, {});
    EXPECT_EQ(files_naming(gone), 0);
    EXPECT_EQ(files_naming(kept), 5);
}

TEST_F(Forgetting, APrivateFolderIsFoundBehindALink) {
    std::filesystem::create_directory_symlink(folder / "films", folder / "link");
    const std::string linked = remember("link/c.mkv");
    EXPECT_EQ(media.forget_private({.paths = {folder / "films"}}), 2U);
    EXPECT_EQ(files_naming(linked), 0);
}

TEST_F(Forgetting, AFilmIsFoundWhereItWasMoved) {
    namespace fs = std::filesystem;
    const std::string list = remember("list.m3u8", "#EXTM3U\nfilms/a.mkv\n");
    const std::string shown = remember("shown/d.mkv", Bytes(5));
    ASSERT_TRUE(media.subtitles.save("7.en", {gone}, "Hello", job_for(gone)));
    fs::rename(folder / "films", folder / "other");
    fs::create_directories(folder / "hidden/deep");
    fs::remove(list);
    EXPECT_EQ(media.forget_private({.paths = {folder / "hidden"}}), 1U);
    EXPECT_EQ(files_naming(list), 0);
    fs::rename(folder / "other/a.mkv", folder / "hidden/deep/A Night.mkv");
    fs::rename(folder / "shown", folder / "still shown");

    EXPECT_EQ(media.forget_private({.paths = {folder / "hidden"}}), 1U);
    EXPECT_EQ(files_naming(gone), 0);
    EXPECT_EQ(files_naming(kept), 5);
    EXPECT_EQ(files_naming(shown), 5);
    // What is made of a film that has moved while it played, too; and where a copy took its place.
    const CacheJob job = job_for(kept);
    fs::copy_file(kept, folder / "b.mkv");
    fs::remove(kept);
    EXPECT_EQ(media.posters.store("late", kept, "jpeg", PosterOrigin::chosen, job), true);
    EXPECT_EQ(media.forget_private({.paths = {folder / "b.mkv"}}), 1U);
    EXPECT_EQ(files_naming(kept), 0);
}

TEST_F(Forgetting, AFilmIsFoundWhereAnotherOneHasItsNameNow) {
    namespace fs = std::filesystem;
    fs::create_directory(folder / "hidden");
    write("new.mkv", Bytes(4));
    fs::rename(folder / "new.mkv", kept);  // changed, as editors do: nobody has hidden the former one
    const test::TemporaryFolder other_disk("/dev/shm");
    for (const bool is_other_disk : {false, true}) {
        note_open_film(gone);
        const fs::path hidden = (is_other_disk ? other_disk.path() : folder / "hidden") / "a.mkv";
        if (is_other_disk) fs::copy(gone, hidden);
        if (is_other_disk) fs::remove(gone);
        if (!is_other_disk) fs::rename(gone, hidden);
        write("films/a.mkv", Bytes(is_other_disk ? 7 : 6));
        const CacheJob job{media.store.generation(), opened_film(gone)};  // it plays on
        EXPECT_EQ(media.posters.store("late", gone, "jpeg", PosterOrigin::chosen, job), true);
        EXPECT_EQ(media.forget_private({.paths = {hidden.parent_path()}}), is_other_disk ? 0U : 1U);
        EXPECT_EQ(files_naming(gone), 0);
    }
    EXPECT_EQ(files_naming(kept), 5);
}

TEST_F(Forgetting, AFilmThatWasMovedToAHiddenDiskIsToldFromOneThatHasAnOldCopyThere) {
    RUN_IN_OWN_NETWORK();  // and with mounts of its own
    const auto in_folder = [this](const std::string& line) {
        test::shell("cd '" + folder.path().native() + "' && " + line);
    };
    in_folder("mkdir -p hidden/disk && mount -t tmpfs t hidden/disk");
    write("films/edited.mkv", Bytes(5));
    in_folder("cp films/edited.mkv hidden/disk && sleep 0.3");
    const std::string edited = remember("films/edited.mkv", Bytes(5));
    const std::string moved = remember("films/moved.mkv", Bytes(6));
    write("new", Bytes(7));
    in_folder("mv films/moved.mkv hidden/disk && cp new films/moved.mkv && mv new films/edited.mkv");
    EXPECT_EQ(media.forget_private({.paths = {folder / "hidden"}}), 1U);
    EXPECT_EQ(files_naming(moved), 0);
    EXPECT_EQ(files_naming(edited), 5);
    // The clock was ahead when it was last seen.
    const std::string later = std::to_string(platform::unix_ms() + 3'600'000);
    for (const auto& entry : platform::readable_entries(media.store.folder(CacheKind::thumbs)))
        ASSERT_TRUE(platform::set_label(entry.path, "film-seen", later));
    EXPECT_EQ(media.forget_private({.paths = {folder / "hidden"}}), 1U);
    in_folder("umount hidden/disk");
}

TEST_F(Forgetting, NothingIsKeptOfAFilmThatIsHiddenElsewhereWhileThatIsMade) {
    std::filesystem::create_directory(folder / "hidden");
    const CacheJob job = job_for(gone);
    std::filesystem::rename(gone, folder / "hidden/a.mkv");
    set_private_media({.paths = {folder / "hidden"}});
    media.forget_private(private_media());
    EXPECT_EQ(media.posters.store("late", gone, "jpeg", PosterOrigin::chosen, job), false);
    write("films/a.mkv", Bytes(3));
    EXPECT_EQ(media.posters.store("late", gone, "jpeg", PosterOrigin::chosen, job), false);
    EXPECT_EQ(media.posters.store("late", gone, "jpeg", PosterOrigin::chosen, job_for(gone)), true);
    media.posters.forget("late");
    EXPECT_EQ(files_naming(gone), 0);
}

TEST_F(Forgetting, AFilmIsFoundThoughItHasChangedOrLeftItsFolderBehind) {
    namespace fs = std::filesystem;
    const std::string arriving = remember("c.mkv.part");
    const std::string watched = remember("series/c.mkv", Bytes(5));
    write("c.mkv.part", Bytes(6));
    fs::create_directory(folder / "hidden");
    fs::rename(folder / "c.mkv.part", folder / "hidden/c.mkv");
    fs::remove(watched);
    fs::rename(folder / "series", folder / "hidden/series");
    EXPECT_EQ(media.forget_private({.paths = {folder / "hidden"}}), 2U);
    EXPECT_EQ(files_naming(arriving) + files_naming(watched), 0);
    EXPECT_EQ(files_naming(kept), 5);
}

TEST_F(Forgetting, AFilmThatHasLeftItsDiskIsToldFromOneWhoseDiskIsAway) {
    RUN_IN_OWN_NETWORK();  // and with mounts of its own
    const auto in_folder = [this](const std::string& line) {
        test::shell("cd '" + folder.path().native() + "' && " + line);
    };
    in_folder("mkdir disk hidden away && mount -t tmpfs t disk && mount -t tmpfs t hidden");
    const std::string moved = remember("disk/films/c.mkv");
    const std::string list = remember("disk/c.m3u8", "#EXTM3U\nfilms/c.mkv\n");
    const std::string deleted = remember("disk/d.mkv", Bytes(5));
    in_folder("cp -rp disk/films hidden && ln -s .. hidden/link");  // each copy may get its film's number
    const PrivateMediaList hidden{.paths = {folder / "hidden"}};
    const PrivateMediaList all_else{.allowed = {folder.path()}};

    for (const char* change : {"mount -n --move disk away", "mount -t tmpfs another disk"}) {
        in_folder(change);
        for (const PrivateMediaList& list_of_hidden : {hidden, all_else})
            EXPECT_EQ(media.forget_private(list_of_hidden), 0U) << change;
        for (const std::string& film : {moved, list, deleted}) EXPECT_EQ(files_naming(film), 5) << change;
    }
    in_folder("umount disk && mount -n --move away disk && rm -r disk/films disk/d.mkv");
    EXPECT_EQ(media.forget_private(hidden), 2U);
    EXPECT_EQ(files_naming(moved) + files_naming(list), 0);
    EXPECT_EQ(files_naming(deleted), 5);
    EXPECT_EQ(media.forget_private(all_else), 1U);
    EXPECT_EQ(files_naming(deleted), 0);
    in_folder("umount disk hidden");
}

TEST_F(Forgetting, AFilmWhoseDiskIsSilentLosesNothing) {
    test::run_in_fresh_process([this] {
        test::make_file_silent(kept);
        EXPECT_EQ(media.forget_private({.paths = {gone}}), 1U);
        EXPECT_EQ(files_naming(gone), 0);
        EXPECT_EQ(files_naming(kept), 5);
    });
}

TEST_F(Forgetting, ASilentDiskHoldsUpNobodyElse) {
    using platform::Clock;
    test::run_in_fresh_process([this] {
        test::make_file_silent(kept);
        const auto begin = Clock::now();
        auto forgetting =
            std::async(std::launch::async, [this] { return media.forget_private({.paths = {gone}}); });
        Clock::duration longest{};
        while (forgetting.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) {
            const auto asked = Clock::now();
            media.posters.forget("another");
            longest = std::max(longest, Clock::now() - asked);
        }
        EXPECT_LT(longest * 2, Clock::now() - begin);
    });
}

TEST_F(Forgetting, AFilmOnASilentDiskHoldsUpNobodyElse) {
    test::run_in_fresh_process([this] {
        test::SilentDisk share(folder / "films");
        share.fall_silent();
        auto forgetting =
            std::async(std::launch::async, [this] { media.forget_cached_thumbs_and_fingerprints(gone); });
        EXPECT_EQ(forgetting.wait_for(std::chrono::seconds(5)), std::future_status::ready);
        EXPECT_EQ(files_naming(gone), 1);
        share.answer();
    });
}

TEST_F(Forgetting, AFolderIsForgottenUnderEverySpelling) {
    std::filesystem::create_directory_symlink(folder / "films", folder / "link");
    const std::vector<std::string> spellings{source_of_file(folder / "films/caf\xe9.mkv"),
                                             folder / "filmsx/../films/a.mkv", folder / "link/a.mkv"};
    const auto store = [&](const std::string& source) {
        return media.posters.store(source, source, "jpeg", PosterOrigin::chosen, {});
    };
    for (const std::string& source : spellings) ASSERT_EQ(store(source), true);
    media.forget_under(folder / "films");
    for (const std::string& source : spellings) {
        EXPECT_EQ(files_naming(source), 0) << source;
        EXPECT_EQ(store(source), false) << source;
    }
}

TEST_F(Forgetting, WhatACrashLeftHalfWrittenGoesToo) {
    const auto crash = [&] {
        write("crashed/thumbs/0123456789abcdef.0-0.tmp", gone);
        write("crashed/intro/0123456789abcdef.0-1.tmp", gone);
    };
    MediaServices restarted(folder / "crashed");
    for (const bool by_privacy : {false, true}) {
        crash();
        by_privacy ? restarted.forget_private({.paths = {gone}}) : restarted.forget_under(folder / "films");
        EXPECT_TRUE(std::filesystem::is_empty(folder / "crashed/thumbs"));
        EXPECT_TRUE(std::filesystem::is_empty(folder / "crashed/intro"));
    }
}

TEST_F(Forgetting, APluginLosesItsFingerprintsInMemoryToo) {
    for (const char* text : {"plugin://a/1", "plugin://ab/1"}) {
        media.fingerprints.write_file({text}, SoundWindow::opening, {{1}}, {});
        ASSERT_TRUE(media.fingerprints.find({text}, SoundWindow::opening));
    }
    media.fingerprints.forget_keys_with_prefix("plugin://a/");
    EXPECT_FALSE(media.fingerprints.find({"plugin://a/1"}, SoundWindow::opening));
    EXPECT_EQ(files_naming("plugin://ab/"), 1);
}

}  // namespace
}  // namespace qv::media
