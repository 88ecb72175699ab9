// The titles of YouTube and Vimeo links, as their oEmbed endpoints publish them (https://oembed.com).
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "src/catalog/service_client.h"

namespace qv::catalog {

// Any thread; outlives its tasks.
class Oembed {
public:
    explicit Oembed(const home::Services& services);

    // Nothing for every failure. A link of any other host is sent nowhere.
    net::Task<std::optional<std::string>> lookup_oembed_title(std::string link) const;

private:
    std::optional<std::string> endpoint_for(std::string_view link) const;
    net::Task<Result<Json>> describe(std::string endpoint, std::string link) const;

    home::Services services_;
    ServiceClient client_;
};

}  // namespace qv::catalog
