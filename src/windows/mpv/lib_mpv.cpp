#include "src/windows/mpv/lib_mpv.h"

#include <fmt/core.h>

#include <array>
#include <cstdint>
#include <cstdlib>
#include <utility>

#include "base/text.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "platform/library.h"
#include "platform/log.h"
#include "platform/program.h"
#include "platform/threads.h"
#include "src/windows/mpv/ffmpeg_calls.h"

namespace qv::windows {

namespace {

constexpr const char* file_name = "libmpv.so.2";

// Interfaces know these failures by their wording; the system's own words go to the log.
Error known_failure(std::string text, const Error& reason) {
    platform::log_line("[quorvane mpv] {}", reason.message());
    return Error(std::move(text), reason.kind());
}

// The linker looks for each symbol of a library in all that it loads by the same call. These have the most
// symbols: each in a call of its own, they take 37 ms together instead of 55. Meanwhile other threads can
// start only between two calls. A system that has others loads them with libmpv.
constexpr std::array loaded_first = {"librsvg-2.so.2",   "libavcodec.so.59",  "libgnutls.so.30",
                                     "libcrypto.so.3",   "libavformat.so.59", "liblapack.so.3",
                                     "libSDL2-2.0.so.0", "libplacebo.so.208", "libavfilter.so.8"};

Result<platform::Library> load(const std::filesystem::path& libmpv) {
    if (libmpv == file_name) {
        for (const char* library : loaded_first) static_cast<void>(platform::Library::load(library));
    }
    // The viewer's plugins for mpv call it, as they would find it in mpv's own program.
    return platform::Library::load(libmpv, platform::Library::Scope::program);
}

// Those for Blu-rays and CDs print the names of what they cannot read, which may be private.
void silence_disc_libraries(const platform::Library& libmpv) {
    void (*set_blu_ray_messages)(std::uint32_t kinds) = nullptr;
    if (libmpv.bind(set_blu_ray_messages, "bd_set_debug_mask")) set_blu_ray_messages(0);

    using CdLog = void (*)(int level, const char* message);
    CdLog (*set_cd_log)(CdLog log) = nullptr;
    constexpr int broken_assertion = 5;  // libcdio leaves it to the log to end the program
    const CdLog log = [](int level, const char* /*message*/) {
        if (level == broken_assertion) std::abort();
    };
    if (libmpv.bind(set_cd_log, "cdio_log_set_handler")) set_cd_log(log);
}

}  // namespace

void begin_to_load_libmpv(const std::filesystem::path& path) {
    // Starting the core loads it in any case, and reports a failure.
    static_cast<void>(platform::start_detached_thread("mpv-preload", [path] {
        const std::size_t own = platform::count_libraries();  // the script is at work with these
        static_cast<void>(load(path));
        platform::release_library_pages(own);
    }));
}

Result<std::shared_ptr<const LibMpv>> load_libmpv(const std::filesystem::path& path) {
    auto library = load(path);
    if (!library) {
        return fail(known_failure(
            fmt::format("loading libmpv from {}: LoadLibraryExW failed", path_text(path)), library.error()));
    }

    auto lib = std::make_shared<LibMpv>();
    Result<> found;
    const auto find = [&](auto& function, const char* name) {
        if (!found) return;
        if (const auto bound = library->bind(function, name); !bound)
            found = fail(known_failure(fmt::format("{}: GetProcAddress failed", name), bound.error()));
    };
    find(lib->mpv_create, "mpv_create");
    find(lib->mpv_initialize, "mpv_initialize");
    find(lib->mpv_terminate_destroy, "mpv_terminate_destroy");
    find(lib->mpv_set_option_string, "mpv_set_option_string");
    find(lib->mpv_set_option, "mpv_set_option");
    find(lib->mpv_set_property_string, "mpv_set_property_string");
    find(lib->mpv_get_property, "mpv_get_property");
    find(lib->mpv_get_property_async, "mpv_get_property_async");
    find(lib->mpv_observe_property, "mpv_observe_property");
    find(lib->mpv_unobserve_property, "mpv_unobserve_property");
    find(lib->mpv_free, "mpv_free");
    find(lib->mpv_command, "mpv_command");
    find(lib->mpv_command_async, "mpv_command_async");
    find(lib->mpv_wait_async_requests, "mpv_wait_async_requests");
    find(lib->mpv_command_ret, "mpv_command_ret");
    find(lib->mpv_free_node_contents, "mpv_free_node_contents");
    find(lib->mpv_wait_event, "mpv_wait_event");
    find(lib->mpv_wakeup, "mpv_wakeup");
    find(lib->mpv_set_wakeup_callback, "mpv_set_wakeup_callback");
    find(lib->mpv_error_string, "mpv_error_string");
    find(lib->mpv_create_client, "mpv_create_client");
    find(lib->mpv_destroy, "mpv_destroy");
    find(lib->mpv_request_event, "mpv_request_event");
    find(lib->mpv_request_log_messages, "mpv_request_log_messages");
    find(lib->mpv_hook_add, "mpv_hook_add");
    find(lib->mpv_hook_continue, "mpv_hook_continue");
    find(lib->mpv_get_time_us, "mpv_get_time_us");
    find(lib->mpv_render_context_create, "mpv_render_context_create");
    find(lib->mpv_render_context_set_update_callback, "mpv_render_context_set_update_callback");
    find(lib->mpv_render_context_update, "mpv_render_context_update");
    find(lib->mpv_render_context_render, "mpv_render_context_render");
    find(lib->mpv_render_context_report_swap, "mpv_render_context_report_swap");
    find(lib->mpv_render_context_get_info, "mpv_render_context_get_info");
    find(lib->mpv_render_context_free, "mpv_render_context_free");
    if (!found) return fail(found.error());
    silence_disc_libraries(*library);
    hand_on_ffmpeg_calls(*library);
    return lib;
}

std::string LibMpv::error_text(int code) const { return lossy_utf8(mpv_error_string(code)); }

std::filesystem::path libmpv_path() {
    if (auto path = platform::environment_bytes("MPV_DLL")) return *std::move(path);
    if (auto program = platform::program_path()) {
        auto beside = program->parent_path() / file_name;
        if (platform::is_file(beside)) return beside;
    }
    return file_name;
}

}  // namespace qv::windows
