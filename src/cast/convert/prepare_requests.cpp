#include "src/cast/convert/prepare_requests.h"

#include "src/media/media_source.h"

namespace qv::cast {

std::filesystem::path local_file(const std::string& source) {
    const auto path = media::path_of_source(source);
    if (!path) return source;
    std::error_code failure;
    auto absolute = std::filesystem::absolute(*path, failure);
    return failure ? *path : absolute;
}

}  // namespace qv::cast
