// Handing values from task to task, and from plain threads to tasks:
//
//     Queue<T>      an MPSC channel                         queue.sender.push(item);
//     OneShot<T>    one answer to one question              answer.sender.send(value);
//     Broadcast<T>  items for everybody who listens          pieces.send(index);
//
// Whoever is destroyed while waiting here leaves no trace: its item or its slot goes to the next. Everything
// that does not need a co_await may be called from any thread and never waits.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <limits>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

#include "net/task.h"
#include "net/waiter.h"

namespace qv::net {

// --- Queue ----------------------------------------------------------------------------------------

namespace detail {

template <class T>
struct QueueState {
    explicit QueueState(std::size_t max_items) : capacity(max_items) {}

    const std::size_t capacity;
    std::mutex mutex;
    std::deque<T> items;
    std::size_t reserved = 0;  // slots kept for woken senders
    std::size_t senders = 1;
    bool receiver_gone = false;
    WaiterList receiving;
    WaiterList sending;
    WaiterList watching;  // for the end of the receiver

    bool has_space() const { return items.size() + reserved < capacity; }
    void add(T item) {
        items.push_back(std::move(item));
        receiving.wake_first();
    }
    void offer_space() {
        if (has_space() && sending.wake_first()) ++reserved;
    }
    std::optional<T> take() {
        if (items.empty()) return std::nullopt;
        std::optional<T> item(std::move(items.front()));
        items.pop_front();
        offer_space();
        return item;
    }
};

}  // namespace detail

// Puts items into a queue. Copies lead to the same queue; when the last one goes, the receiver sees the end.
template <class T>
class Sender {
    using State = detail::QueueState<T>;

public:
    explicit Sender(std::shared_ptr<State> state) : state_(std::move(state)) {}
    Sender(const Sender& other) : state_(other.state_) {
        if (!state_) return;
        std::lock_guard lock(state_->mutex);
        ++state_->senders;
    }
    Sender(Sender&&) noexcept = default;
    Sender& operator=(Sender other) noexcept {
        std::swap(state_, other.state_);
        return *this;
    }
    ~Sender() {
        if (!state_) return;
        std::lock_guard lock(state_->mutex);
        if (--state_->senders == 0) state_->receiving.wake_all();
    }

    // Never waits. False when the receiver is gone, and when a bounded queue is full.
    bool push(T item) const {
        std::lock_guard lock(state_->mutex);
        if (state_->receiver_gone || !state_->has_space()) return false;
        state_->add(std::move(item));
        return true;
    }

    class Send {
    public:
        Send(std::shared_ptr<State> state, T item) : state_(std::move(state)), item_(std::move(item)) {}
        Send(Send&&) noexcept = default;
        ~Send() {
            if (!waiter_.withdraw()) return;
            std::lock_guard lock(state_->mutex);
            if (state_->receiver_gone) return;
            --state_->reserved;
            state_->offer_space();
        }
        bool await_ready() const noexcept { return false; }
        bool await_suspend(std::coroutine_handle<> coroutine) {
            std::lock_guard lock(state_->mutex);
            if (state_->receiver_gone) return waiter_.yield_if_out_of_budget(coroutine);
            if (state_->has_space() && state_->sending.empty()) {
                ++state_->reserved;
                return waiter_.yield_if_out_of_budget(coroutine);
            }
            waiter_.wait(coroutine, state_->sending, state_->mutex);
            return true;
        }
        bool await_resume() {
            std::lock_guard lock(state_->mutex);
            if (state_->receiver_gone) return false;
            --state_->reserved;
            state_->add(std::move(item_));
            return true;
        }

    private:
        std::shared_ptr<State> state_;
        T item_;
        Waiter waiter_;
    };
    // Waits for space in a bounded queue: `if (!co_await sender.send(item)) …`. False when the receiver is
    // gone. A send that is given up while it waits has sent nothing.
    Send send(T item) const { return Send(state_, std::move(item)); }

    bool is_closed() const {
        std::lock_guard lock(state_->mutex);
        return state_->receiver_gone;
    }

    class Closed {
    public:
        explicit Closed(std::shared_ptr<State> state) : state_(std::move(state)) {}
        bool await_ready() const noexcept { return false; }
        bool await_suspend(std::coroutine_handle<> coroutine) {
            std::lock_guard lock(state_->mutex);
            if (state_->receiver_gone) return waiter_.yield_if_out_of_budget(coroutine);
            waiter_.wait(coroutine, state_->watching, state_->mutex);
            return true;
        }
        void await_resume() const noexcept {}

    private:
        std::shared_ptr<State> state_;
        Waiter waiter_;
    };
    // Waits until the receiver is gone: co_await race(sender.closed(), …).
    Closed closed() const { return Closed(state_); }

    // Whether both lead to the same queue.
    friend bool operator==(const Sender&, const Sender&) = default;

private:
    std::shared_ptr<State> state_;
};

// Takes items out of a queue, one task at a time. Items that are still there when it goes are destroyed.
template <class T>
class Receiver {
    using State = detail::QueueState<T>;

public:
    explicit Receiver(std::shared_ptr<State> state) : state_(std::move(state)) {}
    Receiver(Receiver&&) noexcept = default;
    Receiver& operator=(Receiver&& other) noexcept {
        std::swap(state_, other.state_);
        return *this;
    }
    ~Receiver() {
        if (!state_) return;
        std::deque<T> rest;
        std::lock_guard lock(state_->mutex);
        rest.swap(state_->items);
        state_->receiver_gone = true;
        state_->sending.wake_all();
        state_->watching.wake_all();
    }

    class Receive {
    public:
        explicit Receive(std::shared_ptr<State> state) : state_(std::move(state)) {}
        bool await_ready() const noexcept { return false; }
        bool await_suspend(std::coroutine_handle<> coroutine) {
            std::lock_guard lock(state_->mutex);
            if (!state_->items.empty() || state_->senders == 0)
                return waiter_.yield_if_out_of_budget(coroutine);
            waiter_.wait(coroutine, state_->receiving, state_->mutex);
            return true;
        }
        std::optional<T> await_resume() {
            std::lock_guard lock(state_->mutex);
            return state_->take();
        }

    private:
        std::shared_ptr<State> state_;
        Waiter waiter_;
    };
    // The next item: `while (auto item = co_await receiver.receive()) …`. Nothing once all senders are gone
    // and the queue is empty.
    Receive receive() { return Receive(state_); }

    // Nothing when no item is there yet.
    std::optional<T> try_receive() {
        std::lock_guard lock(state_->mutex);
        return state_->take();
    }

private:
    std::shared_ptr<State> state_;
};

// Both ends of a new queue. Move each to where it belongs, so that the other end notices when it goes.
//     Queue<Message> frames(16);
//     spawn(read_frames(stream, std::move(frames.sender)));
//     while (auto frame = co_await frames.receiver.receive()) …
template <class T>
class Queue {
public:
    // A bounded queue makes send() wait; the others grow.
    explicit Queue(std::size_t capacity = std::numeric_limits<std::size_t>::max())
        : Queue(std::make_shared<detail::QueueState<T>>(capacity)) {}

    Sender<T> sender;
    Receiver<T> receiver;

private:
    explicit Queue(std::shared_ptr<detail::QueueState<T>> state) : sender(state), receiver(state) {}
};

// --- Broadcast ------------------------------------------------------------------------------------

namespace detail {
template <class T>
struct BroadcastState {
    explicit BroadcastState(std::size_t max_items) : capacity(max_items) {}

    const std::size_t capacity;
    std::mutex mutex;
    std::deque<T> items;     // the newest
    std::uint64_t sent = 0;  // how many there have been
    bool sender_gone = false;
    WaiterList listening;
};
}  // namespace detail

// Delivers a copy of each item to everybody who listens at that time. Nobody is waited for: whoever falls
// more than `capacity` items behind misses the oldest and goes on with the rest.
//     auto listener = pieces.listen();
//     while (auto piece = co_await listener.receive()) …
template <class T>
class Broadcast {
    using State = detail::BroadcastState<T>;

public:
    explicit Broadcast(std::size_t capacity) : state_(std::make_shared<State>(capacity)) {}
    Broadcast(Broadcast&&) = delete;
    ~Broadcast() {
        std::lock_guard lock(state_->mutex);
        state_->sender_gone = true;
        state_->listening.wake_all();
    }

    void send(T item) {
        std::lock_guard lock(state_->mutex);
        state_->items.push_back(std::move(item));
        if (state_->items.size() > state_->capacity) state_->items.pop_front();
        ++state_->sent;
        state_->listening.wake_all();
    }

    // One task at a time uses a listener.
    class Listener {
    public:
        class Receive {
        public:
            explicit Receive(Listener& listener) : listener_(listener) {}
            bool await_ready() const noexcept { return false; }
            bool await_suspend(std::coroutine_handle<> coroutine) {
                State& state = *listener_.state_;
                std::lock_guard lock(state.mutex);
                if (listener_.received_ < state.sent || state.sender_gone)
                    return waiter_.yield_if_out_of_budget(coroutine);
                waiter_.wait(coroutine, state.listening, state.mutex);
                return true;
            }
            std::optional<T> await_resume() {
                State& state = *listener_.state_;
                std::lock_guard lock(state.mutex);
                const auto behind =
                    std::min<std::uint64_t>(state.sent - listener_.received_, state.items.size());
                if (behind == 0) return std::nullopt;
                listener_.received_ = state.sent - behind + 1;
                return state.items[state.items.size() - behind];
            }

        private:
            Listener& listener_;
            Waiter waiter_;
        };
        // The next item; nothing once the sender is gone and all has been received.
        Receive receive() { return Receive(*this); }

    private:
        friend class Broadcast;
        explicit Listener(std::shared_ptr<State> state) : state_(std::move(state)), received_(state_->sent) {}
        std::shared_ptr<State> state_;
        std::uint64_t received_;
    };
    Listener listen() {
        std::lock_guard lock(state_->mutex);
        return Listener(state_);
    }

private:
    std::shared_ptr<State> state_;
};

// --- OneShot --------------------------------------------------------------------------------------

namespace detail {
template <class T>
struct OneShotState {
    std::mutex mutex;
    std::optional<T> value;
    bool sender_gone = false;
    bool receiver_gone = false;
    WaiterList waiting;
};
}  // namespace detail

template <class T>
class OneShotSender {
public:
    explicit OneShotSender(std::shared_ptr<detail::OneShotState<T>> state) : state_(std::move(state)) {}
    OneShotSender(OneShotSender&&) noexcept = default;
    OneShotSender& operator=(OneShotSender&& other) noexcept {
        std::swap(state_, other.state_);
        return *this;
    }
    ~OneShotSender() {
        if (!state_) return;
        std::lock_guard lock(state_->mutex);
        state_->sender_gone = true;
        state_->waiting.wake_all();
    }

    // Once. False when the receiver is gone.
    bool send(T value) {
        const OneShotSender last(std::move(*this));
        std::lock_guard lock(last.state_->mutex);
        if (last.state_->receiver_gone) return false;
        last.state_->value.emplace(std::move(value));
        return true;
    }

private:
    std::shared_ptr<detail::OneShotState<T>> state_;
};

template <class T>
class OneShotReceiver {
public:
    explicit OneShotReceiver(std::shared_ptr<detail::OneShotState<T>> state) : state_(std::move(state)) {}
    OneShotReceiver(OneShotReceiver&&) noexcept = default;
    OneShotReceiver& operator=(OneShotReceiver&& other) noexcept {
        std::swap(state_, other.state_);
        return *this;
    }
    ~OneShotReceiver() {
        if (!state_) return;
        std::lock_guard lock(state_->mutex);
        state_->receiver_gone = true;
    }

    class Receive {
    public:
        explicit Receive(std::shared_ptr<detail::OneShotState<T>> state) : state_(std::move(state)) {}
        bool await_ready() const noexcept { return false; }
        bool await_suspend(std::coroutine_handle<> coroutine) {
            std::lock_guard lock(state_->mutex);
            if (state_->sender_gone) return waiter_.yield_if_out_of_budget(coroutine);
            waiter_.wait(coroutine, state_->waiting, state_->mutex);
            return true;
        }
        std::optional<T> await_resume() { return std::exchange(state_->value, std::nullopt); }

    private:
        std::shared_ptr<detail::OneShotState<T>> state_;
        Waiter waiter_;
    };
    // The value, once; nothing when the sender has gone without sending one.
    Receive receive() { return Receive(state_); }

private:
    std::shared_ptr<detail::OneShotState<T>> state_;
};

// Both ends of a channel for one value.
//     OneShot<Reply> answer;
//     requests.push(Request(question, std::move(answer.sender)));
//     auto reply = co_await with_timeout(10s, answer.receiver.receive());
template <class T>
class OneShot {
public:
    OneShot() : OneShot(std::make_shared<detail::OneShotState<T>>()) {}

    OneShotSender<T> sender;
    OneShotReceiver<T> receiver;

private:
    explicit OneShot(std::shared_ptr<detail::OneShotState<T>> state) : sender(state), receiver(state) {}
};

}  // namespace qv::net
