#include "net/libcurl.h"

#include <atomic>

#include "platform/library.h"

namespace qv::net {

namespace {

Result<LibCurl> bind_functions() {
    QV_TRY(auto library, platform::Library::load("libcurl.so.4"));
    LibCurl lib{};
    QV_TRY(library.bind(lib.global_init, "curl_global_init"));
    QV_TRY(library.bind(lib.easy_init, "curl_easy_init"));
    QV_TRY(library.bind(lib.easy_setopt, "curl_easy_setopt"));
    QV_TRY(library.bind(lib.easy_getinfo, "curl_easy_getinfo"));
    QV_TRY(library.bind(lib.easy_pause, "curl_easy_pause"));
    QV_TRY(library.bind(lib.easy_strerror, "curl_easy_strerror"));
    QV_TRY(library.bind(lib.easy_cleanup, "curl_easy_cleanup"));
    QV_TRY(library.bind(lib.multi_init, "curl_multi_init"));
    QV_TRY(library.bind(lib.multi_setopt, "curl_multi_setopt"));
    QV_TRY(library.bind(lib.multi_add_handle, "curl_multi_add_handle"));
    QV_TRY(library.bind(lib.multi_socket_action, "curl_multi_socket_action"));
    QV_TRY(library.bind(lib.multi_info_read, "curl_multi_info_read"));
    QV_TRY(library.bind(lib.multi_remove_handle, "curl_multi_remove_handle"));
    QV_TRY(library.bind(lib.multi_cleanup, "curl_multi_cleanup"));
    QV_TRY(library.bind(lib.slist_append, "curl_slist_append"));
    QV_TRY(library.bind(lib.slist_free_all, "curl_slist_free_all"));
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
