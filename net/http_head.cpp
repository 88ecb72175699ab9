#include "net/http_head.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "base/text.h"
#include "base/text_parsing.h"

namespace qv::net {

namespace {

// A chunk's size line, and all trailers together, may be this long.
constexpr std::size_t framing_limit = 16 * 1024;
// Each costs far more memory than the three bytes in which it can be sent.
constexpr std::size_t max_headers = 100;

std::unexpected<Error> malformed(std::string text) { return fail(std::move(text), ErrorKind::invalid_input); }

std::string_view trim_blanks(std::string_view text) {
    std::size_t first = text.find_first_not_of(" \t");
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(" \t") - first + 1);
}

// Only digits, so neither a sign nor a list such as "5, 5" passes.
std::optional<std::uint64_t> parse_length(std::string_view text) {
    std::uint64_t value = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc{} || end != text.data() + text.size()) return std::nullopt;
    return value;
}

Result<> read_framing(RequestHead& head) {
    bool length_seen = false;
    for (const auto& [name, value] : head.headers) {
        if (equals_ignoring_ascii_case(name, "content-length")) {
            auto length = parse_length(value);
            if (!length || length_seen) return malformed("unclear length of the body");
            head.body_length = *length;
            length_seen = true;
        } else if (equals_ignoring_ascii_case(name, "transfer-encoding")) {
            if (head.chunked || head.http_1_0 || !equals_ignoring_ascii_case(value, "chunked"))
                return malformed("unclear transfer coding");
            head.chunked = true;
        }
    }
    if (length_seen && head.chunked) return malformed("a length beside a transfer coding");
    return {};
}

}  // namespace

bool is_http_token(std::string_view text) {
    auto fits = [](char c) {
        return is_ascii_letter(c) || is_ascii_digit(c) || std::string_view("!#$%&'*+-.^_`|~").contains(c);
    };
    return !text.empty() && std::ranges::all_of(text, fits);
}

bool is_http_field_value(std::string_view text) {
    return std::ranges::none_of(text, [](char c) { return (c >= 0 && c < ' ' && c != '\t') || c == '\x7f'; });
}

std::optional<std::size_t> HeadEndFinder::find(std::string_view received) {
    while (true) {
        std::size_t end = received.find('\n', looked_at_);
        if (end == received.npos) {
            looked_at_ = received.size();
            return std::nullopt;
        }
        std::string_view line = received.substr(line_begin_, end - line_begin_);
        looked_at_ = line_begin_ = end + 1;
        if (!line.empty() && line != "\r") {
            text_seen_ = true;
        } else if (text_seen_) {
            return end + 1;
        }
    }
}

Result<RequestHead> parse_request_head(std::string_view text) {
    while (text.starts_with("\r\n") || text.starts_with('\n')) take_line(text);

    RequestHead head;
    std::string_view line = take_line(text);
    std::size_t method_end = line.find(' ');
    std::size_t target_end = line.rfind(' ');
    if (method_end == line.npos || method_end == target_end) return malformed("malformed request line");
    head.method = line.substr(0, method_end);
    head.target = line.substr(method_end + 1, target_end - method_end - 1);
    std::string_view version = line.substr(target_end + 1);
    if (!is_http_token(head.method) || head.target.empty() || !is_http_field_value(head.target) ||
        head.target.find_first_of(" \t") != head.target.npos)
        return malformed("malformed request line");
    if (version == "HTTP/1.0") {
        head.http_1_0 = true;
    } else if (version != "HTTP/1.1") {
        return fail("not HTTP/1.1", ErrorKind::unsupported);
    }

    while (!(line = take_line(text)).empty()) {
        if (head.headers.size() == max_headers) return fail("too many headers", ErrorKind::too_large);
        std::size_t colon = line.find(':');
        if (colon == line.npos || !is_http_token(line.substr(0, colon))) return malformed("malformed header");
        std::string_view value = trim_blanks(line.substr(colon + 1));
        if (!is_http_field_value(value)) return malformed("malformed header");
        head.headers.add(std::string(line.substr(0, colon)), std::string(value));
    }
    QV_TRY(read_framing(head));
    return head;
}

Result<ChunkedDecoder::Step> ChunkedDecoder::next(std::string_view input) {
    std::size_t used = 0;
    while (state_ != State::done) {
        std::string_view rest = input.substr(used);
        if (state_ == State::data) {
            auto size = static_cast<std::size_t>(std::min<std::uint64_t>(left_, rest.size()));
            if (size == 0) break;
            left_ -= size;
            if (left_ == 0) state_ = State::data_end;
            return Step{used + size, rest.substr(0, size)};
        }

        // All else is made of lines, which must end in CR LF here.
        std::size_t end = rest.find('\n');
        if (end == rest.npos) {
            if (rest.size() > framing_limit) return malformed("malformed chunk");
            break;
        }
        if (end == 0 || end > framing_limit || rest[end - 1] != '\r') return malformed("malformed chunk");
        std::string_view line = rest.substr(0, end - 1);
        if (!is_http_field_value(line)) return malformed("malformed chunk");
        used += end + 1;

        if (state_ == State::data_end) {
            if (!line.empty()) return malformed("malformed chunk");
            state_ = State::size;
        } else if (state_ == State::size) {
            // Behind the size there may be blanks and extensions, which nobody needs.
            auto [stop, error] = std::from_chars(line.data(), line.data() + line.size(), left_, 16);
            std::string_view extension =
                trim_blanks(line.substr(static_cast<std::size_t>(stop - line.data())));
            if (error != std::errc{} || !(extension.empty() || extension.starts_with(';')))
                return malformed("malformed chunk");
            state_ = left_ == 0 ? State::trailer : State::data;
        } else {
            trailer_bytes_ += end + 1;
            if (trailer_bytes_ > framing_limit) return malformed("malformed chunk");
            if (line.empty()) state_ = State::done;
        }
    }
    return Step{used, {}};
}

}  // namespace qv::net
