#include "platform/memory_file.h"

#include <sys/mman.h>

#include <string>

#include "platform/linux/write_all.h"

namespace qv::platform {

Result<MemoryFile> MemoryFile::create(ByteView content) {
    Descriptor file(::memfd_create("quorvane", MFD_CLOEXEC));
    if (!file) return fail_system(errno);
    QV_TRY(write_all(file.get(), content));
    return MemoryFile(std::move(file));
}

std::filesystem::path MemoryFile::path() const { return "/proc/self/fd/" + std::to_string(file_.get()); }

}  // namespace qv::platform
