#include "platform/registry.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/files.h"
#include "tests/support/second_process.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::platform {
namespace {

using testing::ElementsAre;

class Registrations : public testing::Test {
protected:
    Registrations() {
        if (test::played_part().empty()) roaming_.emplace("APPDATA", folder_.path().native());
    }

    test::TemporaryFolder folder_;
    std::optional<test::TemporaryVariable> roaming_;
    const std::filesystem::path file_ = folder_ / "app.quorvane2" / "registry.json";
};

TEST_F(Registrations, AreFoundWhateverTheCase) {
    auto edit = RegistryEdit::begin().value();
    edit.tree.set_value(R"(Software\Classes\.MKV)", "Quorvane2.mkv_backup", "VLC.mkv");
    edit.tree.set_value(R"(software\classes\.mkv)", "", "Quorvane2.mkv");
    edit.tree.set_value(R"(Software\Classes\.mkvx\open)", "", "other");
    ASSERT_TRUE(edit.save());

    auto now = Registry::read().value();
    EXPECT_EQ(now.value(Root::user, R"(SOFTWARE\Classes\.mkv)", ""), "Quorvane2.mkv");
    EXPECT_EQ(now.value(Root::user, R"(SOFTWARE\Classes\.mkv)", "none"), std::nullopt);
    EXPECT_THAT(now.value_names(Root::user, R"(Software\Classes\.mkv)"),
                ElementsAre("", "Quorvane2.mkv_backup"));
    EXPECT_TRUE(now.has_key(Root::user, "software"));
    EXPECT_FALSE(now.has_key(Root::user, "soft"));

    EXPECT_TRUE(now.remove_value(R"(Software\Classes\.mkv)", "QUORVANE2.MKV_BACKUP"));
    EXPECT_FALSE(now.remove_value(R"(Software\Classes\.mkv)", "quorvane2.mkv_backup"));
    EXPECT_TRUE(now.remove_key(R"(Software\Classes\.mkv)"));
    EXPECT_FALSE(now.has_key(Root::user, R"(Software\Classes\.mkv)"));
    EXPECT_TRUE(now.has_key(Root::user, R"(Software\Classes\.mkvx)"));
}

TEST_F(Registrations, OfTheUserComeBeforeThoseOfTheMachine) {
    ASSERT_TRUE(create_folders(file_.parent_path()));
    ASSERT_TRUE(create_file(file_, R"({"user": {"Software\\Classes\\.mkv": {"": "mine"}},
        "machine": {"Software\\Classes\\.MKV": {"": "theirs", "type": "video"}, "Software\\Classes\\.avi": {}}})"));
    const auto now = Registry::read().value();
    EXPECT_EQ(now.value(Root::classes, ".mkv", ""), "mine");
    EXPECT_EQ(now.value(Root::classes, ".mkv", "type"), "video");
    EXPECT_EQ(now.value(Root::machine, R"(Software\Classes\.mkv)", ""), "theirs");
    EXPECT_THAT(now.value_names(Root::classes, ".mkv"), ElementsAre("", "type"));
    EXPECT_TRUE(now.has_key(Root::classes, ".avi"));

    ASSERT_TRUE(RegistryEdit::begin()->save());
    EXPECT_EQ(Registry::read()->value(Root::machine, R"(Software\Classes\.mkv)", ""), "theirs");
}

TEST_F(Registrations, OfSeveralProcessesAreAllKept) {
    if (const auto part = test::played_part(); !part.empty()) {
        for (int n = 0; n < 20; ++n) {
            auto edit = RegistryEdit::begin().value();
            edit.tree.set_value("Counts", part + std::to_string(n), "x");
            ASSERT_TRUE(edit.save());
        }
        return test::say("done");
    }
    test::SecondProcess one("one");
    test::SecondProcess two("two");
    EXPECT_EQ(one.heard(), "done");
    EXPECT_EQ(two.heard(), "done");
    EXPECT_EQ(Registry::read()->value_names(Root::user, "Counts").size(), 40U);
}

TEST_F(Registrations, ThatCannotBeReadAreNeverOverwritten) {
    ASSERT_TRUE(create_folders(file_.parent_path()));
    ASSERT_TRUE(create_file(file_, "{broken"));
    EXPECT_THAT(RegistryEdit::begin().error().message(), testing::StartsWith(file_.native() + ": "));
    EXPECT_EQ(read_file(file_), "{broken");
}

}  // namespace
}  // namespace qv::platform
