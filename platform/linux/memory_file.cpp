#include "platform/memory_file.h"

#include <sys/mman.h>

#include <string>

namespace qv::platform {

Result<MemoryFile> MemoryFile::create(ByteView content) {
    Descriptor file(::memfd_create("quorvane", MFD_CLOEXEC));
    if (!file) return fail_system(errno);
    while (!content.empty()) {
        const ssize_t count =
            uninterrupted([&] { return ::write(file.get(), content.data(), content.size()); });
        if (count < 0) return fail_system(errno);
        content = content.subspan(static_cast<std::size_t>(count));
    }
    return MemoryFile(std::move(file));
}

std::filesystem::path MemoryFile::path() const { return "/proc/self/fd/" + std::to_string(file_.get()); }

}  // namespace qv::platform
