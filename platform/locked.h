// A value together with the lock that guards it, for records that several threads read and replace.
//
//     Locked<std::optional<DisplayInfo>> display;
//     display.set(info);                                        // replaced whole
//     auto copy = display.get();
//     layout.with([&](Layout& now) { now.width = width; });     // several fields in one step
//
// The lock is held only inside these calls: what is passed to `with` must neither wait nor call out.
#pragma once

#include <mutex>
#include <utility>

namespace qv::platform {

template <class T>
class Locked {
public:
    Locked() = default;
    explicit Locked(T value) : value_(std::move(value)) {}

    T get() const {
        const std::scoped_lock lock(mutex_);
        return value_;
    }
    void set(T value) {
        const std::scoped_lock lock(mutex_);
        std::swap(value_, value);  // the old value goes after the lock does
    }
    template <class Work>
    decltype(auto) with(Work&& work) {
        const std::scoped_lock lock(mutex_);
        return std::forward<Work>(work)(value_);
    }

private:
    mutable std::mutex mutex_;
    T value_{};
};

}  // namespace qv::platform
