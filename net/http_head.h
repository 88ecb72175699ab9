// Reading the head of a request, and the framing of a chunked body, from bytes that strangers sent
// (RFC 9112). For the HTTP server:
//
//     HeadEndFinder finder;
//     while (!(end = finder.find(received))) receive_more(received);
//     QV_TRY(auto head, parse_request_head(received.substr(0, *end)));
//
// Both refuse what two programs might read differently: two lengths, a length beside a transfer coding,
// codings other than "chunked", a bare carriage return, folded lines, blanks before a colon. A proxy and
// the server behind it must never disagree about where one request ends and the next begins.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "net/http.h"

namespace qv::net {

struct RequestHead {
    std::string method;  // as sent; methods are case-sensitive
    std::string target;  // as sent: "/path?query", "http://host/path", "host:443" or "*"
    HttpHeaders headers;
    bool http_1_0 = false;
    std::uint64_t body_length = 0;
    bool chunked = false;  // then body_length means nothing
};

// Finds where a head ends while its bytes still arrive, and looks at each byte once. Pass it everything
// received so far, each time with more at the end. Empty lines in front belong to the head.
class HeadEndFinder {
public:
    // The length of the head with its last empty line, or nothing while it is not complete.
    std::optional<std::size_t> find(std::string_view received);

private:
    std::size_t looked_at_ = 0;
    bool text_seen_ = false;  // some line was not empty
    std::size_t line_begin_ = 0;
};

// Reads a complete head. Fails with ErrorKind::invalid_input, ErrorKind::too_large for more than 100
// headers, or ErrorKind::unsupported for a version other than HTTP/1.0 and HTTP/1.1.
Result<RequestHead> parse_request_head(std::string_view head);

bool is_http_token(std::string_view text);        // fit as a method or a header's name
bool is_http_field_value(std::string_view text);  // fit as a header's value: no control character but tab

// Takes the framing out of a chunked body, however its bytes are cut.
class ChunkedDecoder {
public:
    struct Step {
        std::size_t used;       // bytes of the input that are done with; framing and data
        std::string_view data;  // the part of them that belongs to the body
    };

    // Looks at the input up to the end of one piece of data. Uses nothing when it needs more input first.
    Result<Step> next(std::string_view input);

    // The last chunk and the trailers have been read.
    bool done() const { return state_ == State::done; }

private:
    enum class State { size, data, data_end, trailer, done };
    State state_ = State::size;
    std::uint64_t left_ = 0;  // bytes of the current chunk that are still to come
    std::size_t trailer_bytes_ = 0;
};

}  // namespace qv::net
