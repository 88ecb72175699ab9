#include "platform/library.h"

#include <dlfcn.h>

#include "platform/paths.h"

namespace qv::platform {

Result<Library> Library::load(const std::filesystem::path& path) {
    QV_TRY(check_path(path));
    void* handle = ::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!handle) return fail(::dlerror());
    return Library(handle);
}

Result<void*> Library::find(const std::string& name) const {
    void* address = ::dlsym(handle_, name.c_str());
    if (!address) return fail(::dlerror(), ErrorKind::not_found);
    return address;
}

}  // namespace qv::platform
