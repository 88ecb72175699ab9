// What a client asks of the plugins' gate, and the cookies that a server sets for a plugin.
#include "fuzz/fuzz_target.h"
#include "host/cookie.h"
#include "src/plugins/gate/gate_request.h"

void qv::fuzz::run(std::string_view input) {
    using namespace qv::plugins;
    // A tunnel leads to a host and a port, and nothing else.
    if (const auto url = read_proxy_target("CONNECT", input))
        QV_ASSERT(url->text() == url->origin().value() + "/");
    if (const auto url = read_proxy_target("GET", input)) {
        QV_ASSERT(url->scheme() == "http" && read_proxy_target("GET", url->text()) == url);
    }
    if (const auto picture = read_picture_target(input)) QV_ASSERT(!picture->token.contains('/'));
    if (const auto password = read_film_password(input)) QV_ASSERT(password->size() < input.size());
    if (const auto type = picture_type_of(input)) QV_ASSERT(type->starts_with("image/"));

    static const Url site = Url::parse("https://www.example.org/a/b").value();
    if (const auto cookie = host::parse_set_cookie(input, site, 0)) {
        QV_ASSERT(cookie->domain == "www.example.org" || cookie->domain == "example.org");
    }
}
