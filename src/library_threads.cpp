// Lets libraries wait where the system starts no further thread for them, if the player would crash
// otherwise: JavaScriptCore and GLib always, libmpv when it starts a core or opens a film.
//
// They ask for pthread_create by name, and the system looks in this program first, since src/CMakeLists.txt
// exports it. All others get the system's answer.
#include <dlfcn.h>
#include <link.h>
#include <pthread.h>

#include <cerrno>
#include <chrono>
#include <set>
#include <string_view>
#include <thread>

#include "host/isolate_process.h"
#include "platform/files.h"
#include "platform/locked.h"
#include "platform/log.h"

namespace {

using namespace std::chrono_literals;
using namespace qv;

std::string_view library_at(void* address) {
    dl_find_object found{};
    return ::_dl_find_object(address, &found) == 0 ? found.dlfo_link_map->l_name : "";
}

// libmpv gives its core to two kinds of threads: the core's own, started by mpv_create, and those that open
// its films.
bool starts_with_core(void* call, void* argument) {
    static auto& cores = *new platform::Locked<std::set<void*>>;
    Dl_info function{};
    const bool is_known = ::dladdr(call, &function) != 0 && function.dli_sname;
    if (is_known && function.dli_sname == std::string_view("mpv_create"))
        cores.with([&](auto& all) { all.insert(argument); });
    return cores.with([&](const auto& all) { return all.contains(argument); });
}

// A plugin's process may crash: the player says so, and its threads are free for others.
bool is_plugins_process() {
    const auto command_line = platform::read_file("/proc/self/cmdline");
    return command_line && command_line->contains(host::isolate_argument);
}

}  // namespace

extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*run)(void*),
                              void* argument) noexcept {
    static const auto create =
        reinterpret_cast<decltype(&::pthread_create)>(::dlsym(RTLD_NEXT, "pthread_create"));
    void* const call = __builtin_return_address(0);
    const std::string_view caller = library_at(call);
    const bool is_vital = caller.contains("/libmpv.") && starts_with_core(call, argument);
    int code = create(thread, attributes, run, argument);
    if (code != EAGAIN) return code;
    const bool would_crash =
        is_vital || caller.contains("/libjavascriptcoregtk-") || caller.contains("/libglib-");
    if (!would_crash || is_plugins_process()) return code;
    platform::log_line("[quorvane] {} waits until the system starts a thread for it", caller);
    while (code == EAGAIN) {
        std::this_thread::sleep_for(20ms);
        code = create(thread, attributes, run, argument);
    }
    return code;
}
