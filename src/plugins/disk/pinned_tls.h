// TLS to a server whose certificate the viewer accepted. That certificate is trusted under any name and at
// any date, and no other one is.
#pragma once

#include <string>
#include <vector>

#include "net/tls.h"

namespace qv::plugins {

// A fingerprint is the SHA-256 of the certificate's DER form, in lower case. The settings' `check` also fits
// net::HttpClientSettings::check_certificate.
net::TlsSettings build_pinned_tls_config(std::vector<std::string> fingerprints);

}  // namespace qv::plugins
