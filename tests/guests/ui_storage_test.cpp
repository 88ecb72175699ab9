#include "src/guests/ui_storage.h"

#include <gtest/gtest.h>

namespace qv::guests {
namespace {

struct Case {
    const char* what;
    const char* entries;
    const char* batch;
    const char* result;
};

void check(std::initializer_list<Case> cases) {
    for (const Case& each : cases) {
        auto entries = parse_json(each.entries).value().array();
        persist_ui_storage(entries, parse_json(each.batch).value());
        EXPECT_EQ(write_json(entries), write_json(parse_json(each.result).value())) << each.what;
    }
}

TEST(UiStorage, TakesPlainEntriesAsTheyAre) {
    check({
        {"the first of two entries counts", R"([["a","1"],["a","2"],{"odd":1}])",
         R"({"changes":[{"k":"a","v":"3"},{"k":"b","v":"not { json"}]})",
         R"([["a","3"],["a","2"],{"odd":1},["b","not { json"]])"},
        {"removals", R"([["a","1"],["a","2"],["b","1"]])",
         R"({"changes":[{"k":"a"},{"k":"b","v":7},{"k":"c"}]})", R"([["a","2"]])"},
        {"malformed changes", R"([["a","1"]])",
         R"({"changes":[1,{"v":"2"},{"k":1,"v":"2"},{"k":"a","p":[],"v":"2"}],"stores":{},"lists":1,"recent":[]})",
         R"([["a","1"]])"},
        {"malformed batches", R"([["a","1"]])", R"({"changes":{"k":"a"}})", R"([["a","1"]])"},
        {"no batch at all", R"([["a","1"]])", "[]", R"([["a","1"]])"},
    });
}

TEST(UiStorage, MergesStoresItemByItem) {
    check({
        {"new items go last, others keep their place", R"([["s","{\"a\":1,\"b\":2,\"c\":3}"]])",
         R"({"stores":["s"],"changes":[{"k":"s","e":{"b":{"x":0},"d":4}},{"k":"s","v":"whole"}]})",
         R"([["s","{\"a\":1,\"b\":{\"x\":0},\"c\":3,\"d\":4}"]])"},
        {"the last item takes a removed one's place", R"([["s","{\"a\":1,\"b\":2,\"c\":3}"]])",
         R"({"stores":["s"],"changes":[{"k":"s","e":{},"r":["a","none",1]}]})",
         R"([["s","{\"c\":3,\"b\":2}"]])"},
        {"what is no store becomes one", R"([["s","[1]"]])", R"({"changes":[{"k":"s","e":{"a":1}}]})",
         R"([["s","{\"a\":1}"]])"},
        {"a store can be removed", R"([["s","{}"]])", R"({"stores":["s"],"changes":[{"k":"s"}]})", "[]"},
    });
}

// What the viewer has cleared must not come back from a window that still knows it.
TEST(UiStorage, BringsNothingBackFromBeforeTheLastClearing) {
    const char* entries = R"([["quorvane.forgotten","{\"cleared\":100}"],["when"," "],["then","200.5"]])";
    const auto result = [](const char* kept) {
        return R"([["quorvane.forgotten","{\"cleared\":100}"],["when"," "],["then","200.5"],["s",")" +
               std::string(kept) + "\"]]";
    };
    const std::string items =
        R"("changes":[{"k":"s","e":{"a":{"ts":99.5},"b":{"ts":100},"c":{"ts":201},"d":{}}}]})";
    const std::string two = result(R"({\"c\":{\"ts\":201},\"d\":{}})");
    const std::string three = result(R"({\"b\":{\"ts\":100},\"c\":{\"ts\":201},\"d\":{}})");
    check({
        {"the whole history", entries, (R"({"stores":["s"],)" + items).c_str(), three.c_str()},
        {"the recent films as well", entries,
         (R"({"stores":["s"],"recent":{"keys":["s"],"cleared":"then"},)" + items).c_str(), two.c_str()},
        {"a time that is none", entries,
         (R"({"stores":["s"],"recent":{"keys":["s"],"cleared":"when"},)" + items).c_str(), three.c_str()},
    });
}

TEST(UiStorage, KeepsPrivateMediaOut) {
    const char* excluding = R"([["quorvane.history","{\"excluded\":[\"/own\",\"torrent:abc\"]}"]])";
    const char* off = R"([["quorvane.history","{\"enabled\":false}"],["l","[]"],["s","{\"/a\":1}"]])";
    check({
        {"items of stores", excluding,
         R"({"stores":["quorvane.covers","quorvane.torrents"],"changes":[
             {"k":"quorvane.covers","e":{"/own/a\n1":1,"/b\n/own/a":2}},
             {"k":"quorvane.torrents","e":{"ABC":1,"DEF":2}},
             {"k":"other","e":{"/own/a":1}}]})",
         R"([["quorvane.history","{\"excluded\":[\"/own\",\"torrent:abc\"]}"],
             ["quorvane.covers","{\"/b\\n/own/a\":2}"],["quorvane.torrents","{\"DEF\":2}"],
             ["other","{\"/own/a\":1}"]])"},
        {"elements of lists", excluding,
         R"({"lists":["l","m"],"changes":[{"k":"l","v":"[\"/own/a\",1, \"/b\"]"},{"k":"m","v":"{}"}]})",
         R"([["quorvane.history","{\"excluded\":[\"/own\",\"torrent:abc\"]}"],["l","[\"/b\"]"]])"},
        {"everything while nothing is remembered", off,
         R"({"lists":["l"],"stores":["s"],"changes":[{"k":"l","v":"[\"/b\"]"},{"k":"s","e":{"/b":1},"r":["/a"]}]})",
         R"([["quorvane.history","{\"enabled\":false}"],["l","[]"],["s","{}"]])"},
        {"by the settings of the same batch, wherever they stand in it", "[]",
         R"({"lists":["l"],"changes":[{"k":"l","v":"[\"/own/a\",\"/b\"]"},{"k":"h","p":{"add":["/own"]}}]})",
         R"([["h","{\"excluded\":[\"/own\"]}"],["quorvane.privacyPurge","1"],["l","[\"/b\"]"]])"},
    });
}

TEST(UiStorage, PatchesTheHistorySettings) {
    check({
        {"lists and members", R"([["h","{\"x\":1,\"excluded\":[\"/a\",2,\"/b\"]}"]])",
         R"({"changes":[{"k":"h","p":{"del":["/a","/c"],"set":{"y":[],"x":2}}}]})",
         R"([["h","{\"x\":2,\"excluded\":[\"/b\"],\"y\":[]}"]])"},
        {"the list of allowed folders appears when it is needed", "[]",
         R"({"changes":[{"k":"h","p":{"allowDel":[]}}]})", R"([["h","{\"excluded\":[],\"allowed\":[]}"]])"},
        {"a text that is added and taken away", R"([["h","{\"excluded\":[\"/a\"]}"]])",
         R"({"changes":[{"k":"h","p":{"add":["/a","/b"],"del":["/a","/b"]}}]})",
         R"([["h","{\"excluded\":[\"/b\"]}"],["quorvane.privacyPurge","1"]])"},
    });
}

// Settings that exclude more also clean up what is stored already.
TEST(UiStorage, PurgesWhatHasBecomePrivate) {
    const std::string named = R"({"lists":["l"],"stores":["s","one","array"],"changes":[{"k":"h","p":)";
    const auto batch = [&](const char* patch) { return named + patch + "}]}"; };
    const auto stored = [](const char* settings, const char* rest) {
        return R"([["h",")" + std::string(settings) + "\"]," + rest + "]";
    };
    const char* full =
        R"(["l","[\"/own/a\",7,\"magnet:x\",\"/b\"]"],["s","{\"/own/a\":1,\"torrent:x\":2,\"/b\":3}"],
                          ["one","{\"path\":\"/own/a\",\"/own/b\":1}"],["array","[\"/own/a\"]"],["free","[\"/own/a\"]"])";
    const char* purged = R"(["l","[7,\"magnet:x\",\"/b\"]"],["s","{\"torrent:x\":2,\"/b\":3}"],
                            ["array","[]"],["free","[\"/own/a\"]"],["quorvane.privacyPurge","1"])";
    const std::string excluded = batch(R"({"add":["/own"]})");
    const std::string first_allowed = batch(R"({"allowAdd":["/b"]})");
    const std::string more_allowed = batch(R"({"allowAdd":["/c"]})");
    const std::string less_allowed = batch(R"({"allowDel":["/own"]})");
    const std::string without_links = batch(R"({"set":{"allowLinks":false}})");
    const std::string before = stored("{}", full);
    const std::string allowing =
        stored(R"({\"excluded\":[],\"allowed\":[\"/b\",\"/own\"],\"allowLinks\":true})", full);
    const char* torrents = R"(["quorvane.torrentRoot","/own/torrents"],["l","[\"magnet:x\",\"/b\"]"])";
    const char* without_torrents =
        R"(["quorvane.torrentRoot","/own/torrents"],["l","[\"/b\"]"],["quorvane.privacyPurge","1"])";
    check({
        {"a new excluded folder", before.c_str(), excluded.c_str(),
         stored(R"({\"excluded\":[\"/own\"]})", purged).c_str()},
        {"the first allowed folder", before.c_str(), first_allowed.c_str(),
         stored(R"({\"excluded\":[],\"allowed\":[\"/b\"]})", purged).c_str()},
        {"one folder less", allowing.c_str(), less_allowed.c_str(),
         stored(R"({\"excluded\":[],\"allowed\":[\"/b\"],\"allowLinks\":true})", purged).c_str()},
        {"one folder more", allowing.c_str(), more_allowed.c_str(),
         stored(R"({\"excluded\":[],\"allowed\":[\"/b\",\"/own\",\"/c\"],\"allowLinks\":true})", full)
             .c_str()},
        {"the folder of torrents", stored("{}", torrents).c_str(), excluded.c_str(),
         stored(R"({\"excluded\":[\"/own\"]})", without_torrents).c_str()},
        {"others than the folder of torrents", stored("{}", torrents).c_str(), first_allowed.c_str(),
         stored(R"({\"excluded\":[],\"allowed\":[\"/b\"]})",
                (std::string(torrents) + R"(,["quorvane.privacyPurge","1"])").c_str())
             .c_str()},
        {"links no more, though nothing stored is one", allowing.c_str(), without_links.c_str(),
         stored(R"({\"excluded\":[],\"allowed\":[\"/b\",\"/own\"],\"allowLinks\":false})",
                (std::string(full) + R"(,["quorvane.privacyPurge","1"])").c_str())
             .c_str()},
    });
}

}  // namespace
}  // namespace qv::guests
