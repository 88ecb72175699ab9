#include "engine/torrent/session_persistence/session_store.h"

#include <gmock/gmock.h>

#include "engine/torrent/session_persistence/store_files.h"
#include "platform/files.h"
#include "tests/support/full_disk.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"

namespace qv::engine {
namespace {

using namespace std::literals;
using test::failure_of;
using testing::StartsWith;

const std::string hash = "00112233445566778899aabbccddeeff00112233";

SerializedTorrent record(std::uint8_t number) { return {.info_hash = {{number}}, .output_folder = "/films"}; }

TEST(SessionDatabase, ReadsLooselyAndWritesInOneForm) {
    const std::string written =
        R"({"torrents":{"4":{"info_hash":")" + hash +
        R"(","trackers":["a"],"output_folder":"D:\\Media","only_files":null,"is_paused":true}}})";
    for (
        const std::string& json : {
            written,
            R"({"x":1,"torrents":{"4":{"is_paused":true,"new":[],"output_folder":"D:\\Media","trackers":["a","a"],
                 "info_hash":"00112233445566778899AABBCCDDEEFF00112233"}}})"s,
            R"([{"4":[")" + hash + R"(",[],"old",[],false],"4":[")" + hash +
                R"(",["a"],"D:\\Media",null,true]}])",
        }) {
        const auto database = parse_session_database(json);
        ASSERT_OK(database) << json;
        EXPECT_EQ(serialize_session_database(*database).value(), written);
    }
    EXPECT_EQ(serialize_session_database({}).value(), R"({"torrents":{}})");

    EXPECT_THAT(failure_of(parse_session_database("{}")), StartsWith("missing field `torrents`"));
    EXPECT_FALSE(parse_session_database(R"({"torrents":{"-1":[")" + hash + R"(",[],"",null,true]}})"));
    EXPECT_FALSE(parse_session_database(R"({"torrents":{"1":["0)" + hash + R"(",[],"",null,true]}})"));
}

class SessionStoreTest : public testing::Test {
protected:
    JsonSessionPersistenceStore reopen() const {
        return JsonSessionPersistenceStore::open(folder.path()).value();
    }

    test::TemporaryFolder folder;
    JsonSessionPersistenceStore store = reopen();
};

TEST_F(SessionStoreTest, KeepsTorrentsUntilTheyAreDeleted) {
    EXPECT_EQ(store.next_torrent_id(), 0U);
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
    ASSERT_OK(store.store_torrent(1, record(1), "first"));
    ASSERT_OK(store.store_torrent(7, record(7), "second"));
    ASSERT_OK(write_store_file(bitfield_file_path(folder.path(), record(7).info_hash), "\x80"));

    store = reopen();
    EXPECT_EQ(store.next_torrent_id(), 8U);
    EXPECT_EQ(ByteView(store.read_torrent_bytes(record(7).info_hash)).text(), "second");
    ASSERT_OK(store.delete_torrent(7));
    EXPECT_EQ(failure_of(store.delete_torrent(7)), "error deleting: didn't find torrent id=7");
    EXPECT_EQ(reopen().next_torrent_id(), 2U);
    EXPECT_EQ(platform::list_folder(folder.path())->size(), 2U);
}

TEST_F(SessionStoreTest, ForgetsAnAddThatFailedButNotAnUpdate) {
    SerializedTorrent not_unicode = record(1);
    not_unicode.output_folder = "/\xff";
    EXPECT_EQ(failure_of(store.store_torrent(0, not_unicode, "")),
              "error serializing: path contains invalid UTF-8 characters");
    ASSERT_OK(store.store_torrent(1, record(2), ""));

    SerializedTorrent paused = record(2);
    paused.is_paused = true;
    ASSERT_OK(platform::create_folder(folder / "session.json.tmp"));
    EXPECT_THAT(failure_of(store.update_torrent(1, paused)), StartsWith("error opening"));
    EXPECT_FALSE(store.store_torrent(2, record(2), ""));
    ASSERT_OK(platform::remove_empty_folder(folder / "session.json.tmp"));
    ASSERT_OK(store.store_torrent(3, record(3), ""));
    EXPECT_EQ(reopen().records(), (SessionDatabase{{1, paused}, {3, record(3)}}));
}

TEST_F(SessionStoreTest, NeverLeavesHalfATorrentFile) {
    const test::FullDisk full;
    ASSERT_OK(store.store_torrent(0, record(1), std::string(10'000, 'x')));
    EXPECT_FALSE(platform::path_exists(torrent_file_path(folder.path(), record(1).info_hash)));
}

TEST_F(SessionStoreTest, LeavesAFileThatDoesNotParseAlone) {
    ASSERT_OK(platform::create_file(folder / "session.json", "{"));
    EXPECT_THAT(failure_of(JsonSessionPersistenceStore::open(folder.path())),
                StartsWith("error deserializing session database: "));
    EXPECT_EQ(platform::read_file(folder / "session.json").value(), "{");
}

}  // namespace
}  // namespace qv::engine
