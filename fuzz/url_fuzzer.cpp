// The input is an address and, after a line feed, a reference to join to it. A normal form stays as it is.
#include "base/url.h"
#include "fuzz/fuzz_target.h"

namespace qv::fuzz {

namespace {

void check_normal_form(const Url& url) {
    const Url again = Url::parse(url.text()).value();
    QV_ASSERT(again == url);
    QV_ASSERT(again.host() == url.host() && again.port() == url.port() && again.path() == url.path());
    QV_ASSERT(again.query_pairs() == url.query_pairs() && again.origin() == url.origin());
}

}  // namespace

void run(std::string_view input) {
    const std::size_t line_end = input.find('\n');
    const auto base = Url::parse(input.substr(0, line_end));
    if (!base) return;
    check_normal_form(*base);
    if (line_end == std::string_view::npos) return;
    if (const auto joined = base->join(input.substr(line_end + 1))) check_normal_form(*joined);
}

}  // namespace qv::fuzz
