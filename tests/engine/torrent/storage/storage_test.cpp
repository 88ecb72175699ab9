#include <gmock/gmock.h>

#include <set>
#include <thread>

#include "base/text.h"
#include "engine/torrent/storage/capped_file_storage.h"
#include "engine/torrent/storage/delete_torrent_files.h"
#include "engine/torrent/storage/file_ops.h"
#include "engine/torrent/storage/filesystem_storage.h"
#include "engine/torrent/storage/have_bitfield.h"
#include "net/runtime.h"
#include "net/test_runtime.h"
#include "tests/support/another_user.h"
#include "tests/support/full_disk.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/test_torrent.h"

namespace qv::engine {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using test::failure_of;
using testing::ElementsAre;
using testing::EndsWith;
using testing::StartsWith;

std::set<std::string> tree_of(const fs::path& folder) {
    std::set<std::string> paths;
    for (const auto& entry : fs::recursive_directory_iterator(folder)) {
        paths.insert(entry.path().lexically_relative(folder));
    }
    return paths;
}

struct StorageKind {
    std::string name;
    std::shared_ptr<StorageFactory> factory;
    std::string exists_text;
    std::string padding_text;
    std::string taken_text;

    friend std::ostream& operator<<(std::ostream& out, const StorageKind& kind) { return out << kind.name; }
};

class Storage : public testing::TestWithParam<StorageKind> {
protected:
    Result<std::shared_ptr<TorrentStorage>> open(bool allow_overwrite) const {
        return GetParam().factory->create_and_init(folder.path(), info.files, allow_overwrite);
    }
    std::vector<std::uint32_t> checked_pieces(TorrentStorage& storage) const {
        const Bitfield have = FileOps(info, storage).initial_check([](auto) { return Result<>(); }).value();
        std::vector<std::uint32_t> pieces;
        for (std::uint32_t piece = 0; piece < have.size(); ++piece) {
            if (have.test(piece)) pieces.push_back(piece);
        }
        return pieces;
    }

    const test::TemporaryFolder folder;
    // Pieces 0 to 4. Chunk boundaries fall inside every file, and piece 1 touches four of them.
    const test::TestTorrent torrent{{.files = {{"show/s1/one", 40'000},
                                               {"show/empty", 0},
                                               {".pad/0", 5'000, true},
                                               {"show/s1/two", 60'000},
                                               {"three", 30'001}}}};
    const InfoDictionary& info = *torrent.info;
};

TEST_P(Storage, WritesAndReadsChunksAcrossFilesAndPadding) {
    const auto storage = open(false).value();
    const FileOps files(info, *storage);
    for (std::uint32_t piece = info.lengths.total_pieces(); piece-- > 0;) {
        for (std::uint32_t index = 0; index < info.lengths.chunk_count(piece); ++index) {
            const ChunkInfo chunk = info.lengths.chunk(piece, index);
            ASSERT_OK(files.write_chunk(chunk, torrent.block(chunk)));
            Bytes block(chunk.size, 0xff);
            ASSERT_OK(files.read_chunk(chunk, block));
            EXPECT_TRUE(std::ranges::equal(block, torrent.block(chunk))) << chunk.text();
        }
        EXPECT_EQ(files.compare_hash(piece), true);
    }
    EXPECT_THAT(tree_of(folder.path()),
                ElementsAre("show", "show/empty", "show/s1", "show/s1/one", "show/s1/two", "three"));
    EXPECT_EQ(platform::read_file(folder / "show/s1/two"), ByteView(torrent.file_content(3)).text());
}

TEST_P(Storage, JudgesEachPieceByItsOwnData) {
    torrent.write_files(folder.path());
    const auto storage = open(true).value();
    const FileOps files(info, *storage);
    EXPECT_THAT(checked_pieces(*storage), ElementsAre(0, 1, 2, 3, 4));

    ASSERT_OK(storage->pwrite_all(0, 7, "damage"));
    EXPECT_EQ(files.compare_hash(0), false);
    ASSERT_OK(storage->ensure_file_length(3, 30'000));
    EXPECT_THAT(checked_pieces(*storage), ElementsAre(1, 4));
    EXPECT_THAT(failure_of(files.compare_hash(2)),
                testing::AllOf(StartsWith("error reading 32768 bytes, file_id: 3 (\"show/s1/two\"): failed "
                                          "reading chunk of size 32768, read so far 0: "),
                               EndsWith("eof")));
    EXPECT_TRUE(files.files_cover(Bitfield::from_bytes(Bytes{0b1100'1000})));
    EXPECT_FALSE(files.files_cover(Bitfield::from_bytes(Bytes{0b1110'0000})));
}

TEST_P(Storage, RefusesWhatItCannotDo) {
    const auto storage = open(false).value();
    EXPECT_THAT(failure_of(open(false)),
                StartsWith(GetParam().exists_text + qv::quoted((folder / "show/s1/one").native())));
    EXPECT_EQ(failure_of(storage->pwrite_all(5, 0, "x")), "no such file");
    EXPECT_EQ(failure_of(storage->pwrite_all(2, 0, "x")), GetParam().padding_text);

    const auto successor = storage->take();
    EXPECT_EQ(failure_of(storage->pwrite_all(0, 0, "x")), GetParam().taken_text);
    EXPECT_OK(successor->pwrite_all(0, 0, "x"));
}

TEST_P(Storage, GrowsFilesWithoutTakingDiskSpace) {
    ASSERT_OK(open(false).value()->ensure_file_length(4, 1 << 30));
    const auto grown = platform::file_info(folder / "three").value();
    EXPECT_EQ(grown.size, 1U << 30);
    EXPECT_LT(grown.allocated, 1U << 20);

    const auto date = std::filesystem::last_write_time(folder / "three") - std::chrono::hours(1);
    std::filesystem::last_write_time(folder / "three", date);
    ASSERT_OK(open(true).value()->ensure_file_length(4, 1 << 30));
    EXPECT_EQ(std::filesystem::last_write_time(folder / "three"), date);  // a complete film is not touched
}

TEST_P(Storage, ReadsWhatAnotherUserSharesForReading) {
    torrent.write_files(folder.path());
    fs::permissions(folder.path(), fs::perms(0755));
    for (const auto& entry : fs::recursive_directory_iterator(folder.path())) {
        if (entry.is_regular_file()) fs::permissions(entry.path(), fs::perms(0444));
    }
    test::as_another_user([&] {  // root may write all the same
        const auto storage = open(true);
        ASSERT_OK(storage);
        EXPECT_THAT(checked_pieces(**storage), ElementsAre(0, 1, 2, 3, 4));
        EXPECT_OK((*storage)->ensure_file_length(0, 40'000));
        EXPECT_THAT(failure_of((*storage)->pwrite_all(0, 0, "x")),
                    EndsWith("this user may only read the file"));
    });
}

TEST_P(Storage, DeletesOnlyWhatTheTorrentMade) {
    const auto storage = open(false).value();
    ASSERT_OK(platform::create_file(folder / "show/notes.txt", "mine"));
    ASSERT_OK(platform::remove_file(folder / "show/s1/one"));
    delete_torrent_files(info.files, *storage);
    EXPECT_THAT(tree_of(folder.path()), ElementsAre("show", "show/notes.txt"));

    ASSERT_OK(platform::link_path(folder / "show", folder / "link"));
    EXPECT_EQ(failure_of(storage->remove_directory_if_empty("link")),
              "cannot remove dir: " + qv::quoted((folder / "link").native()) + " is not a directory");
}

INSTANTIATE_TEST_SUITE_P(
    Both, Storage,
    testing::Values(
        StorageKind{"Filesystem", std::make_shared<FilesystemStorageFactory>(),
                    "error creating a new file (because allow_overwrite = false) ",
                    "file is None, torrent was probably paused", "file is None, torrent was probably paused"},
        StorageKind{
            "Capped", std::make_shared<CappedFileStorageFactory>(std::make_shared<OpenFileLimiter>(2)),
            "error creating a new file (allow_overwrite = false) ",
            "bug: this torrent entry is padding and has no file", "this storage has been taken over"}));

TEST(OpenFileLimiter, ClosesTheOldestFileThatIsNotInUse) {
    const test::TemporaryFolder folder;
    OpenFileLimiter limiter(2);
    std::vector<std::shared_ptr<OpenedFile>> files;
    for (const char* name : {"0", "1", "2"}) {
        ASSERT_OK(platform::create_file(folder / name, ""));
        files.push_back(std::make_shared<OpenedFile>(folder / name));
    }
    const auto touch = [&](std::size_t index) {
        return files[index]->access(limiter, [](const platform::File&) { return Result<>(); });
    };
    ASSERT_OK(touch(0));
    ASSERT_OK(touch(1));
    ASSERT_OK(files[0]->access(limiter, [&](const platform::File&) {
        Result<> touched;
        std::jthread([&] { touched = touch(2); }).join();
        return touched;
    }));

    // Only a file that is still open survives the loss of its path.
    ASSERT_OK(platform::remove_tree(folder.path()));
    EXPECT_OK(touch(0));
    EXPECT_THAT(failure_of(touch(1)), StartsWith("error opening "));
    EXPECT_OK(touch(2));
}

class BitfieldFile : public testing::Test {
protected:
    Result<HaveBitfield> open() const {
        return net::block_on(spawn_bitfield_flusher(path, net::Semaphore(1)));
    }
    std::string settled_content() const {
        net::block_on(net::sleep_for(1s));
        return platform::read_file(path).value_or("(missing)");
    }

    const test::TemporaryFolder folder;
    const fs::path path = folder / "x.bitv";
    const net::TestRuntime runtime;
};

TEST_F(BitfieldFile, FollowsFlushesAndGetsTheLastBits) {
    EXPECT_EQ(open().error().kind(), ErrorKind::not_found);
    ASSERT_OK(platform::create_file(path, Bytes{0x80, 0}));
    {
        HaveBitfield have = open().value();
        EXPECT_TRUE(have.bits().test(0));
        have.set(9);
        ASSERT_OK(have.flush());
        have.set(15);
        EXPECT_EQ(settled_content(), "\x80\x40");
    }
    EXPECT_EQ(settled_content(), "\x80\x41");
}

// Otherwise it would vouch for pieces that a power cut has turned into zeros.
TEST_F(BitfieldFile, GetsAPieceOnlyOnceItsContentLiesOnTheDisk) {
    ASSERT_OK(platform::create_file(path, Bytes{0x80, 0x40}));
    HaveBitfield have = open().value();
    std::vector<Bytes> synced;
    Result<> outcome = fail("the disk is broken");
    have.set_sync([&](const Bitfield& pieces) {
        synced.push_back(pieces.bytes());
        return outcome;
    });
    have.set(8);
    ASSERT_OK(have.flush());
    EXPECT_EQ(settled_content(), "\x80\x40");
    outcome = {};
    ASSERT_OK(have.flush());
    EXPECT_EQ(settled_content(), "\x80\xc0");
    have.set(15);
    ASSERT_OK(have.flush());
    EXPECT_EQ(settled_content(), "\x80\xc1");
    EXPECT_THAT(synced, testing::ElementsAre(Bytes{0, 0x80}, Bytes{0, 0x80}, Bytes{0, 1}));
}

TEST_F(BitfieldFile, KeepsALateCopyAwayFromItsSuccessor) {
    ASSERT_OK(platform::create_file(path, "old"));
    auto have = std::make_optional(open().value());
    ASSERT_OK(platform::replace_file(path, "new"));
    have.reset();
    EXPECT_EQ(settled_content(), "new");
}

TEST_F(BitfieldFile, IsDeletedWhenItCannotBeWritten) {
    ASSERT_OK(platform::create_file(path, Bytes(10'000)));
    const HaveBitfield have = open().value();
    const test::FullDisk full;
    ASSERT_OK(have.flush());
    EXPECT_EQ(settled_content(), "(missing)");
}

}  // namespace
}  // namespace qv::engine
