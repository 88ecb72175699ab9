// libmpv, loaded while the program runs, so that a viewer may put another build beside the player.
//
//     QV_TRY(auto lib, load_libmpv(libmpv_path()));
//     mpv_handle* core = lib->mpv_create();
//
// To work with a core, use src/windows/mpv/mpv.h; this table is for what that does not offer.
#pragma once

#include <mpv/client.h>
#include <mpv/render.h>

#include <filesystem>
#include <memory>
#include <string>

#include "base/result.h"

namespace qv::windows {

// The functions of libmpv that the player uses, under their own names. All of them are there. Never changes
// once loaded, so any thread may call through it; what may be called at the same time is up to libmpv.
struct LibMpv {
    // libmpv's words for one of its error codes.
    std::string error_text(int code) const;

    decltype(&::mpv_create) mpv_create = nullptr;
    decltype(&::mpv_initialize) mpv_initialize = nullptr;
    decltype(&::mpv_terminate_destroy) mpv_terminate_destroy = nullptr;
    decltype(&::mpv_set_option_string) mpv_set_option_string = nullptr;
    decltype(&::mpv_set_option) mpv_set_option = nullptr;
    decltype(&::mpv_set_property_string) mpv_set_property_string = nullptr;
    decltype(&::mpv_get_property) mpv_get_property = nullptr;
    decltype(&::mpv_get_property_async) mpv_get_property_async = nullptr;
    decltype(&::mpv_observe_property) mpv_observe_property = nullptr;
    decltype(&::mpv_unobserve_property) mpv_unobserve_property = nullptr;
    decltype(&::mpv_free) mpv_free = nullptr;
    decltype(&::mpv_command) mpv_command = nullptr;
    decltype(&::mpv_command_async) mpv_command_async = nullptr;
    decltype(&::mpv_wait_async_requests) mpv_wait_async_requests = nullptr;
    decltype(&::mpv_command_ret) mpv_command_ret = nullptr;
    decltype(&::mpv_free_node_contents) mpv_free_node_contents = nullptr;
    decltype(&::mpv_wait_event) mpv_wait_event = nullptr;
    decltype(&::mpv_wakeup) mpv_wakeup = nullptr;
    decltype(&::mpv_set_wakeup_callback) mpv_set_wakeup_callback = nullptr;
    decltype(&::mpv_error_string) mpv_error_string = nullptr;
    decltype(&::mpv_create_client) mpv_create_client = nullptr;
    decltype(&::mpv_destroy) mpv_destroy = nullptr;
    decltype(&::mpv_request_event) mpv_request_event = nullptr;
    decltype(&::mpv_request_log_messages) mpv_request_log_messages = nullptr;
    decltype(&::mpv_hook_add) mpv_hook_add = nullptr;
    decltype(&::mpv_hook_continue) mpv_hook_continue = nullptr;
    decltype(&::mpv_get_time_us) mpv_get_time_us = nullptr;
    decltype(&::mpv_render_context_create) mpv_render_context_create = nullptr;
    decltype(&::mpv_render_context_set_update_callback) mpv_render_context_set_update_callback = nullptr;
    decltype(&::mpv_render_context_update) mpv_render_context_update = nullptr;
    decltype(&::mpv_render_context_render) mpv_render_context_render = nullptr;
    decltype(&::mpv_render_context_report_swap) mpv_render_context_report_swap = nullptr;
    decltype(&::mpv_render_context_get_info) mpv_render_context_get_info = nullptr;
    decltype(&::mpv_render_context_free) mpv_render_context_free = nullptr;
};

// A library that lacks one of the functions is refused. One that was loaded stays in the process for ever,
// because its threads may outlive every core; loading it again returns the same functions.
Result<std::shared_ptr<const LibMpv>> load_libmpv(const std::filesystem::path& path);

// Loads it on a thread of its own, so that the first film need not wait for its two hundred libraries.
void begin_to_load_libmpv(const std::filesystem::path& path);

// Which libmpv to load: MPV_DLL, the one beside the program, or the system's.
std::filesystem::path libmpv_path();

}  // namespace qv::windows
