#include "src/system/file_types/associations.h"

#include <gmock/gmock.h>

#include "tests/support/results.h"
#include "tests/support/scratch_desktop.h"
#include "tests/support/temporary_folder.h"

namespace qv::system {
namespace {

using platform::Registry;
using platform::Root;
using State = AssociationState;

constexpr const char* markers = R"(Software\Quorvane2\Associations)";

struct AssociationTree : testing::Test {
    std::string in_classes(const std::string& key, const std::string& name = "") const {
        return tree.value(Root::classes, key, name).value_or("(none)");
    }

    const std::vector<Group>& groups = builtin_file_types().groups;
    const std::string program = "/bin/true";
    Registry tree;
};

TEST_F(AssociationTree, EveryTypeIsOfferedAndOnlyUnchosenDefaultsAreTakenAndGivenBack) {
    tree.set_value(R"(Software\Classes\.mkv)", "", "Other.mkv");
    tree.set_value(R"(Software\Classes\.m4v)", "", "quorvane2.mp4");
    tree.set_value(R"(Software\Classes\.mp4)", "", "Chosen.mp4");
    tree.set_value(R"(Software\Microsoft\Windows\CurrentVersion\Explorer\FileExts\.mp4\UserChoice)", "ProgId",
                   "x");
    tree.set_value(markers, "/bin/false", "3");
    tree.set_value(markers, "/gone/quorvane2", "3");
    write_associations(tree, groups, program);
    EXPECT_EQ(association_state(tree, groups, program), State::all);
    EXPECT_EQ(tree.value_names(Root::user, R"(Software\Quorvane2\Capabilities\FileAssociations)").size(),
              62U);
    EXPECT_THAT(tree.value_names(Root::user, markers), testing::ElementsAre("/bin/false", program));
    EXPECT_EQ(in_classes("Quorvane2.mkv"), "MKV video file");
    EXPECT_EQ(in_classes(R"(Quorvane2.Magnet\shell\open\command)"), R"("/bin/true" "%1")");
    EXPECT_EQ(in_classes(".mkv"), "Quorvane2.mkv");
    EXPECT_EQ(in_classes(".qvplugin"), "Quorvane2.qvplugin");
    EXPECT_EQ(in_classes(".m4v", "Quorvane2.m4v_backup"), "");
    EXPECT_EQ(in_classes(".mp4"), "Chosen.mp4");
    EXPECT_EQ(in_classes(".mp4", "Quorvane2.mp4_backup"), "(none)");
    EXPECT_EQ(in_classes(".mp3"), "(none)");
    EXPECT_EQ(in_classes(R"(.mp3\OpenWithProgids)", "Quorvane2.mp3"), "");

    tree.set_value(R"(Software\Classes\.mkv)", "", "Later.mkv");
    write_associations(tree, groups, program);  // keeps the first backup
    tree.set_value(R"(Software\Classes\.avi)", "", "Later.avi");
    remove_associations(tree, groups, program);
    EXPECT_EQ(association_state(tree, groups, program), State::none);
    EXPECT_EQ(in_classes(".mkv"), "Other.mkv");
    EXPECT_EQ(in_classes(".avi"), "Later.avi");
    EXPECT_THAT(tree.value_names(Root::classes, ".m4v"), testing::IsEmpty());
    EXPECT_FALSE(tree.has_key(Root::user, R"(Software\Quorvane2\Capabilities)"));
    EXPECT_THAT(tree.value_names(Root::user, markers), testing::ElementsAre("/bin/false"));
}

TEST_F(AssociationTree, AnyMissingPieceMakesItPartial) {
    write_associations(tree, groups, program);
    for (const char* key :
         {markers, R"(Software\Classes\Quorvane2.weba)", R"(Software\RegisteredApplications)",
          R"(Software\Classes\Quorvane2.Magnet\shell)",
          R"(Software\Quorvane2\Capabilities\URLAssociations)"}) {
        Registry damaged = tree;
        damaged.remove_key(key);
        EXPECT_EQ(association_state(damaged, groups, program), State::some) << key;
        remove_associations(damaged, groups, program);
        EXPECT_EQ(association_state(damaged, groups, program), State::none) << key;
    }
}

struct Associations : testing::Test {
    test::TemporaryFolder home;
    test::ScratchDesktop desktop{home.path()};
};

TEST_F(Associations, ACopyLeavesWhatAnotherHasTakenOver) {
    ASSERT_OK(register_file_associations("/bin/true"));
    ASSERT_OK(register_file_associations("/bin/false"));
    EXPECT_EQ(read_association_state("/bin/true"), State::none);
    ASSERT_OK(unregister_file_associations("/bin/true"));
    EXPECT_EQ(read_association_state("/bin/false"), State::all);
    EXPECT_EQ(desktop.opener_of("video/x-matroska"), "app.quorvane2.desktop");

    ASSERT_OK(platform::remove_file(home / ".local/share/applications/app.quorvane2.desktop"));
    EXPECT_EQ(read_association_state("/bin/false"), State::some);
}

TEST_F(Associations, NothingIsTakenWhenTheTreeCannotKeepTheBackups) {
    ASSERT_OK(platform::create_file(home / "roaming", ""));
    EXPECT_FALSE(register_file_associations("/bin/true"));
    EXPECT_EQ(read_association_state("/bin/true"), State::none);
    EXPECT_EQ(desktop.opener_of("video/x-matroska"), "");
}

}  // namespace
}  // namespace qv::system
