// Ending whole groups of tasks: a tree of tokens, one for each thing that can be stopped (a session, its
// torrents, their connections).
//
//     CancelToken torrent = session.child();
//     spawn(run_under(torrent, watch_peers(…)));
//     torrent.cancel();                            // ends this torrent's tasks; the session lives on
//     session.cancel();                            // ends all that is left
//
// Tokens are small and shared by copying. Any thread may use them. Dropping one cancels nothing;
// a CancelGuard does. named_task.h spawns a task under a token and logs its failure.
#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "net/race.h"
#include "net/task.h"
#include "net/waiter.h"

namespace qv::net {

class CancelToken {
    struct Node;

public:
    CancelToken();

    // A token that is cancelled with this one, or on its own.
    CancelToken child() const;

    // For good, with all its children. The tasks under it end at the points where they wait, soon after.
    void cancel() const;
    bool is_cancelled() const;

    class Cancelled {
    public:
        explicit Cancelled(std::shared_ptr<Node> node) : node_(std::move(node)) {}
        bool await_ready() const noexcept { return false; }
        bool await_suspend(std::coroutine_handle<> coroutine);
        void await_resume() const noexcept {}

    private:
        std::shared_ptr<Node> node_;
        Waiter waiter_;
    };
    // Waits until the token is cancelled.
    Cancelled cancelled() const { return Cancelled(node_); }

private:
    explicit CancelToken(std::shared_ptr<Node> node) : node_(std::move(node)) {}

    std::shared_ptr<Node> node_;
};

// Cancels a token when it is destroyed, so that the tasks under the token end with the guard's owner. They
// end a moment later, so they must not refer to the owner.
class CancelGuard {
public:
    explicit CancelGuard(CancelToken token) : token_(std::move(token)) {}
    CancelGuard(CancelGuard&& other) noexcept : token_(std::exchange(other.token_, std::nullopt)) {}
    CancelGuard& operator=(CancelGuard other) noexcept {
        std::swap(token_, other.token_);
        return *this;
    }
    ~CancelGuard() {
        if (token_) token_->cancel();
    }

private:
    std::optional<CancelToken> token_;
};

// Runs the operation until it ends or the token is cancelled; then it is destroyed where it waits and the
// result is ErrorKind::cancelled. An operation that cancels its own token still goes on to its next wait.
template <class Awaitable>
auto run_under(CancelToken token, Awaitable operation) -> Task<AsResult<detail::ResultOf<Awaitable>>> {
    if (token.is_cancelled()) {
        if (!detail::spend_budget()) co_await yield_now();
        co_return fail("cancelled", ErrorKind::cancelled);
    }
    auto ended = co_await race(token.cancelled(), std::move(operation));
    if (ended.index() == 0) co_return fail("cancelled", ErrorKind::cancelled);
    if constexpr (std::is_void_v<detail::ResultOf<Awaitable>>) {
        co_return Result<>();
    } else {
        co_return std::get<1>(std::move(ended));
    }
}

}  // namespace qv::net
