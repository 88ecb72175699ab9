#include "src/home/logs/log_tail.h"

#include <algorithm>

#include "base/text.h"

namespace qv::home {

std::optional<LogTail> read_file_tail(const platform::File& log, std::uint64_t total,
                                      std::uint64_t max_bytes) {
    std::uint64_t begin = total - std::min(total, max_bytes);
    Bytes bytes(total - begin);
    const auto count = log.read_at(begin, bytes);
    if (!count) return std::nullopt;
    std::string_view text = ByteView(bytes).text().substr(0, *count);
    if (begin > 0) {
        const std::size_t end = text.find('\n');
        const std::size_t cut = end == std::string_view::npos ? text.size() : end + 1;
        text.remove_prefix(cut);
        begin += cut;
    }
    return LogTail{lossy_utf8(text), begin, total};
}

}  // namespace qv::home
