// A file that never reaches a disk, for libraries that want a path to read from.
#pragma once

#include <filesystem>
#include <utility>

#include "base/bytes.h"
#include "base/result.h"
#include "platform/descriptor.h"

namespace qv::platform {

class MemoryFile {
public:
    static Result<MemoryFile> create(ByteView content);

    // Good in this process for as long as the object lives. Programs that it starts do not inherit the file.
    std::filesystem::path path() const;

private:
    explicit MemoryFile(Descriptor file) : file_(std::move(file)) {}
    Descriptor file_;
};

}  // namespace qv::platform
