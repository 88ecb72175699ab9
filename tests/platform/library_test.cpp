#include "platform/library.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace qv::platform {
namespace {

TEST(Library, ReturnsTheSameFunctionsEachTime) {
    const auto once = Library::load("libm.so.6").value();
    const auto cosine = once.function<double(double)>("cos").value();
    EXPECT_EQ(cosine(0.0), 1.0);
    EXPECT_EQ(Library::load("libm.so.6")->function<double(double)>("cos"), cosine);

    const auto missing = once.function<void()>("qv_no_such_function");
    EXPECT_EQ(missing.error().kind(), ErrorKind::not_found);
    EXPECT_THAT(missing.error().message(), testing::HasSubstr("qv_no_such_function"));
    EXPECT_THAT(Library::load("/none/libmpv.so").error().message(), testing::HasSubstr("/none/libmpv.so"));
}

}  // namespace
}  // namespace qv::platform
