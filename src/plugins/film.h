// A film that a plugin offers, as the interface passes it on.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "base/json_record.h"

namespace qv::plugins {

struct Film {
    std::string plugin;     // its id
    std::string reference;  // the plugin's own name for the film
    std::string address;
    std::vector<std::pair<std::string, std::string>> headers;

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&Film::plugin>("plugin"),
        json_field<&Film::reference>("reference"),
        json_field<&Film::address>("address"),
        json_field<&Film::headers>("headers", json_may_miss),
    };
};

inline Result<Film> deserialize_film(const Json& value) { return from_json<Film>(value); }

}  // namespace qv::plugins
