// A shell script in ffmpeg's place.
#pragma once

#include <filesystem>
#include <string>

#include "platform/files.h"

namespace qv::test {

// The script finds its last argument, the file to write, in $last.
inline std::filesystem::path write_ffmpeg_stub(const std::filesystem::path& file, const std::string& script) {
    platform::replace_file(file, "#!/bin/sh\nfor last; do :; done\n" + script + "\n",
                           {.access = platform::Access::program, .durable = false})
        .value();
    return file;
}

}  // namespace qv::test
