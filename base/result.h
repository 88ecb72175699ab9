// Operations that can fail return Result<T>: a value, or an Error. Result<> carries no value.
//
// A caller hands failures up with QV_TRY, so that the happy path stays readable:
//
//     Result<State> load_state(const std::filesystem::path& folder) {
//         QV_TRY(auto lock, platform::FileLock::exclusive_before(folder / ".state.lock", 5s));
//         QV_TRY(auto text, platform::read_file(folder / "state.json"));
//         QV_TRY(check_state(text));              // a Result<> needs no name
//         return parse_state(text);
//     }
//
// Inside a coroutine the same is QV_CO_TRY:  QV_CO_TRY(auto count, co_await stream.read(buffer));
#pragma once

#include <expected>
#include <string>
#include <utility>

#include "base/error.h"

namespace qv {

template <class T = void>
using Result = std::expected<T, Error>;

// The short way to fail: `return fail("not connected");`
inline std::unexpected<Error> fail(std::string text, ErrorKind kind = ErrorKind::other) {
    return std::unexpected(Error(std::move(text), kind));
}
inline std::unexpected<Error> fail(Error error) { return std::unexpected(std::move(error)); }

// Fails with the system's words for an errno value. Pass `errno` itself, at once.
inline std::unexpected<Error> fail_system(int code) { return std::unexpected(Error::from_system(code)); }

// Puts a context in front of a failure and leaves a success as it is.
template <class T>
Result<T> with_context(Result<T> result, std::string text) {
    if (!result) return fail(result.error().with_context(std::move(text)));
    return result;
}

namespace detail {
template <class T>
struct ResultForm {
    using Type = Result<T>;
};
template <class T>
struct ResultForm<Result<T>> {
    using Type = Result<T>;
};
}  // namespace detail

// What an operation returns that can fail on top of what its work returns: a Result stays as it is.
template <class T>
using AsResult = typename detail::ResultForm<T>::Type;

}  // namespace qv

#define QV_JOIN_2(a, b) a##b
#define QV_JOIN(a, b) QV_JOIN_2(a, b)
#define QV_PICK(_1, _2, name, ...) name

#define QV_TRY_VALUE(ret, temporary, declaration, ...)            \
    auto temporary = (__VA_ARGS__);                               \
    if (!temporary) ret ::qv::fail(std::move(temporary).error()); \
    declaration = *std::move(temporary)

#define QV_TRY_NOTHING(ret, ...)                                                                      \
    do {                                                                                              \
        if (auto qv_result = (__VA_ARGS__); !qv_result) ret ::qv::fail(std::move(qv_result).error()); \
    } while (false)

// QV_TRY(declaration, expression) or QV_TRY(expression). An expression with commas outside of
// parentheses goes into parentheses of its own.
#define QV_TRY_2(declaration, expression) \
    QV_TRY_VALUE(return, QV_JOIN(qv_try_, __COUNTER__), declaration, expression)
#define QV_TRY_1(expression) QV_TRY_NOTHING(return, expression)
#define QV_TRY(...) QV_PICK(__VA_ARGS__, QV_TRY_2, QV_TRY_1)(__VA_ARGS__)

#define QV_CO_TRY_2(declaration, expression) \
    QV_TRY_VALUE(co_return, QV_JOIN(qv_try_, __COUNTER__), declaration, expression)
#define QV_CO_TRY_1(expression) QV_TRY_NOTHING(co_return, expression)
#define QV_CO_TRY(...) QV_PICK(__VA_ARGS__, QV_CO_TRY_2, QV_CO_TRY_1)(__VA_ARGS__)
