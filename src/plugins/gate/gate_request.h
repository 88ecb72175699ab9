// Reads what a client asks of the gate. Any program on this machine can send it; all of this is pure.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/url.h"

namespace qv::plugins {

// The password of "Proxy-Authorization: Basic …" (RFC 7617), when the user is "film".
std::optional<std::string> read_film_password(std::string_view authorization);

// The address that a request to the proxy is judged as: "https://host:port/" for CONNECT's "host:port", else
// an absolute http address.
std::optional<Url> read_proxy_target(std::string_view method, std::string_view target);

struct PictureTarget {
    std::string token;
    std::string address;
};
// "/p/TOKEN/" and a percent-encoded address.
std::optional<PictureTarget> read_picture_target(std::string_view target);

// The media type of a PNG, JPEG, WebP or GIF picture, by its first bytes.
std::optional<std::string_view> picture_type_of(std::string_view bytes);

}  // namespace qv::plugins
