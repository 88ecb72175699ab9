// A value that is built when first needed, once, however many tasks ask for it at the same time.
//
//     OnceCell<HttpClient> client;
//     …
//     QV_CO_TRY(const HttpClient http, co_await client.get_or_build(make_client()));
//
// Any thread may use it. Copies share the same value, and a wait may outlive the cell.
#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "base/result.h"
#include "net/sync.h"
#include "net/task.h"

namespace qv::net {

template <class T>
class OnceCell {
public:
    // Returns a copy of the value. The builder runs only when there is none yet, and other callers wait for
    // it. When it fails, or its caller is dropped, nothing is kept and the next caller's builder runs.
    Task<Result<T>> get_or_build(Task<Result<T>> builder) const { return run(state_, std::move(builder)); }

private:
    struct State {
        Mutex mutex;
        std::optional<T> value;
    };

    static Task<Result<T>> run(std::shared_ptr<State> state, Task<Result<T>> builder) {
        const auto held = co_await state->mutex.lock();
        if (!state->value) {
            QV_CO_TRY(T built, co_await std::move(builder));
            state->value.emplace(std::move(built));
        }
        co_return *state->value;
    }

    std::shared_ptr<State> state_ = std::make_shared<State>();
};

}  // namespace qv::net
