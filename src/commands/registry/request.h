// Commands that answer by event: the call returns null at once, the work runs in the background, and the
// module's event "done" reports what came of it.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>

#include "base/json.h"
#include "base/result.h"
#include "host/module.h"
#include "net/task.h"

namespace qv::commands {

// Runs the work as a task of its own and sends exactly one event "done", whatever becomes of it:
//     {"id": id, "ok": true, "value": …}
//     {"id": id, "ok": false, "error": "not connected"}
// Work that ends without a result, because an exception left it, is an "internal error: …" and leaves a line
// in the log. An id that is not finite comes back as null.
void start_request(std::string_view module, double id, net::Task<Result<Json>> work);

template <class T>
inline constexpr bool is_task = false;
template <class T>
inline constexpr bool is_task<net::Task<T>> = true;
template <class Work>
inline constexpr bool gives_task = is_task<typename host::Signature<Work>::Return>;

// Puts the request's number in front of what the work takes, and its start and answer around it.
template <class Work, class Arguments = typename host::Signature<Work>::Arguments>
class Request;
template <class Work, class... Arguments>
class Request<Work, std::tuple<Arguments...>> {
public:
    Request(std::string_view module, Work work)
        : module_(module), work_(std::make_shared<Work>(std::move(work))) {}

    void operator()(double id, Arguments... arguments) const {
        start_request(module_, id, run(work_, std::move(arguments)...));
    }

private:
    static net::Task<Result<Json>> run(std::shared_ptr<Work> work, Arguments... arguments) {
        using Value = typename host::Signature<Work>::Return::Value;
        if constexpr (std::is_void_v<Value>) {
            co_await (*work)(std::move(arguments)...);
            co_return Json();
        } else {
            co_return host::answer(co_await (*work)(std::move(arguments)...));
        }
    }

    std::string module_;
    std::shared_ptr<Work> work_;
};
template <class Work>
Request(std::string_view, Work) -> Request<Work>;

// The same, but the work is called at once and only the task that it returns runs in the background. It may
// return a Result of the task: a failure is the call's own then, and no "done" follows.
template <class Work, class Arguments = typename host::Signature<Work>::Arguments>
struct OrderedRequest;
template <class Work, class... Arguments>
struct OrderedRequest<Work, std::tuple<Arguments...>> {
    Result<> operator()(double id, Arguments... arguments) const {
        QV_TRY(auto task, AsResult<typename host::Signature<Work>::Return>(work(std::move(arguments)...)));
        start_request(module, id, answer(std::move(task)));
        return {};
    }
    template <class Value>
    static net::Task<Result<Json>> answer(net::Task<Value> task) {
        co_return host::answer(co_await std::move(task));
    }

    std::string module;
    Work work;
};

}  // namespace qv::commands
