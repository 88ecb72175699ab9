#include "net/media_answer.h"

namespace qv::net {

HttpAnswer media_range_answer(const RangeChoice& part, std::string_view content_type) {
    constexpr int range_not_satisfiable = 416;
    HttpAnswer answer{.status = part.status};
    if (part.status != range_not_satisfiable) {
        answer.headers = {{"accept-ranges", "bytes"},
                          {"content-type", std::string(content_type)},
                          {"transfermode.dlna.org", "Streaming"},
                          {"contentfeatures.dlna.org", std::string(dlna_content_features)}};
    }
    if (part.content_range) answer.headers.add("content-range", *part.content_range);
    answer.headers.add("content-length", std::to_string(part.length));
    return answer;
}

}  // namespace qv::net
