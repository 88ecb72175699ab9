#include "platform/linux/canvas_memory.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace qv::platform {

namespace {

constexpr int max_rows = 32767;
constexpr std::chrono::seconds idle_timeout{1};

}  // namespace

Result<std::shared_ptr<SharedPixels>> CanvasMemory::reserve(Size size) {
    const std::size_t bytes =
        static_cast<std::size_t>(size.width) * static_cast<std::size_t>(size.height) * sizeof(std::uint32_t);
    last_reserved_ = Clock::now();
    auto pixels = pixels_.get();
    if (pixels && pixels->bytes() >= bytes) return pixels;
    // A window that has grown by a step grows on.
    if (pixels && pixels->bytes() >= bytes / 4 * 3) size.height = std::min(size.height * 3 / 2, max_rows);
    QV_TRY(pixels, SharedPixels::create(size));
    // Pages are cheap to map but may be slow to write for the first time, above all in a virtual machine.
    std::ranges::fill_n(pixels->data(), static_cast<std::ptrdiff_t>(pixels->bytes()), std::byte{});
    pixels_.set(pixels);
    return pixels;
}

void CanvasMemory::release_if_idle() {
    if (Clock::now() - last_reserved_.load() < idle_timeout) return;
    // Unmapped once the lock is free again.
    const auto released = pixels_.with([](auto& pixels) { return std::exchange(pixels, nullptr); });
}

}  // namespace qv::platform
