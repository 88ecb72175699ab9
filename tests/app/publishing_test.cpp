// docs/feeds.md: its commands, run on its examples, make lists that the player accepts.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/digest.h"
#include "base/text.h"
#include "platform/files.h"
#include "platform/processes.h"
#include "src/plugins/index/signed_index.h"
#include "src/update/announce/selection.h"
#include "tests/support/temporary_folder.h"

namespace qv::test {
namespace {

// The page's first block of this language from `position` on.
std::string next_block(const std::string& page, const std::string& language, std::size_t& position) {
    const std::string fence = "\n```";
    position = page.find(fence + language + "\n", position) + fence.size() + language.size() + 1;
    return page.substr(position, page.find(fence, position) - position);
}

TEST(Publishing, ListsMadeAsThePageSaysAreAccepted) {
    const std::string page = platform::read_file(QV_SOURCE_FOLDER "/docs/feeds.md").value();
    std::size_t position = 0;
    const std::string commands = next_block(page, "sh", position);
    const TemporaryFolder folder;
    for (const char* file : {"index.json", "feed.json"})
        std::ofstream(folder / file) << next_block(page, "json", position);
    const auto made = platform::run_program(
        {.program = "/bin/sh", .arguments = {"-ec", commands}, .folder = folder.path()});
    ASSERT_EQ(made.value().exit_code, 0) << made->errors;
    const auto text_of = [&](const char* file) { return platform::read_file(folder / file).value(); };

    const auto index_keys = parse_ed25519_key_lines(text_of("QV_PLUGIN_INDEX_KEYS")).value();
    const auto index = plugins::verify_plugin_index(folder / "seen", text_of("index.json"),
                                                    text_of("index.json.sig"), index_keys);
    ASSERT_TRUE(index) << index.error().message;
    EXPECT_EQ(index->plugins.at(0).id, "hello");

    const std::string announce_key(trim(text_of("QV_ANNOUNCE_KEYS")));
    const auto feed = update::verify_signed_feed(text_of("feed.json"), text_of("feed.json.sig"),
                                                 update::parse_feed_signing_keys({&announce_key, 1}));
    ASSERT_TRUE(feed) << feed.error().message();
    using std::chrono::sys_days;
    const update::AudienceContext viewer{.version = "2.1.0", .now = sys_days(std::chrono::May / 1 / 2027)};
    EXPECT_TRUE(update::announcement_item_matches(feed->entries().at(0), viewer));
}

}  // namespace
}  // namespace qv::test
