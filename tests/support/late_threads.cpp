// Loaded before a program's libraries: the system refuses the threads without which the player would crash
// three times each, as where others leave none for a moment. They are the script engine's, the first of
// libmpv, which is its core's, and the first that this one starts, which opens a film.
#include <dlfcn.h>
#include <pthread.h>

#include <array>
#include <atomic>
#include <cerrno>
#include <string_view>

namespace {

bool is_refused(void* (*run)(void*)) {
    static std::atomic<int> of_engine = 0, of_mpv = 0, of_core = 0;
    Dl_info library{};
    if (::dladdr(reinterpret_cast<void*>(run), &library) == 0 || !library.dli_fname) return false;
    const std::string_view name = library.dli_fname;
    if (name.contains("libjavascriptcore")) return ++of_engine % 4 != 0;
    if (!name.contains("libmpv")) return false;
    std::array<char, 16> caller{};
    ::pthread_getname_np(::pthread_self(), caller.data(), caller.size());
    return ++(caller.data() == std::string_view("mpv/mpv core") ? of_core : of_mpv) <= 3;
}

}  // namespace

extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*run)(void*),
                              void* argument) noexcept {
    static const auto create =
        reinterpret_cast<decltype(&::pthread_create)>(::dlsym(RTLD_NEXT, "pthread_create"));
    return is_refused(run) ? EAGAIN : create(thread, attributes, run, argument);
}
