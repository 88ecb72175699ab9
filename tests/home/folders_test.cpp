#include "src/home/folders.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <string>

#include "platform/environment.h"

namespace qv::home {
namespace {

constexpr const char* variables[] = {"QV_GUEST_DIR", "QVUI_DATA_DIR", "APPDATA",
                                     "LOCALAPPDATA", "QVUI_PAYLOAD",  "QVUI_RESOURCES"};

struct Case {
    const char* what;
    std::map<std::string, std::string> environment;
    std::string data;
    std::string cache;
    bool guest = false;
};

TEST(Folders, FollowTheEnvironmentInItsOrder) {
    const Case cases[] = {
        {"installed",
         {{"APPDATA", "/r"}, {"LOCALAPPDATA", "/l"}},
         "/r/app.quorvane2",
         "/l/app.quorvane2/cache"},
        {"no local folder", {{"APPDATA", "/r"}}, "/r/app.quorvane2", "/r/app.quorvane2/cache"},
        {"no folder at all", {}, "app.quorvane2", "app.quorvane2/cache"},
        {"chosen", {{"APPDATA", "/r"}, {"LOCALAPPDATA", "/l"}, {"QVUI_DATA_DIR", "/d"}}, "/d", "/d/cache"},
        {"chosen, empty", {{"LOCALAPPDATA", "/l"}, {"QVUI_DATA_DIR", ""}}, "", "cache"},
        {"guest",
         {{"LOCALAPPDATA", "/l"}, {"QVUI_DATA_DIR", "/d"}, {"QV_GUEST_DIR", "/g"}},
         "/g",
         "/g/cache",
         true},
        {"guest, empty",
         {{"APPDATA", "/r"}, {"QV_GUEST_DIR", ""}},
         "/r/app.quorvane2",
         "/r/app.quorvane2/cache"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        for (const char* name : variables) platform::remove_environment(name);
        for (const auto& [name, value] : c.environment) platform::set_environment(name, value);
        EXPECT_EQ(resolve_data_dir(), c.data);
        EXPECT_EQ(resolve_cache_dir(), c.cache);
        EXPECT_EQ(guest_dir_env_is_set(), c.guest);
        EXPECT_EQ(guest_update_block_reason().has_value(), c.guest);
    }
}

TEST(Folders, TakeTheInterfaceFromTheSourceTreeUnlessAnotherIsNamed) {
    EXPECT_FALSE(installed_layout_present());
    platform::remove_environment("QVUI_PAYLOAD");
    EXPECT_THAT(resolve_ui_package_path().native(), testing::EndsWith("/interface/interface.js"));
    platform::set_environment("QVUI_PAYLOAD", "");
    EXPECT_EQ(resolve_ui_package_path(), "");
    platform::set_environment("QVUI_RESOURCES", "/somewhere");
    EXPECT_EQ(resolve_resources_dir(), "/somewhere");
}

}  // namespace
}  // namespace qv::home
