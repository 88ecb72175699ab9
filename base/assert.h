// QV_ASSERT(condition) states an invariant: something that only a mistake in this program can make false.
//
// Debug and sanitizer builds abort with the source location and the condition; a release build does not
// evaluate it. Never use it on input from outside: that is checked, and fails with a Result.
#pragma once

#include <cstdio>
#include <cstdlib>

namespace qv::detail {

[[noreturn]] inline void assertion_failed(const char* condition, const char* file, int line) {
    std::fprintf(stderr, "%s:%d: assertion failed: %s\n", file, line, condition);
    std::abort();
}

}  // namespace qv::detail

#ifdef NDEBUG
#define QV_ASSERT(...) static_cast<void>(sizeof(!(__VA_ARGS__)))
#else
#define QV_ASSERT(...) \
    ((__VA_ARGS__) ? void() : ::qv::detail::assertion_failed(#__VA_ARGS__, __FILE__, __LINE__))
#endif
