// For tests of what happens once in a process, or that change its limits: the function runs in a new process.
#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>

#include "tests/support/temporary_folder.h"

namespace qv::test {

// It may use the test's fixture, of which the new process has its own.
template <class Test>
void run_in_fresh_process(Test test) {
    const auto run_and_exit = [&test] {
        test();
        // A death test's child reports nothing by itself.
        const auto* result = testing::UnitTest::GetInstance()->current_test_info()->result();
        for (int i = 0; i < result->total_part_count(); ++i) {
            const auto& part = result->GetTestPartResult(i);
            std::fprintf(stderr, "line %d: %s\n", part.line_number(), part.message());
        }
        ::_exit(result->Failed() ? 1 : 0);
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const std::filesystem::path usual = std::filesystem::temp_directory_path();
    const TemporaryFolder temporary;  // it leaves its fixture's folders behind in here
    ::setenv("TMPDIR", temporary.path().c_str(), 1);
    EXPECT_EXIT(run_and_exit(), testing::ExitedWithCode(0), "");
    ::setenv("TMPDIR", usual.c_str(), 1);
}

}  // namespace qv::test
