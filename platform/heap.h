// How the process gets its memory from the system.
#pragma once

#include <cstddef>

namespace qv::platform {

// Puts the first tens of megabytes that any thread allocates on transparent huge pages. Opening a film writes
// that much for the first time, and with a page fault for every 4 KiB the first frame waits for the kernel
// more than for the decoder. Nothing is resident before it is used. Where the system has no huge pages, the
// pages are the usual ones.
//
// All threads then share one malloc arena, and its lock. What one of them frees serves any other.
//
// Called once, before the first thread starts.
void start_heap_on_huge_pages();

// Returns freed memory to the system, which the allocator would keep. Takes some tens of milliseconds, during
// which other threads go on allocating.
void release_free_memory();

// The same, for whoever has closed a film: once nobody has called this for some seconds, and if it is worth
// it. Posters for a whole library, or a film in 4K, would else leave hundreds of megabytes that nobody uses.
void release_free_memory_soon();

// Whether the system would let this process reserve that much address space, of which nothing is used yet. A
// limit (`ulimit -v` or `-d`) may forbid it.
bool can_reserve_address_space(std::size_t bytes);

}  // namespace qv::platform
