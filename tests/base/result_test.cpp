#include "base/result.h"

#include <cerrno>
#include <memory>

#include <gtest/gtest.h>

namespace qv {
namespace {

Result<std::unique_ptr<int>> open_box(int number) {
    if (number < 0) return fail_system(ENOENT);
    return std::make_unique<int>(number);
}

Result<> check(int number) {
    if (number > 5) return fail("too big", ErrorKind::too_large);
    return {};
}

Result<int> unpack(int number) {
    QV_TRY(auto box, with_context(open_box(number), "box"));
    QV_TRY(check(*box));
    return *box;
}

TEST(Result, FailuresTravelUpWithTheirKindAndWords) {
    EXPECT_EQ(unpack(3), 3);

    Error missing = unpack(-1).error().with_context("storage");
    EXPECT_EQ(missing.message(), "storage: box: No such file or directory (os error 2)");
    EXPECT_EQ(missing.text(), "storage");
    EXPECT_EQ(missing.kind(), ErrorKind::not_found);
    EXPECT_EQ(missing.system_code(), ENOENT);
    ASSERT_NE(missing.cause(), nullptr);
    EXPECT_EQ(missing.cause()->text(), "box");

    EXPECT_EQ(unpack(6).error().kind(), ErrorKind::too_large);
}

}  // namespace
}  // namespace qv
