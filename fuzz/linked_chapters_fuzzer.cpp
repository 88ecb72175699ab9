// Reads nothing behind the largest offset that a file can have, and comes to an end.
#include <algorithm>
#include <limits>

#include "fuzz/fuzz_target.h"
#include "src/media/linked_chapters.h"

void qv::fuzz::run(std::string_view input) {
    const auto read_at = [&](std::uint64_t offset, std::span<std::uint8_t> buffer) {
        QV_ASSERT(offset <= std::numeric_limits<std::int64_t>::max());
        const std::string_view rest = input.substr(std::min<std::uint64_t>(offset, input.size()));
        return static_cast<std::size_t>(std::ranges::copy(rest.substr(0, buffer.size()), buffer.begin()).out -
                                        buffer.begin());
    };
    media::has_linked_chapters(read_at);
}
