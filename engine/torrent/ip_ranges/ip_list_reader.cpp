#include "engine/torrent/ip_ranges/ip_list_reader.h"

#define ZLIB_CONST
#include <zlib.h>

#include <algorithm>
#include <array>

#include "base/text.h"
#include "platform/log.h"

namespace qv::engine {
namespace {

constexpr std::string_view log_target = "tavex::ip_ranges";
constexpr std::array<std::uint8_t, 2> gzip_signature{0x1f, 0x8b};

}  // namespace

std::optional<IpRange> parse_list_line(std::string_view line) {
    line = trim(line);
    if (line.starts_with('#')) return std::nullopt;

    // An IPv6 range has more than two colons of its own; the description of an IPv4 range may hold one.
    const std::size_t colon = std::ranges::count(line, ':') > 2 ? line.find(':') : line.rfind(':');
    if (colon == std::string_view::npos) return std::nullopt;
    const std::string_view range = line.substr(colon + 1);
    const std::size_t hyphen = range.find('-');
    if (hyphen == std::string_view::npos) return std::nullopt;

    const auto first = IpAddress::parse(range.substr(0, hyphen));
    const auto last = IpAddress::parse(range.substr(hyphen + 1));
    if (!first || !last || first->is_v4() != last->is_v4()) return std::nullopt;
    return IpRange{*first, *last};
}

// RFC 1952. What follows the first member is ignored.
class IpListReader::GzipDecoder {
public:
    GzipDecoder() : status_(inflateInit2(&stream_, gzip_window_bits)) {}
    GzipDecoder(GzipDecoder&&) = delete;
    ~GzipDecoder() { inflateEnd(&stream_); }

    // The next text that `input` decodes to, valid until the next call; empty when more input is needed.
    Result<std::string_view> decode(ByteView& input) {
        if (is_complete()) return std::string_view();
        stream_.next_in = input.data();
        stream_.avail_in = static_cast<uInt>(input.size());
        stream_.next_out = output_.data();
        stream_.avail_out = static_cast<uInt>(output_.size());
        status_ = inflate(&stream_, Z_NO_FLUSH);
        if (status_ != Z_OK && status_ != Z_STREAM_END && status_ != Z_BUF_ERROR) {
            return fail("corrupt gzip stream", ErrorKind::invalid_input);
        }
        input = input.last(stream_.avail_in);
        return ByteView(output_).text().substr(0, output_.size() - stream_.avail_out);
    }
    bool is_complete() const { return status_ == Z_STREAM_END; }

private:
    static constexpr int gzip_window_bits = MAX_WBITS + 16;

    z_stream stream_{};
    int status_;
    std::array<std::uint8_t, 8192> output_{};
};

IpListReader::IpListReader() = default;
IpListReader::~IpListReader() = default;

Result<> IpListReader::feed(ByteView bytes) {
    while (signature_.size() < gzip_signature.size() && !bytes.empty()) {
        signature_.push_back(bytes.front());
        bytes = bytes.subspan(1);
        if (signature_.size() < gzip_signature.size()) continue;
        if (std::ranges::equal(signature_, gzip_signature)) gzip_ = std::make_unique<GzipDecoder>();
        platform::log_trace(log_target, "{}",
                            gzip_ ? "detected gzip stream, decompressing" : "plain text file detected.");
        QV_TRY(decode(signature_));
    }
    return decode(bytes);
}

Result<IpRangeSet> IpListReader::finish() {
    if (signature_.size() < gzip_signature.size()) {
        return fail("content too short: not enough data to determine compression", ErrorKind::unexpected_end);
    }
    if (gzip_ && !gzip_->is_complete()) return fail("gzip stream breaks off", ErrorKind::unexpected_end);
    if (!line_.empty()) QV_TRY(end_line());
    return IpRangeSet(std::move(ranges_));
}

Result<> IpListReader::decode(ByteView bytes) {
    if (!gzip_) return add_text(bytes.text());
    for (;;) {
        QV_TRY(const std::string_view text, gzip_->decode(bytes));
        if (text.empty()) return {};
        QV_TRY(add_text(text));
    }
}

Result<> IpListReader::add_text(std::string_view text) {
    for (;;) {
        const std::size_t end = text.find('\n');
        line_ += text.substr(0, end);
        if (line_.size() > max_line_size) return fail("a line of the list is too long", ErrorKind::too_large);
        if (end == std::string_view::npos) return {};
        QV_TRY(end_line());
        text.remove_prefix(end + 1);
    }
}

Result<> IpListReader::end_line() {
    if (!is_valid_utf8(line_)) return fail("stream did not contain valid UTF-8", ErrorKind::invalid_input);
    if (const auto range = parse_list_line(line_)) {
        if (ranges_.size() == max_ranges) return fail("the list has too many ranges", ErrorKind::too_large);
        ranges_.push_back(*range);
    } else if (platform::log_enabled(platform::LogLevel::debug, log_target)) {
        platform::log_debug(log_target, "couldn't parse line line={}", qv::quoted(line_));
    }
    line_.clear();
    return {};
}

}  // namespace qv::engine
