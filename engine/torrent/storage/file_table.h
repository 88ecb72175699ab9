// The files of a storage by their index, which its successor can take over in the middle of reads and writes.
// Any thread.
#pragma once

#include <atomic>
#include <cstddef>
#include <mutex>
#include <shared_mutex>
#include <utility>
#include <vector>

namespace qv::engine {

// A Slot holds a file, or nothing for padding.
template <class Slot>
class FileTable {
public:
    // Before any other thread knows the table.
    void fill(std::vector<Slot> slots) { slots_ = std::move(slots); }

    // Calls `use` with the slot, or with nullptr when there is none of that index. `take` waits for it.
    template <class Use>
    auto with_slot(std::size_t index, const Use& use) {
        const std::shared_lock lock(mutex_);
        return use(index < slots_.size() ? &slots_[index] : nullptr);
    }

    // True from the moment that `take` begins to wait. Nothing long may start in `with_slot` then, or new
    // readers would overtake it for ever.
    bool is_taken() const { return taken_; }

    std::vector<Slot> take() {
        taken_ = true;
        const std::unique_lock lock(mutex_);
        return std::exchange(slots_, {});
    }

private:
    std::atomic<bool> taken_ = false;
    std::shared_mutex mutex_;  // shared for the duration of a read or write
    std::vector<Slot> slots_;
};

}  // namespace qv::engine
