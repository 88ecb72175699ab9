// For what libmpv calls in this program instead of in its libraries. It asks for functions by name, and the
// system looks in this program first, since src/CMakeLists.txt exports those in this folder.
#pragma once

#include "platform/library.h"
#include "src/windows/mpv/lib_mpv.h"

namespace qv {

// The function itself, which libmpv would have called.
template <class Function>
Function* library_function(const char* name) {
    return platform::Library::load(windows::libmpv_path()).value().function<Function>(name).value();
}

}  // namespace qv
