// Blocking work of which only so much may run at a time.
//
//     Semaphore disk(8);
//     …
//     auto job = [file, offset] { return read_chunk(*file, offset); };
//     QV_CO_TRY(const Bytes chunk, co_await run_blocking(disk, std::move(job)));
//
// The job owns its data and has a name (task.h explains why no lambda stands beside a co_await). When the
// waiting task is dropped, a job that has begun runs to its end, and keeps its captures and its permit until
// then: the bound holds however many callers give up.
#pragma once

#include <type_traits>
#include <utility>

#include "base/result.h"
#include "net/runtime.h"
#include "net/sync.h"

namespace qv::net {

// Runs the function on the blocking pool under a permit that the caller has already.
template <class Function>
auto spawn_blocking(Semaphore::Permit permit, Function function) {
    struct Job {
        Semaphore::Permit permit;  // first, so that it is released last
        Function function;
        auto operator()() { return function(); }
    };
    return spawn_blocking(Job{std::move(permit), std::move(function)});
}

// Waits for a permit, then for the function. Returns its result as a Result (its own Result as it is); an
// exception, or the lack of a thread, is a failure.
template <class Function>
auto run_blocking(Semaphore permits, Function function) -> Task<AsResult<std::invoke_result_t<Function&>>> {
    auto permit = co_await permits.acquire();
    auto job = spawn_blocking(std::move(permit), std::move(function));
    auto outcome = co_await job;
    if (!outcome) co_return fail(outcome.error());
    if constexpr (std::is_void_v<std::invoke_result_t<Function&>>) {
        co_return Result<>();
    } else {
        co_return *std::move(outcome);
    }
}

}  // namespace qv::net
