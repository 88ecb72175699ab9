#include "src/catalog/releases/release.h"

#include "base/text.h"

namespace qv::catalog {

std::string release_link_key(std::string_view link) {
    constexpr std::string_view prefix = "xt=urn:btih:";
    for (std::string_view rest = link;;) {
        const std::size_t end = rest.find_first_of("?&");
        const std::string_view segment = rest.substr(0, end);
        if (segment.starts_with(prefix)) return lower_case(segment.substr(prefix.size()));
        if (end == rest.npos) return lower_case(link);
        rest.remove_prefix(end + 1);
    }
}

}  // namespace qv::catalog
