#include "net/waiter.h"

#include "net/runtime_core.h"

namespace qv::net {

void Waiter::wait(std::coroutine_handle<> coroutine, WaiterList& list, std::mutex& guard) {
    detail::Runtime::begin(*this, coroutine);
    guard_ = &guard;
    list.append(*this);
}

void Waiter::yield(std::coroutine_handle<> coroutine) {
    detail::Runtime::begin(*this, coroutine);
    guard_ = nullptr;
    detail::Runtime::of(*this).wake(*this);
}

bool Waiter::leave() noexcept {
    waiting_ = false;
    if (guard_ != nullptr) {
        std::lock_guard lock(*guard_);
        if (!woken_) {
            list_->remove(*this);
            return false;
        }
    }
    return detail::Runtime::of(*this).forget(*this);
}

bool WaiterList::wake_first() {
    if (first_ == nullptr) return false;
    Waiter& waiter = *first_;
    remove(waiter);
    detail::Runtime::of(waiter).wake(waiter);
    return true;
}

void WaiterList::wake_all() {
    while (wake_first()) {
    }
}

void WaiterList::append(Waiter& waiter) {
    waiter.list_ = this;
    waiter.next_ = nullptr;
    waiter.previous_ = last_;
    (last_ != nullptr ? last_->next_ : first_) = &waiter;
    last_ = &waiter;
}

void WaiterList::remove(Waiter& waiter) {
    (waiter.previous_ != nullptr ? waiter.previous_->next_ : first_) = waiter.next_;
    (waiter.next_ != nullptr ? waiter.next_->previous_ : last_) = waiter.previous_;
}

}  // namespace qv::net
