// The maker's packages lie in two places, and the maker's site says which one to try first.
#pragma once

#include <functional>
#include <optional>
#include <string_view>

#include "src/home/services.h"

namespace qv::update {

enum class UpdateHost {
    github,  // Services::release_base
    bucket,  // beside the feed
};

// Reads {"first": "github"} or {"first": "bucket"}; all else is no hint.
std::optional<UpdateHost> parse_source_hint(std::string_view answer);

// Blocks for at most 2.5 seconds and logs the outcome; a failure is no hint. A build without a site asks
// nobody.
std::optional<UpdateHost> ask_source_hint(const home::Services& services,
                                          const std::function<void(std::string_view)>& log);

}  // namespace qv::update
