#include "net/libcurl.h"

#include <atomic>

#include "platform/library.h"

namespace qv::net {

namespace {

Result<LibCurl> bind_functions() {
    QV_TRY(auto library, platform::Library::load("libcurl.so.4"));
    LibCurl lib{};
#define QV_BIND(name) QV_TRY(lib.name, library.function<decltype(::curl_##name)>("curl_" #name))
    QV_BIND(global_init);
    QV_BIND(easy_init);
    QV_BIND(easy_setopt);
    QV_BIND(easy_getinfo);
    QV_BIND(easy_pause);
    QV_BIND(easy_strerror);
    QV_BIND(easy_cleanup);
    QV_BIND(multi_init);
    QV_BIND(multi_setopt);
    QV_BIND(multi_add_handle);
    QV_BIND(multi_socket_action);
    QV_BIND(multi_info_read);
    QV_BIND(multi_remove_handle);
    QV_BIND(multi_cleanup);
    QV_BIND(slist_append);
    QV_BIND(slist_free_all);
#undef QV_BIND
    return lib;
}

constinit std::atomic<const LibCurl*> loaded = nullptr;

}  // namespace

Result<> load_libcurl() {
    if (loaded) return {};
    QV_TRY(const LibCurl functions, bind_functions());
    static const LibCurl kept = functions;  // callers that meet here have found the same ones
    loaded = &kept;
    return {};
}

const LibCurl& libcurl() { return *loaded; }

}  // namespace qv::net
