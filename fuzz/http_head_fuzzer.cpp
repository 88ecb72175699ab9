// A request's head ends at the same byte, and its chunked body is the same, however the bytes arrive.
#include <optional>
#include <string>

#include "fuzz/fuzz_target.h"
#include "net/http_head.h"

namespace qv::fuzz {

namespace {

std::optional<std::size_t> head_end(std::string_view input, std::size_t step) {
    net::HeadEndFinder finder;
    for (std::size_t received = step;; received += step) {
        const auto end = finder.find(input.substr(0, received));
        if (end || received >= input.size()) return end;
    }
}

// Nothing for a body that is broken or incomplete.
std::optional<std::string> chunked_body(std::string_view input, std::size_t step) {
    net::ChunkedDecoder decoder;
    std::string body;
    for (std::size_t used = 0, received = step; !decoder.done();) {
        const auto next = decoder.next(input.substr(used, received - used));
        if (!next || (next->used == 0 && received >= input.size())) return std::nullopt;
        if (next->used == 0) received += step;
        used += next->used;
        body += next->data;
    }
    return body;
}

}  // namespace

void run(std::string_view input) {
    const std::size_t all_at_once = input.size() + 1;
    const auto end = head_end(input, all_at_once);
    QV_ASSERT(end == head_end(input, 1));
    if (!end) return;

    const auto head = net::parse_request_head(input.substr(0, *end));
    if (!head) return;
    QV_ASSERT(net::is_http_token(head->method));
    const std::string_view body = input.substr(*end);
    if (head->chunked) QV_ASSERT(chunked_body(body, all_at_once) == chunked_body(body, 3));
}

}  // namespace qv::fuzz
