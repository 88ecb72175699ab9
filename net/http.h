// What HTTP clients and servers share: header lists, reason phrases and byte ranges (RFC 9110).
//
//     HttpHeaders headers{{"Accept", "text/xml"}};
//     if (auto type = response.headers.text("content-type"); type && type->starts_with("image/")) …
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace qv::net {

struct HttpHeader {
    std::string name;
    std::string value;
};

// Headers in their order, repeated ones included. Names are found whatever their letter case.
class HttpHeaders {
public:
    HttpHeaders() = default;
    HttpHeaders(std::initializer_list<HttpHeader> headers) : headers_(headers) {}

    // The first value of a header, its bytes as they were sent, without blanks at its ends.
    std::optional<std::string_view> find(std::string_view name) const;

    // The same, but nothing when the value holds anything except visible ASCII, blanks and tabs. Use it
    // wherever the value will be read as text.
    std::optional<std::string_view> text(std::string_view name) const;

    // Whether a header that is a list of words ("Connection: close, upgrade") names this one, in any
    // letter case and in any of its repetitions.
    bool lists(std::string_view name, std::string_view word) const;

    void add(std::string name, std::string value);
    void remove(std::string_view name);

    std::size_t size() const { return headers_.size(); }
    bool empty() const { return headers_.empty(); }
    auto begin() const { return headers_.begin(); }
    auto end() const { return headers_.end(); }

private:
    std::vector<HttpHeader> headers_;
};

// "Not Found" for 404. Codes without a phrase of their own return "<unknown status code>".
std::string_view http_reason(int status);

// The part of a file that a request's Range header asks for.
//
//     auto part = choose_range(request.headers.text("range"), file_size);
//     HttpAnswer answer{.status = part.status};
//     if (part.content_range) answer.headers.add("content-range", *part.content_range);
//     if (part.status != 416) answer.body = HttpFile{file, part.first, part.length};
struct RangeChoice {
    int status = 200;         // 200: the whole file; 206: a part of it; 416: no byte of the file is meant
    std::uint64_t first = 0;  // the first byte to send
    std::uint64_t length = 0;
    std::optional<std::string> content_range;  // for 206 "bytes 0-99/1000", for 416 "bytes */1000"
};

// A header that is missing, malformed, in another unit or lists several ranges means the whole file.
RangeChoice choose_range(std::optional<std::string_view> range, std::uint64_t size);

}  // namespace qv::net
