// The HTTP proxy through which mpv reads a plugin's film. The film's token is the password.
//
// https passes as a tunnel (CONNECT), http is streamed on. Redirects go back to mpv, whose next request is
// judged again. mpv cannot check a pinned certificate, so it asks for such an origin as http://host:port and
// the proxy makes the TLS connection.
#pragma once

#include <memory>

#include "src/plugins/gate/gate.h"

namespace qv::plugins {

net::Task<net::HttpAnswer> answer_film_request(std::shared_ptr<Gate> gate, net::IncomingRequest request);

}  // namespace qv::plugins
