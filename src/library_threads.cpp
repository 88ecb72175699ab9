// Lets libraries wait where the system starts no further thread for them, if they would crash without it:
// libmpv when it opens a film, JavaScriptCore and GLib always.
//
// They ask for pthread_create by name, and the system looks in this program first, since src/CMakeLists.txt
// exports it. All others get the system's answer.
#include <dlfcn.h>
#include <pthread.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <string_view>
#include <thread>

#include "platform/log.h"

namespace {

using namespace std::chrono_literals;

constexpr std::array<std::string_view, 3> crash_without = {"/libmpv.", "/libjavascriptcoregtk-", "/libglib-"};

std::string_view library_at(const void* address) {
    Dl_info library{};
    return ::dladdr(address, &library) != 0 && library.dli_fname ? library.dli_fname : "";
}

}  // namespace

extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*run)(void*),
                              void* argument) noexcept {
    static const auto create =
        reinterpret_cast<decltype(&::pthread_create)>(::dlsym(RTLD_NEXT, "pthread_create"));
    int code = create(thread, attributes, run, argument);
    if (code != EAGAIN) return code;
    const std::string_view caller = library_at(__builtin_return_address(0));
    if (std::ranges::none_of(crash_without, [&](auto name) { return caller.contains(name); })) return code;
    qv::platform::log_line("[quorvane] {} waits until the system starts a thread for it", caller);
    while (code == EAGAIN) {
        std::this_thread::sleep_for(20ms);
        code = create(thread, attributes, run, argument);
    }
    return code;
}
