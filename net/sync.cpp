#include "net/sync.h"

namespace qv::net {

// --- Semaphore ------------------------------------------------------------------------------------

struct Semaphore::State {
    std::mutex mutex;
    std::size_t free;  // above 0 only while nobody waits
    WaiterList waiting;

    explicit State(std::size_t permits) : free(permits) {}

    void give_back() {
        std::lock_guard lock(mutex);
        if (!waiting.wake_first()) ++free;
    }
};

Semaphore::Semaphore(std::size_t permits) : state_(std::make_shared<State>(permits)) {}

std::optional<Semaphore::Permit> Semaphore::try_acquire() {
    std::lock_guard lock(state_->mutex);
    if (state_->free == 0) return std::nullopt;
    --state_->free;
    return Permit(state_);
}

Semaphore::Permit::~Permit() {
    if (state_) state_->give_back();
}

bool Semaphore::Acquire::await_suspend(std::coroutine_handle<> coroutine) {
    std::lock_guard lock(state_->mutex);
    if (state_->free > 0) {
        --state_->free;
        return false;
    }
    waiter_.wait(coroutine, state_->waiting, state_->mutex);
    return true;
}

Semaphore::Acquire::~Acquire() {
    if (waiter_.withdraw()) state_->give_back();
}

// --- Notify ---------------------------------------------------------------------------------------

void Notify::notify_all() {
    std::lock_guard lock(mutex_);
    ++calls_;
    waiting_.wake_all();
}

void Notify::notify_one() {
    std::lock_guard lock(mutex_);
    if (waiting_.empty()) {
        kept_ = true;
    } else {
        static_cast<Wait::Entry&>(waiting_.first()).alone = true;
        waiting_.wake_first();
    }
}

Notify::Wait::Wait(Notify& notify) : notify_(&notify) {
    std::lock_guard lock(notify.mutex_);
    calls_ = notify.calls_;
}

bool Notify::Wait::await_suspend(std::coroutine_handle<> coroutine) {
    std::lock_guard lock(notify_->mutex_);
    if (notify_->calls_ != calls_ || std::exchange(notify_->kept_, false)) return false;
    entry_.wait(coroutine, notify_->waiting_, notify_->mutex_);
    return true;
}

Notify::Wait::~Wait() {
    if (entry_.withdraw() && entry_.alone) notify_->notify_one();
}

}  // namespace qv::net
