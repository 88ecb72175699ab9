// A file that tasks may hold.
//
//     QV_TRY(auto opened, platform::File::open(path, platform::OpenFor::reading));
//     answer.body = HttpFile{share_file(std::move(opened)), 0, size};
//
// Closing a file waits for its disk, which may have gone silent, as a network share does. So it closes on the
// blocking pool, whoever lets go of it last.
#pragma once

#include <memory>
#include <utility>

#include "net/runtime.h"
#include "platform/open_file.h"

namespace qv::net {

using SharedFile = std::shared_ptr<const platform::File>;

inline SharedFile share_file(platform::File file) {
    const auto close = [](const platform::File* last) {
        spawn_blocking([closing = std::unique_ptr<const platform::File>(last)] {});
    };
    return {new platform::File(std::move(file)), close};
}

}  // namespace qv::net
