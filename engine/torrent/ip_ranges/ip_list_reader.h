// Reads address lists in the p2p range format, plain or compressed with gzip:
//
//     # a comment
//     some network:10.0.0.0-10.0.255.255
//     another:2001:db8::-2001:db8::ffff
//
// Lines that hold no range are skipped. Only the current line and the ranges so far are held in memory.
#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "engine/torrent/ip_ranges/ip_range_set.h"

namespace qv::engine {

std::optional<IpRange> parse_list_line(std::string_view line);

// Takes a list in parts of any size. It is of no further use after a failure or after finish().
class IpListReader {
public:
    // A list beyond these fails with ErrorKind::too_large. The largest published lists have a million ranges.
    static constexpr std::size_t max_line_size = 64 * 1024;
    static constexpr std::size_t max_ranges = 10'000'000;

    IpListReader();
    ~IpListReader();

    Result<> feed(ByteView bytes);
    Result<IpRangeSet> finish();

private:
    class GzipDecoder;

    Result<> decode(ByteView bytes);
    Result<> add_text(std::string_view text);
    Result<> end_line();

    Bytes signature_;  // the first bytes, until there are enough to tell gzip from text
    std::unique_ptr<GzipDecoder> gzip_;
    std::string line_;
    std::vector<IpRange> ranges_;
};

}  // namespace qv::engine
