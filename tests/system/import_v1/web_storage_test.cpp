#include "src/system/import_v1/web_storage.h"

#include <gmock/gmock.h>

#include "platform/file_lock.h"
#include "platform/files.h"
#include "src/system/import_v1/staging.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/web_storage.h"

namespace qv::system {
namespace {

namespace fs = std::filesystem;
using namespace std::literals;
using test::failure_of;
using test::WebStorage;
using testing::ElementsAre;
using testing::Pair;
using testing::StartsWith;

TEST(WebStorageParser, KeepsOnlySettingsThatAreText) {
    WebStorageParser parser;
    for (const auto key :
         {"VERSION"sv, "_"sv, "_o"sv, "_o\0"sv, "o\0\1quorvane.a"sv, "_o\0\1other"sv, "_o\0\2quorvane.a"sv})
        parser.add(key, "\1x");
    parser.add("_o\0\1quorvane.no-bytes"sv, "");
    parser.add("_o\0\1quorvane.no-text"sv, "\2x");
    parser.add("_o\0\1quorvane.empty"sv, "\1");
    parser.add("_o\0\1quorvane.\xe9"sv, "\1\x80\xff");
    parser.add("_o\0\0q\0u\0o\0r\0v\0a\0n\0e\0.\0\x2f\x04"sv, "\0\x3d\xd8\x00\xde\x3d\xd8x\0odd"sv);
    EXPECT_THAT(std::move(parser).finish(),
                ElementsAre(Pair("quorvane.empty", ""), Pair("quorvane.é", "\u0080ÿ"),
                            Pair("quorvane.Я", "😀\ufffdx\u646f")));
}

TEST(WebStorageParser, PrefersTheInterfacesOriginThenTheLargestThenTheLast) {
    const auto chosen = [](const std::vector<std::string>& origins) {
        WebStorageParser parser;
        for (const std::string& origin : origins) parser.add("_" + origin + "\0\1quorvane.a"s, "\1" + origin);
        return std::move(parser).finish().at(0).second;
    };
    EXPECT_EQ(chosen({"a", "a", "http://app.localhost", "z", "z"}), "http://app.localhost");
    EXPECT_EQ(chosen({"a", "a", "b"}), "a");
    EXPECT_EQ(chosen({"b", "a"}), "b");
}

struct Staging : testing::Test {
    Result<std::vector<WebStorageEntry>> read(const std::vector<std::string>& folders) {
        PreviousVersion copy;
        for (const std::string& folder : folders) copy.storage_dirs.push_back(home / folder);
        return read_previous_web_storage(home.path(), copy);
    }
    fs::path old_file(std::string_view part_of_name) const {
        for (const auto& entry : fs::directory_iterator(home / "old")) {
            if (entry.path().filename().native().contains(part_of_name)) return entry.path();
        }
        return {};
    }

    const test::TemporaryFolder home;
};

TEST_F(Staging, ReadsTheFolderWithTheMostSettings) {
    WebStorage(home / "one").set("quorvane.a", "one");
    WebStorage(home / "other").set("quorvane.a", "other");
    WebStorage(home / "two")
        .set("quorvane.b", "2")
        .set("quorvane.c", "3")
        .compact()
        .remove("quorvane.c")
        .set("quorvane.a", "1");
    WebStorage(home / "none").set("unrelated", "");
    fs::create_directories(home / "empty");
    fs::create_directories(home / "import/left by an earlier process");

    EXPECT_THAT(read({"one", "two"}).value(), ElementsAre(Pair("quorvane.a", "1"), Pair("quorvane.b", "2")));
    EXPECT_THAT(read({"one", "other"}).value(), ElementsAre(Pair("quorvane.a", "one")));
    EXPECT_THAT(read({"missing", "one"}).value(), ElementsAre(Pair("quorvane.a", "one")));
    EXPECT_THAT(read({"none"}).value(), ElementsAre());
    EXPECT_THAT(failure_of(read({"empty", "none"})), StartsWith("leveldb: "));
    EXPECT_THAT(failure_of(read({"empty", "missing"})),
                StartsWith("cannot read " + (home / "missing: ").native()));
    EXPECT_TRUE(fs::is_empty(home / "import"));  // copies that stayed could fill the disk
}

TEST_F(Staging, ReportsADamagedDatabaseOrReadsItRight) {
    WebStorage(home / "old").set("quorvane.a", "1").compact().set("quorvane.b", "2").set("quorvane.c", "3");
    for (const auto& [name, step] : {std::pair{".ldb", 5U}, {"MANIFEST", 1U}, {".log", 1U}}) {
        const fs::path file = old_file(name);
        const std::string whole = platform::read_file(file).value();
        for (std::size_t at = 0; at < whole.size(); at += step) {
            std::string damaged = whole;
            damaged[at] ^= 0x10;
            ASSERT_OK(platform::replace_file(file, damaged, {.durable = false}));
            if (const auto entries = read({"old"})) {
                ASSERT_THAT(*entries, ElementsAre(Pair("quorvane.a", "1"), Pair("quorvane.b", "2"),
                                                  Pair("quorvane.c", "3")))
                    << name << " at " << at;
            }
        }
        ASSERT_OK(platform::replace_file(file, whole, {.durable = false}));
    }
}

TEST_F(Staging, ATornLogCostsOnlyItsLastWrite) {
    const std::string several_blocks(70'000, 'x');
    WebStorage(home / "old").set("quorvane.a", several_blocks).set("quorvane.b", several_blocks);
    const std::string log = platform::read_file(old_file(".log")).value();
    EXPECT_EQ(read({"old"}).value().size(), 2U);
    for (const std::size_t kept : {log.size() / 2 + 5, log.size() / 2 + 100, log.size() - 1}) {
        for (const std::size_t zeros : {std::size_t{0}, log.size() - kept}) {
            ASSERT_OK(platform::replace_file(old_file(".log"), log.substr(0, kept) + std::string(zeros, '\0'),
                                             {.durable = false}));
            EXPECT_THAT(read({"old"}).value(), ElementsAre(Pair("quorvane.a", several_blocks)));
        }
    }
}

TEST_F(Staging, IsSweptOfWhatACrashLeftAndOfNothingThatIsBeingRead) {
    WebStorage(home / "old").set("quorvane.a", "1");
    const fs::path copy = home / "import/token/0";
    fs::create_directories(copy);
    {
        const auto another_player = platform::FileLock::shared(home / "import.lock");
        sweep_import_staging(home.path());
        EXPECT_THAT(read({"old"}).value(), ElementsAre(Pair("quorvane.a", "1")));
        EXPECT_TRUE(fs::exists(copy));
    }
    sweep_import_staging(home.path());
    EXPECT_FALSE(fs::exists(home / "import"));
}

TEST_F(Staging, StaysWhereNoLockTellsWhetherItIsBeingRead) {
    WebStorage(home / "old").set("quorvane.a", "1");
    fs::create_directories(home / "import/token/0");
    fs::create_directory(home / "import.lock");  // so it cannot be locked
    EXPECT_THAT(read({"old"}).value(), ElementsAre(Pair("quorvane.a", "1")));
    EXPECT_TRUE(fs::exists(home / "import/token/0"));
}

}  // namespace
}  // namespace qv::system
