// A library of the system, loaded while the program runs.
//
//     QV_TRY(auto mpv, Library::load("/usr/lib/x86_64-linux-gnu/libmpv.so.2"));
//     QV_TRY(auto create, mpv.function<mpv_handle*()>("mpv_create"));
#pragma once

#include <filesystem>
#include <string>
#include <utility>

#include "base/result.h"

namespace qv::platform {

class Library {
public:
    // A path without "/" is looked for where the system keeps its libraries. Loading one again returns the
    // same functions at the same addresses.
    static Result<Library> load(const std::filesystem::path& path);

    // Fails with ErrorKind::not_found when the library has no such function.
    template <class Signature>
    Result<Signature*> function(const std::string& name) const {
        QV_TRY(void* address, find(name));
        return reinterpret_cast<Signature*>(address);
    }

    // Lets the library go, and its functions with it, unless somebody else has loaded it too. A library whose
    // threads may still run must be kept.
    ~Library();
    // Leaves the library in the process for ever.
    void keep() && { handle_ = nullptr; }

    Library(Library&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}
    Library& operator=(Library&& other) noexcept {
        std::swap(handle_, other.handle_);
        return *this;
    }

private:
    explicit Library(void* handle) : handle_(handle) {}
    Result<void*> find(const std::string& name) const;
    void* handle_;
};

}  // namespace qv::platform
