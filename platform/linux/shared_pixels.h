// Picture memory that the display can read without a copy through a socket. For platform/linux only.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "base/result.h"
#include "platform/descriptor.h"
#include "platform/geometry.h"

namespace qv::platform {

// Rows of bgra8, top row first, `stride` bytes apart.
class SharedPixels {
public:
    static Result<std::shared_ptr<SharedPixels>> create(Size size);
    ~SharedPixels();
    SharedPixels(const SharedPixels&) = delete;
    SharedPixels& operator=(const SharedPixels&) = delete;

    Size size() const { return size_; }
    std::size_t stride() const { return static_cast<std::size_t>(size_.width) * 4; }
    std::size_t bytes() const { return stride() * static_cast<std::size_t>(size_.height); }
    std::byte* data() const { return data_; }
    std::uint32_t* row(int y) const {
        return reinterpret_cast<std::uint32_t*>(data_ + stride() * static_cast<std::size_t>(y));
    }
    const Descriptor& file() const { return file_; }

private:
    SharedPixels(Size size, Descriptor file) : size_(size), file_(std::move(file)) {}
    Size size_;
    Descriptor file_;
    std::byte* data_ = nullptr;
};

}  // namespace qv::platform
