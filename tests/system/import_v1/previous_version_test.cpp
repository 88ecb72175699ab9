#include "src/system/import_v1/previous_version.h"

#include <gmock/gmock.h>

#include "platform/registry.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::system {
namespace {

namespace fs = std::filesystem;
using test::TemporaryVariable;
using testing::ElementsAre;

struct PreviousVersions : testing::Test {
    fs::path make_storage(const fs::path& web_view) const {
        fs::path storage = home / web_view / "Default/Local Storage/leveldb";
        fs::create_directories(storage);
        return storage;
    }
    static void register_for_magnets(const std::string& command) {
        auto edit = platform::RegistryEdit::begin();
        ASSERT_OK(edit);
        edit->tree.set_value(R"(Software\Classes\Quorvane.Magnet\shell\open\command)", "", command);
        ASSERT_OK(edit->save());
    }
    static std::string kinds_found() {
        std::string kinds;
        for (const PreviousVersion& copy : find_previous_version()) kinds += copy.kind + " ";
        return kinds;
    }

    const test::TemporaryFolder home;
    const TemporaryVariable roaming{"APPDATA", (home / "roaming").native()};
    const TemporaryVariable local{"LOCALAPPDATA", (home / "local").native()};
    const TemporaryVariable data{"QVUI_DATA_DIR", std::nullopt};
};

TEST_F(PreviousVersions, AreLookedForAsTheSwitchesSay) {
    EXPECT_EQ(kinds_found(), "");
    make_storage("local/app.quorvane/EBWebView");
    const struct {
        std::optional<std::string> import, data_dir, guest_dir;
        bool found;
    } cases[] = {
        {{}, {}, {}, true},    {"0", {}, {}, false},   {{}, "", {}, false}, {"10", "/d", {}, false},
        {"1", "/d", {}, true}, {"1", {}, "/g", false}, {"2", {}, "", true},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        const TemporaryVariable import("QVUI_IMPORT_V1", each.import);
        const TemporaryVariable data_dir("QVUI_DATA_DIR", each.data_dir);
        const TemporaryVariable guest_dir("QV_GUEST_DIR", each.guest_dir);
        EXPECT_EQ(kinds_found(), each.found ? "installed " : "");
        EXPECT_EQ(resolve_previous_version("installed").has_value(), each.found);
    }
}

TEST_F(PreviousVersions, IncludeThePortableCopyThatOpensMagnetLinks) {
    make_storage("local/app.quorvane/EBWebView");
    make_storage("stick/.data/webview");
    const std::string program = home / "stick/old.exe";
    register_for_magnets(program);
    EXPECT_EQ(kinds_found(), "installed ");

    fs::create_directory(home / "stick/.portable");
    for (const std::string& command :
         {program, program + " /a/b", '"' + program + R"(" "%1")", '"' + program}) {
        register_for_magnets(command);
        EXPECT_EQ(kinds_found(), "installed portable ") << command;
    }
    register_for_magnets(R"("" )" + program);
    EXPECT_EQ(kinds_found(), "installed ");
}

TEST_F(PreviousVersions, MayBeNamedByTheirFolder) {
    const std::string id = "portable:" + (home / "stick").native();
    EXPECT_EQ(test::failure_of(resolve_previous_version(id)), "not_found");
    const fs::path plain = make_storage("stick/.data/webview");
    const fs::path nested = make_storage("stick/.data/webview/EBWebView");

    const TemporaryVariable no_search("QVUI_IMPORT_V1", "0");
    const auto copy = resolve_previous_version(id);
    ASSERT_OK(copy);
    EXPECT_EQ(copy->id, id);
    EXPECT_THAT(copy->storage_dirs, ElementsAre(nested, plain));
    for (const char* folder : {"stick/", "stick/.data", "stick/.data/"})
        EXPECT_EQ(portable_previous_version(home / folder), *copy) << folder;

    const TemporaryVariable guest("QV_GUEST_DIR", "/guest");
    EXPECT_EQ(test::failure_of(resolve_previous_version(id)), "not_found");
}

}  // namespace
}  // namespace qv::system
