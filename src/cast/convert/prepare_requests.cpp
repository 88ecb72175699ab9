#include "src/cast/convert/prepare_requests.h"

#include "platform/paths.h"
#include "src/media/media_source.h"

namespace qv::cast {

std::filesystem::path local_file(const std::string& source) {
    const auto path = media::path_of_source(source);
    return path ? platform::absolute_path(*path) : std::filesystem::path(source);
}

}  // namespace qv::cast
