// How the process gets its memory from the system.
#pragma once

namespace qv::platform {

// Puts the first tens of megabytes that any thread allocates on transparent huge pages. Opening a film writes
// that much for the first time, and with a page fault for every 4 KiB the first frame waits for the kernel
// more than for the decoder. Nothing is resident before it is used. Where the system has no huge pages, the
// pages are the usual ones.
//
// Called once, before the first thread starts.
void start_heap_on_huge_pages();

}  // namespace qv::platform
