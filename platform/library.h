// A library of the system, loaded while the program runs. It stays until the program ends, with or without
// this object: what FFmpeg and mpv bring along leaves threads and exit handlers behind.
//
//     QV_TRY(auto mpv, Library::load("/usr/lib/x86_64-linux-gnu/libmpv.so.2"));
//     QV_TRY(auto create, mpv.function<mpv_handle*()>("mpv_create"));
#pragma once

#include <chrono>
#include <cstddef>
#include <filesystem>
#include <string>

#include "base/result.h"

namespace qv::platform {

class Library {
public:
    enum class Scope { caller, program };

    // A path without "/" is looked for where the system keeps its libraries. Loading one again returns the
    // same functions at the same addresses. With Scope::program, what is loaded later finds them too, without
    // naming the library: plugins of its own may expect that.
    static Result<Library> load(const std::filesystem::path& path, Scope scope = Scope::caller);

    // Fails with ErrorKind::not_found when the library has no such function.
    template <class Signature>
    Result<Signature*> function(const std::string& name) const {
        QV_TRY(void* address, find(name));
        return reinterpret_cast<Signature*>(address);
    }

    // The same into a pointer that knows the signature:  QV_TRY(mpv.bind(table.create, "mpv_create"));
    template <class Signature>
    Result<> bind(Signature*& slot, const std::string& name) const {
        QV_TRY(slot, function<Signature>(name));
        return {};
    }

private:
    explicit Library(void* handle) : handle_(handle) {}
    Result<void*> find(const std::string& name) const;
    void* handle_;
};

// How many libraries the process has loaded by now, with the program itself.
std::size_t count_libraries();

// Returns to the system what the process has read of all libraries but the first `kept`: tables for linking
// them, and code that runs once. Of libmpv's two hundred that is 20 MB. What is needed again is still in the
// system's cache. Takes a few milliseconds, during which no library can be loaded.
void release_library_pages(std::size_t kept);

// Fails when the system would not start the program: it may not be run where it lies, or needs a library that
// is missing or too old (ErrorKind::unsupported). Asks the dynamic linker, as ldd does, so nothing of the
// program runs. Not for statically linked programs.
Result<> check_program_loads(const std::filesystem::path& program);

// When libraries of the system were last added, replaced or removed; long ago when that is not recorded.
std::chrono::system_clock::time_point libraries_changed_at();

}  // namespace qv::platform
