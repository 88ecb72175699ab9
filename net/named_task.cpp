#include "net/named_task.h"

#include <utility>

#include "platform/log.h"

namespace qv::net {

namespace {

template <class T>
Task<> run_named(std::string log_target, std::string name, CancelToken token, Task<T> task) {
    const Result<> result = co_await run_under(token, std::move(task));
    if (result) co_return;
    if (token.is_cancelled() && result.error().kind() == ErrorKind::cancelled) {
        platform::log_debug(log_target, "{}: task cancelled", name);
    } else {
        platform::log_error(log_target, "{} finished with error: {}", name, result.error().message());
    }
}

}  // namespace

JoinHandle<> spawn_named(std::string log_target, std::string name, CancelToken token, Task<Result<>> task) {
    return spawn(run_named(std::move(log_target), std::move(name), std::move(token), std::move(task)));
}

JoinHandle<> spawn_named(std::string log_target, std::string name, CancelToken token, Task<> task) {
    return spawn(run_named(std::move(log_target), std::move(name), std::move(token), std::move(task)));
}

}  // namespace qv::net
