#include "src/home/logs/private_terms.h"

#include <algorithm>

#include "base/text.h"
#include "platform/locked.h"

namespace qv::home {

namespace {

constexpr std::size_t max_terms = 512;

platform::Locked<std::vector<std::string>>& the_terms() {
    static auto& terms = *new platform::Locked<std::vector<std::string>>;
    return terms;
}

}  // namespace

void register_private_term(std::string_view name) {
    name = trim(name);
    if (count_characters(name) < 3) return;
    the_terms().with([&](std::vector<std::string>& terms) {
        if (terms.size() < max_terms && std::ranges::find(terms, name) == terms.end())
            terms.emplace_back(name);
    });
}

std::vector<std::string> private_terms() { return the_terms().get(); }

}  // namespace qv::home
