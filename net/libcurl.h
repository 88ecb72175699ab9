// libcurl, loaded with the first transfer: it brings some twenty libraries along, and a player that only
// plays files needs none of them. For curl_loop.cpp and curl_transfer.cpp only.
#pragma once

#include <curl/curl.h>

#include "base/result.h"

namespace qv::net {

// Each member is the function of that name with "curl_" in front.
struct LibCurl {
    decltype(&::curl_global_init) global_init;
    decltype(&::curl_easy_init) easy_init;
    decltype(&::curl_easy_setopt) easy_setopt;
    decltype(&::curl_easy_getinfo) easy_getinfo;
    decltype(&::curl_easy_pause) easy_pause;
    decltype(&::curl_easy_strerror) easy_strerror;
    decltype(&::curl_easy_cleanup) easy_cleanup;
    decltype(&::curl_multi_init) multi_init;
    decltype(&::curl_multi_setopt) multi_setopt;
    decltype(&::curl_multi_add_handle) multi_add_handle;
    decltype(&::curl_multi_socket_action) multi_socket_action;
    decltype(&::curl_multi_info_read) multi_info_read;
    decltype(&::curl_multi_remove_handle) multi_remove_handle;
    decltype(&::curl_multi_cleanup) multi_cleanup;
    decltype(&::curl_slist_append) slist_append;
    decltype(&::curl_slist_free_all) slist_free_all;
};

// Any thread. The first call reads the libraries from the disk; after a failure the next one tries again.
Result<> load_libcurl();
// Only after `load_libcurl` has succeeded.
const LibCurl& libcurl();

}  // namespace qv::net
