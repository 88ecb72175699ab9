// The failures that the interface tells apart, and words by itself. It receives them as error messages:
//
//     plugin-failure:{"kind":"refused","host":"example.org","status":404}
#pragma once

#include <expected>
#include <string>

#include "base/json.h"
#include "base/result.h"

namespace qv::plugins {

// Each comment names the fields of its kinds, in their order.
enum class FailureKind {
    catalog_unavailable,
    catalog_unverified,
    catalog_outdated,
    not_listed,  // id
    catalog_mismatch,
    catalog_changed,  // id
    unreachable,      // host
    refused,          // host, status
    too_large,        // host, mib
    bad_redirect,     // host
    slow,             // host
    not_https,
    credentials,
    private_address,  // host
    bad_address,
    no_hash,
    mismatch,
    bad_package,
    no_release,     // repository
    many_packages,  // repository
    busy,
    gone,
    dev_folder,  // id
    older,       // id, version, installed
    changed,     // id
    locked,
    unwritable,
};

struct FetchFailure {
    FailureKind kind;
    std::string message;  // for the log alone
    JsonObject fields;

    // Whether a server answered with this status.
    bool has_status(int status) const;
};

template <class T = void>
using FetchResult = std::expected<T, FetchFailure>;

std::unexpected<FetchFailure> fail_fetch(FailureKind kind, std::string message, JsonObject fields = {});

// Logs the message and returns the text for the interface.
std::string describe_fetch_failure(const FetchFailure& failure);

// Both in one, for functions that return a Result.
std::unexpected<Error> report_failure(FailureKind kind, std::string message, JsonObject fields = {});

}  // namespace qv::plugins

namespace qv {

// Lets QV_TRY hand a FetchFailure up.
inline std::unexpected<plugins::FetchFailure> fail(plugins::FetchFailure failure) {
    return std::unexpected(std::move(failure));
}

}  // namespace qv
