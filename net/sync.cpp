#include "net/sync.h"

namespace qv::net {

// --- Semaphore ------------------------------------------------------------------------------------

struct Semaphore::State {
    std::mutex mutex;
    std::size_t free;  // above 0 only while nobody waits
    WaiterList waiting;

    explicit State(std::size_t permits) : free(permits) {}

    void release() {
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
    if (state_) state_->release();
}

bool Semaphore::Acquire::await_suspend(std::coroutine_handle<> coroutine) {
    std::lock_guard lock(state_->mutex);
    if (state_->free > 0) {
        --state_->free;
        return waiter_.yield_if_out_of_budget(coroutine);
    }
    waiter_.wait(coroutine, state_->waiting, state_->mutex);
    return true;
}

Semaphore::Acquire::~Acquire() {
    if (waiter_.withdraw()) state_->release();
}

// --- Notify ---------------------------------------------------------------------------------------

struct Notify::State {
    std::mutex mutex;
    WaiterList waiting;
    std::uint64_t generation = 0;  // counts the calls of notify_all
    bool pending = false;          // a notify_one that found nobody waiting

    void notify_one() {
        std::lock_guard lock(mutex);
        if (waiting.empty()) {
            pending = true;
        } else {
            static_cast<Wait::Entry&>(waiting.first()).alone = true;
            waiting.wake_first();
        }
    }
};

Notify::Notify() : state_(std::make_shared<State>()) {}

void Notify::notify_all() {
    std::lock_guard lock(state_->mutex);
    ++state_->generation;
    state_->waiting.wake_all();
}

void Notify::notify_one() { state_->notify_one(); }

Notify::Wait::Wait(std::shared_ptr<State> state) : state_(std::move(state)) {
    std::lock_guard lock(state_->mutex);
    generation_ = state_->generation;
}

bool Notify::Wait::await_suspend(std::coroutine_handle<> coroutine) {
    std::lock_guard lock(state_->mutex);
    if (state_->generation != generation_) return entry_.yield_if_out_of_budget(coroutine);
    entry_.alone = std::exchange(state_->pending, false);
    if (entry_.alone) return entry_.yield_if_out_of_budget(coroutine);
    entry_.wait(coroutine, state_->waiting, state_->mutex);
    return true;
}

Notify::Wait::~Wait() {
    if (entry_.withdraw() && entry_.alone) state_->notify_one();
}

}  // namespace qv::net
