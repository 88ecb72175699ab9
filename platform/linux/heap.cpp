#include "platform/heap.h"

#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdlib>
#include <memory>
#include <thread>
#include <vector>

#include "platform/clock.h"
#include "platform/machine.h"
#include "platform/threads.h"

namespace qv::platform {

namespace {

constexpr int mebibyte = 1 << 20;
constexpr std::size_t page_size = 4096;

// The program's start, and the frames that a decoder of 720p holds before it hands out the first.
constexpr std::size_t huge_part = 48 * mebibyte;

// Once anything is set, glibc no longer raises its thresholds as large blocks come and go: see mallopt(3).
// mpv takes 10 MB for every file that it probes. On the heap these would leave holes that nothing fits into,
// and a folder of files that cannot be played would cost hundreds of megabytes.
constexpr int mmap_threshold = 8 * mebibyte;
constexpr int trim_threshold = 64 * mebibyte;
constexpr int default_mmap_max = 65536;
static_assert(huge_part < trim_threshold, "or it goes back to the system when it is freed");

// Free places that are smaller stay resident.
constexpr std::size_t release_step = 128 * 1024;

// The next film takes less at once, and opens faster where it is still resident.
constexpr std::size_t worth_releasing = 128 * mebibyte;
constexpr std::chrono::seconds release_delay{3};

std::atomic<Clock::time_point> last_wish_to_release;
std::atomic_flag release_is_planned;

bool has_much_free_memory() {
    const auto heap = ::mallinfo2();
    return private_memory().value_or(0) > heap.uordblks + heap.hblkhd + worth_releasing;
}

void release_after_last_wish() {
    while (Clock::now() < last_wish_to_release.load() + release_delay)
        std::this_thread::sleep_until(last_wish_to_release.load() + release_delay);
    release_is_planned.clear();
    if (has_much_free_memory()) release_free_memory();
}

}  // namespace

void start_heap_on_huge_pages() {
    ::mallopt(M_ARENA_MAX, 1);  // other arenas are mappings of their own, which the advice would not reach
    ::mallopt(M_MMAP_THRESHOLD, mmap_threshold);
    ::mallopt(M_TRIM_THRESHOLD, trim_threshold);

    ::mallopt(M_MMAP_MAX, 0);  // this block must come from the heap itself
    void* const block = std::aligned_alloc(page_size, huge_part);
    ::mallopt(M_MMAP_MAX, default_mmap_max);
    // The advice outlasts the block, and later blocks are cut from its place.
    if (block) ::madvise(block, huge_part, MADV_HUGEPAGE);
    std::free(block);
}

// malloc_trim would hold the arena's lock while the kernel takes the pages back, and stop picture and sound
// for as long. So the free memory is allocated, emptied outside the lock, and freed again.
void release_free_memory() {
    std::vector<void*> blocks(::mallinfo2().fordblks / release_step);
    const void* const heap_end = ::sbrk(0);
    for (void*& block : blocks) {
        // The count includes places too small for a block. Growing the heap for those would add to it each
        // time.
        if (::sbrk(0) > heap_end) break;
        // Not aligned_alloc: the scraps that it cuts off would keep the blocks from merging again.
        void* pages = block = std::malloc(release_step + page_size);
        std::size_t size = release_step + page_size;
        if (block) ::madvise(std::align(page_size, release_step, pages, size), release_step, MADV_DONTNEED);
    }
    for (void* block : blocks) std::free(block);
}

void release_free_memory_soon() {
    last_wish_to_release = Clock::now();
    if (release_is_planned.test_and_set()) return;
    if (!start_detached_thread("qv-heap", release_after_last_wish)) release_is_planned.clear();
}

bool can_reserve_address_space(std::size_t bytes) {
    void* const space =
        ::mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    return space != MAP_FAILED && ::munmap(space, bytes) == 0;
}

}  // namespace qv::platform
