#include "src/home/log_tail.h"

#include <algorithm>

#include "base/text.h"

namespace qv::home {

namespace {

std::string whole_lines(std::string_view bytes, bool cut) {
    if (cut) {
        const std::size_t end = bytes.find('\n');
        bytes = end == std::string_view::npos ? "" : bytes.substr(end + 1);
    }
    return lossy_utf8(bytes);
}

}  // namespace

std::optional<LogTail> read_file_tail(const platform::File& file, std::uint64_t most) {
    const auto info = file.info();
    if (!info) return std::nullopt;
    const std::uint64_t begin = info->size - std::min(info->size, most);
    Bytes bytes(info->size - begin);
    const auto count = file.read_at(begin, bytes);
    if (!count) return std::nullopt;
    return LogTail{whole_lines(ByteView(bytes).text().substr(0, *count), begin > 0), info->size};
}

LogTail tail_text(std::string_view log, std::uint64_t most) {
    const std::size_t begin = log.size() - std::min<std::uint64_t>(log.size(), most);
    return {whole_lines(log.substr(begin), begin > 0), log.size()};
}

}  // namespace qv::home
