#include "src/plugins/disk/pinned_tls.h"

#include <algorithm>

#include "base/digest.h"

namespace qv::plugins {

net::TlsSettings build_pinned_tls_config(std::vector<std::string> fingerprints) {
    auto check = [accepted = std::move(fingerprints)](ByteView certificate) -> Result<> {
        if (std::ranges::count(accepted, hex(sha256(certificate))) > 0) return {};
        return fail("the server's certificate is not the one the viewer accepted");
    };
    return {.check = std::move(check), .protocols = {"http/1.1"}};
}

}  // namespace qv::plugins
