// Loaded before a program's libraries: the system refuses each thread of libmpv and of the script engine
// three times, as where others leave none for a moment.
#include <dlfcn.h>
#include <pthread.h>

#include <atomic>
#include <cerrno>
#include <string_view>

extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*run)(void*),
                              void* argument) noexcept {
    static std::atomic<int> attempts = 0;
    Dl_info library{};
    const std::string_view name =
        ::dladdr(reinterpret_cast<void*>(run), &library) != 0 && library.dli_fname ? library.dli_fname : "";
    if ((name.contains("libmpv") || name.contains("libjavascriptcore")) && ++attempts % 4 != 0) return EAGAIN;
    static const auto create =
        reinterpret_cast<decltype(&::pthread_create)>(::dlsym(RTLD_NEXT, "pthread_create"));
    return create(thread, attributes, run, argument);
}
