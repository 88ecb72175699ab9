// What the engine asks of uTP (BEP 29): one UDP socket that dials and accepts streams. Everything else runs
// without one.
#pragma once

#include <memory>

#include "base/address.h"
#include "base/result.h"
#include "net/stream.h"

namespace qv::engine {

class UtpTransport {
public:
    struct Accepted {
        std::shared_ptr<net::Stream> stream;
        Endpoint peer;
    };

    virtual ~UtpTransport() = default;

    // Any number of tasks may dial at once. Dropping the task abandons the attempt.
    virtual net::Task<Result<std::shared_ptr<net::Stream>>> connect(Endpoint to) = 0;

    // The next incoming connection. One task at a time.
    virtual net::Task<Result<Accepted>> accept() = 0;

    virtual Endpoint local() const = 0;
};

}  // namespace qv::engine
