// Runs a function on the blocking pool, with its own copies of the arguments.
//
//     QV_CO_TRY(const TorrentRoots roots, co_await on_pool(load_torrent_roots, default_dir));
//
// Returns the function's result as a Result (its own Result as it is). An exception is a failure.
#pragma once

#include <functional>
#include <type_traits>
#include <utility>

#include "net/blocking.h"

namespace qv::torrent {

template <class Function, class... Arguments>
auto on_pool(Function function, Arguments... arguments) {
    return net::run_blocking(net::Semaphore(1),
                             std::bind_front(std::move(function), std::move(arguments)...));
}

}  // namespace qv::torrent
