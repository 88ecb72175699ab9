// The one file that a person runs to install: the helper, followed by a package file, its length and a mark.
#pragma once

#include <optional>
#include <string>

#include "base/bytes.h"

namespace qv::installer {

std::string make_setup_program(ByteView helper, ByteView package_file);

// Points into `program`. Nothing for a helper alone.
std::optional<ByteView> package_in_setup_program(ByteView program);

}  // namespace qv::installer
