// Names of the viewer's devices, which logs that leave the machine must not show. Any thread may use the
// list; it only grows.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace qv::home {

// Keeps a name without the white space around it. Names of less than 3 characters, known ones and everything
// beyond the 512th are left out.
void register_private_term(std::string_view name);

std::vector<std::string> private_terms();

}  // namespace qv::home
