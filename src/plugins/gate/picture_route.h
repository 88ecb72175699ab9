// A plugin's pictures, fetched without cookies and served as http://127.0.0.1:PORT/p/TOKEN/ADDRESS.
#pragma once

#include <cstdint>
#include <memory>

#include "src/plugins/gate/gate.h"

namespace qv::plugins {

// `port` is the gate's own.
net::Task<net::HttpAnswer> answer_picture_request(std::shared_ptr<Gate> gate, std::uint16_t port,
                                                  net::IncomingRequest request);

}  // namespace qv::plugins
