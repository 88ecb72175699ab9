// Runs a function on the blocking pool, with its own copies of the arguments.
//
//     QV_CO_TRY(const Settings settings, co_await on_pool(load_settings, folder));
//
// Returns the function's result as a Result (its own Result as it is). An exception is a failure.
#pragma once

#include <functional>
#include <type_traits>
#include <utility>

#include "net/blocking.h"

namespace qv::net {

template <class Function, class... Arguments>
auto on_pool(Function function, Arguments... arguments) {
    return run_blocking(Semaphore(1), std::bind_front(std::move(function), std::move(arguments)...));
}

}  // namespace qv::net
