#include "host/module.h"

#include <gtest/gtest.h>

namespace qv::host {
namespace {

void nothing() {}

// A module with a mistake in it must never run half: the first mistake is kept and names its place.
TEST(Module, KeepsTheFirstMistake) {
    const struct {
        const char* what;
        void (*build)(Module&);
        const char* error;
    } cases[] = {
        {"sound",
         [](Module& module) {
             module.at_once("setProperty", {"name", "value"}, [](std::string, Json) {});
             module.by_promise("$work_2", {}, [](const Caller&) {});
             module.event("done");
         },
         ""},
        {"no identifier", [](Module& module) { module.at_once("2nd", {}, nothing); },
         "`2nd` has no usable name"},
        {"a word of the language", [](Module& module) { module.at_once("delete", {}, nothing); }, "`delete`"},
        {"a name that every module has", [](Module& module) { module.at_once("on", {}, nothing); }, "`on`"},
        {"twice",
         [](Module& module) {
             module.at_once("list", {}, nothing);
             module.by_promise("list", {}, nothing);
             module.at_once("2nd", {}, nothing);
         },
         "`list` stands twice"},
        {"parameters and arguments differ",
         [](Module& module) {
             module.at_once("list", {"a", "b"}, [](const Caller&, int) {});
         },
         "`list` names 2 parameters and takes 1"},
        {"an event twice",
         [](Module& module) {
             module.event("done");
             module.event("done");
         },
         "`done`"},
    };
    for (const auto& test : cases) {
        Module module("mpv");
        test.build(module);
        if (*test.error == '\0') {
            EXPECT_TRUE(module.error()) << test.what;
        } else {
            ASSERT_FALSE(module.error()) << test.what;
            EXPECT_NE(module.error().error().message().find(test.error), std::string::npos)
                << module.error().error().message();
        }
    }
    EXPECT_FALSE(Module("my module").error());
}

}  // namespace
}  // namespace qv::host
