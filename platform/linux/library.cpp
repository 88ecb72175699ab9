#include "platform/library.h"

#include <dlfcn.h>

#include <ranges>

#include "base/text.h"
#include "platform/files.h"
#include "platform/paths.h"
#include "platform/processes.h"

namespace qv::platform {

Result<Library> Library::load(const std::filesystem::path& path, Scope scope) {
    QV_TRY(check_path(path));
    const int visibility = scope == Scope::program ? RTLD_GLOBAL : RTLD_LOCAL;
    // As for a linked library: of the many functions that its own libraries import, few are ever called.
    void* handle = ::dlopen(path.c_str(), RTLD_LAZY | visibility);
    if (!handle) return fail(::dlerror());
    return Library(handle);
}

Result<void*> Library::find(const std::string& name) const {
    void* address = ::dlsym(handle_, name.c_str());
    if (!address) return fail(::dlerror(), ErrorKind::not_found);
    return address;
}

Result<> check_program_loads(const std::filesystem::path& program) {
    QV_TRY(const auto traced,
           run_program({.program = program, .environment = {{"LD_TRACE_LOADED_OBJECTS", "1"}}}));
    constexpr std::string_view missing = " => not found";
    std::string lacking;
    for (const auto part : std::views::split(traced.output, '\n')) {
        const std::string_view line = trim(std::string_view(part));
        if (line.ends_with(missing)) lacking.append(" ").append(line.substr(0, line.size() - missing.size()));
    }
    if (!lacking.empty()) return fail("this system lacks" + lacking, ErrorKind::unsupported);
    if (traced.errors.contains(": version `"))
        return fail("a library of this system is too old", ErrorKind::unsupported);
    return {};
}

std::chrono::system_clock::time_point libraries_changed_at() {
    const auto cache = file_info("/etc/ld.so.cache");  // written anew by every package with a library
    return cache ? cache->modified : std::chrono::system_clock::time_point();
}

}  // namespace qv::platform
