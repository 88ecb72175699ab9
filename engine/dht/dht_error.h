// The failures of a DHT node, each with its text.
#pragma once

#include <fmt/core.h>

#include <chrono>
#include <string_view>

#include "base/error.h"
#include "base/time_text.h"

namespace qv::dht::errors {

inline Error bind(const Error& cause) { return cause.with_context("error binding UDP socket"); }
inline Error send(const Error& cause) { return cause.with_context("error sending"); }

// The socket cannot be read any more.
inline Error framer_failed(const Error& cause) {
    return Error(fmt::format("framer failed: Recv({})", cause.message()), cause.kind());
}

inline Error dht_dead() { return Error("dht is dead", ErrorKind::closed); }
inline Error receiver_dead() { return Error("receiver is dead", ErrorKind::closed); }

inline Error response_timeout(std::chrono::nanoseconds waited) {
    return Error("timeout at " + duration_text(waited), ErrorKind::timed_out);
}
inline Error error_response() { return Error("error response"); }
inline Error too_many_queries() { return Error("too many answers wait to be sent"); }
inline Error bad_transaction_id() { return Error("bad transaction id", ErrorKind::invalid_input); }
inline Error request_not_found() { return Error("outstanding request not found", ErrorKind::not_found); }

inline Error no_successful_lookups(std::size_t errors) {
    return Error(fmt::format("no successful lookups, {} errors", errors));
}
inline Error bootstrap_lookup(std::string_view host, const Error& cause) {
    return cause.with_context(fmt::format("error looking up {}", host));
}
inline Error bootstrap_failed() { return Error("bootstrapping failed"); }

}  // namespace qv::dht::errors
