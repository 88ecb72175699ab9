// Assertions on a Result that print its error:  ASSERT_OK(platform::replace_file(path, text));
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "base/result.h"

namespace qv::test {

template <class T>
testing::AssertionResult succeeded(const Result<T>& result) {
    if (result) return testing::AssertionSuccess();
    return testing::AssertionFailure() << result.error().message();
}

// The message of a failure, or "(no failure)":  EXPECT_EQ(failure_of(parse("")), "empty text");
template <class T>
std::string failure_of(const Result<T>& result) {
    return result ? "(no failure)" : result.error().message();
}

}  // namespace qv::test

#define ASSERT_OK(...) ASSERT_TRUE(::qv::test::succeeded(__VA_ARGS__))
#define EXPECT_OK(...) EXPECT_TRUE(::qv::test::succeeded(__VA_ARGS__))
