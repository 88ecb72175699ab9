// What cmake/services.cmake lets into a build.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/processes.h"

namespace qv::home {
namespace {

// The complaint, or "" when the variables are accepted.
std::string configure(const std::vector<std::string>& variables) {
    platform::Command command{.program = QV_CMAKE};
    for (const std::string& variable : variables) command.arguments.push_back("-DQV_" + variable);
    command.arguments.insert(command.arguments.end(), {"-P", QV_SERVICES_SCRIPT});
    return platform::run_program(command).value().errors;
}

TEST(Services, ConfiguringRefusesWhatIsUnsafeOrMalformed) {
    const std::string key(64, 'a');
    const std::string base64_key = std::string(43, 'A') + "=";
    EXPECT_EQ(configure({"UPDATE_ORIGIN=https://updates.test", "UPDATE_KEYS=" + key + ";" + key,
                         "ANNOUNCE_KEYS=" + base64_key, "RELEASE_BASE=https://files.test:8443/a/b"}),
              "");

    const std::pair<std::vector<std::string>, std::string> refused[] = {
        {{"SITE_ORIGIN=http://site.test"}, "QV_SITE_ORIGIN is malformed"},
        {{"SITE_ORIGIN=https://site.test/"}, "QV_SITE_ORIGIN is malformed"},
        {{"SITE_ORIGIN=https://a.test;https://b.test"}, "takes one value"},
        {{"UPDATE_KEYS=" + key + "0"}, "QV_UPDATE_KEYS is malformed"},
        {{"ANNOUNCE_KEYS=" + key}, "QV_ANNOUNCE_KEYS is malformed"},
        {{"SUBTITLES_API_KEY=a\"b"}, "QV_SUBTITLES_API_KEY is malformed"},
        {{"UPDATE_ORIGIN=https://updates.test", "UPDATE_KEYS=" + key}, "serves signed feeds"},
        {{"PLUGIN_INDEX_URL=https://site.test/plugins/index.json"}, "is a signed feed"},
        {{"UPDATE_KEYS=" + key, "PLUGIN_INDEX_KEYS=" + std::string(64, 'A')}, "holds one of"},
    };
    for (const auto& [variables, complaint] : refused) {
        EXPECT_THAT(configure(variables), testing::HasSubstr(complaint));
    }
}

}  // namespace
}  // namespace qv::home
