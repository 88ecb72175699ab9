#include "net/http.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"

namespace qv::net {

std::optional<std::string_view> HttpHeaders::find(std::string_view name) const {
    for (const HttpHeader& header : headers_) {
        if (equals_ignoring_ascii_case(header.name, name)) return header.value;
    }
    return std::nullopt;
}

std::optional<std::string_view> HttpHeaders::text(std::string_view name) const {
    auto value = find(name);
    auto readable = [](char c) { return (c >= ' ' && c <= '~') || c == '\t'; };
    if (value && !std::ranges::all_of(*value, readable)) return std::nullopt;
    return value;
}

bool HttpHeaders::lists(std::string_view name, std::string_view word) const {
    for (const HttpHeader& header : headers_) {
        if (!equals_ignoring_ascii_case(header.name, name)) continue;
        std::string_view rest = header.value;
        while (true) {
            std::size_t comma = rest.find(',');
            if (equals_ignoring_ascii_case(trim(rest.substr(0, comma)), word)) return true;
            if (comma == rest.npos) break;
            rest.remove_prefix(comma + 1);
        }
    }
    return false;
}

void HttpHeaders::add(std::string name, std::string value) {
    headers_.push_back({std::move(name), std::move(value)});
}

void HttpHeaders::remove(std::string_view name) {
    std::erase_if(headers_, [&](const HttpHeader& h) { return equals_ignoring_ascii_case(h.name, name); });
}

std::string_view http_reason(int status) {
    switch (status) {
        case 100: return "Continue";
        case 101: return "Switching Protocols";
        case 102: return "Processing";
        case 200: return "OK";
        case 201: return "Created";
        case 202: return "Accepted";
        case 203: return "Non Authoritative Information";
        case 204: return "No Content";
        case 205: return "Reset Content";
        case 206: return "Partial Content";
        case 207: return "Multi-Status";
        case 208: return "Already Reported";
        case 226: return "IM Used";
        case 300: return "Multiple Choices";
        case 301: return "Moved Permanently";
        case 302: return "Found";
        case 303: return "See Other";
        case 304: return "Not Modified";
        case 305: return "Use Proxy";
        case 307: return "Temporary Redirect";
        case 308: return "Permanent Redirect";
        case 400: return "Bad Request";
        case 401: return "Unauthorized";
        case 402: return "Payment Required";
        case 403: return "Forbidden";
        case 404: return "Not Found";
        case 405: return "Method Not Allowed";
        case 406: return "Not Acceptable";
        case 407: return "Proxy Authentication Required";
        case 408: return "Request Timeout";
        case 409: return "Conflict";
        case 410: return "Gone";
        case 411: return "Length Required";
        case 412: return "Precondition Failed";
        case 413: return "Payload Too Large";
        case 414: return "URI Too Long";
        case 415: return "Unsupported Media Type";
        case 416: return "Range Not Satisfiable";
        case 417: return "Expectation Failed";
        case 418: return "I'm a teapot";
        case 421: return "Misdirected Request";
        case 422: return "Unprocessable Entity";
        case 423: return "Locked";
        case 424: return "Failed Dependency";
        case 426: return "Upgrade Required";
        case 428: return "Precondition Required";
        case 429: return "Too Many Requests";
        case 431: return "Request Header Fields Too Large";
        case 451: return "Unavailable For Legal Reasons";
        case 500: return "Internal Server Error";
        case 501: return "Not Implemented";
        case 502: return "Bad Gateway";
        case 503: return "Service Unavailable";
        case 504: return "Gateway Timeout";
        case 505: return "HTTP Version Not Supported";
        case 506: return "Variant Also Negotiates";
        case 507: return "Insufficient Storage";
        case 508: return "Loop Detected";
        case 510: return "Not Extended";
        case 511: return "Network Authentication Required";
        default: return "<unknown status code>";
    }
}

RangeChoice choose_range(std::optional<std::string_view> range, std::uint64_t size) {
    const RangeChoice whole{.length = size};
    const RangeChoice nothing{.status = 416, .content_range = fmt::format("bytes */{}", size)};
    auto part = [&](std::uint64_t first, std::uint64_t last) {
        return RangeChoice{.status = 206,
                           .first = first,
                           .length = last - first + 1,
                           .content_range = fmt::format("bytes {}-{}/{}", first, last, size)};
    };

    constexpr std::string_view unit = "bytes=";
    std::string_view text = trim(range.value_or(""));
    if (!text.starts_with(unit) || text.contains(',')) return whole;
    text.remove_prefix(unit.size());
    std::size_t dash = text.find('-');
    if (dash == text.npos) return whole;
    std::string_view first_text = trim(text.substr(0, dash));
    std::string_view last_text = trim(text.substr(dash + 1));
    auto last = parse_number<std::uint64_t>(last_text);

    if (first_text.empty()) {  // "-500": that many bytes at the end
        if (!last) return whole;
        if (size == 0 || *last == 0) return nothing;
        return part(size - std::min(*last, size), size - 1);
    }
    auto first = parse_number<std::uint64_t>(first_text);
    if (!first) return whole;
    if (*first >= size) return nothing;
    if (last_text.empty()) return part(*first, size - 1);
    if (!last) return whole;
    if (*last < *first) return nothing;
    return part(*first, std::min(*last, size - 1));
}

}  // namespace qv::net
