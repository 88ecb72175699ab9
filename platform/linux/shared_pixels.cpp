#include "platform/linux/shared_pixels.h"

#include <fcntl.h>
#include <sys/mman.h>

#include <cerrno>

namespace qv::platform {

Result<std::shared_ptr<SharedPixels>> SharedPixels::create(Size size) {
    if (size.empty() || size.width > 32767 || size.height > 32767)
        return fail("a picture needs a size that a window can have", ErrorKind::invalid_input);
    Descriptor file(memfd_create("qv-picture", MFD_CLOEXEC));
    if (!file) return fail_system(errno);
    const std::shared_ptr<SharedPixels> pixels(new SharedPixels(size, std::move(file)));
    // Allocated now: memory that is missing later would end the program at the first touch.
    if (const int error = posix_fallocate(pixels->file_.get(), 0, static_cast<off_t>(pixels->bytes()));
        error != 0)
        return fail_system(error);
    // Mapped in one go, which is cheaper than a fault for each page of the first frame.
    void* const data = mmap(nullptr, pixels->bytes(), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_POPULATE,
                            pixels->file_.get(), 0);
    if (data == MAP_FAILED) return fail_system(errno);
    pixels->data_ = static_cast<std::byte*>(data);
    return pixels;
}

SharedPixels::~SharedPixels() {
    if (data_ != nullptr) munmap(data_, bytes());
}

}  // namespace qv::platform
