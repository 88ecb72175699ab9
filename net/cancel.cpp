#include "net/cancel.h"

#include <atomic>
#include <mutex>

namespace qv::net {

// A node holds its parent, and the parent knows its children without holding them. One lock guards the
// whole tree.
struct CancelToken::Node {
    const std::shared_ptr<Node> parent;
    const std::shared_ptr<std::mutex> mutex;
    std::atomic<bool> cancelled = false;
    WaiterList waiting;
    Node* first_child = nullptr;
    Node* previous = nullptr;
    Node* next = nullptr;

    Node() : mutex(std::make_shared<std::mutex>()) {}
    explicit Node(std::shared_ptr<Node> above) : parent(std::move(above)), mutex(parent->mutex) {
        std::lock_guard lock(*mutex);
        cancelled = parent->cancelled.load();
        next = parent->first_child;
        if (next != nullptr) next->previous = this;
        parent->first_child = this;
    }
    ~Node() {
        if (!parent) return;
        std::lock_guard lock(*mutex);
        (previous != nullptr ? previous->next : parent->first_child) = next;
        if (next != nullptr) next->previous = previous;
    }

    void cancel() {
        if (cancelled.exchange(true)) return;
        waiting.wake_all();
        for (Node* child = first_child; child != nullptr; child = child->next) child->cancel();
    }
};

CancelToken::CancelToken() : node_(std::make_shared<Node>()) {}

CancelToken CancelToken::child() const { return CancelToken(std::make_shared<Node>(node_)); }

void CancelToken::cancel() const {
    std::lock_guard lock(*node_->mutex);
    node_->cancel();
}

bool CancelToken::is_cancelled() const { return node_->cancelled; }

bool CancelToken::Cancelled::await_suspend(std::coroutine_handle<> coroutine) {
    std::lock_guard lock(*node_->mutex);
    if (node_->cancelled) return waiter_.yield_if_out_of_budget(coroutine);
    waiter_.wait(coroutine, node_->waiting, *node_->mutex);
    return true;
}

}  // namespace qv::net
