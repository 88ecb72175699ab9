#include "src/windows/mpv/mpv.h"

#include <fmt/core.h>

#include <algorithm>
#include <string_view>
#include <utility>

#include "base/text.h"
#include "platform/log.h"
#include "platform/threads.h"
#include "src/windows/mpv/video_crop.h"

namespace qv::windows {

namespace {

// What older versions of mpv call an option.
const char* older_name(std::string_view option) {
    return option == "display-fps-override" ? "override-display-fps" : nullptr;
}

// Older versions know this option as a flag.
bool is_newer_value(std::string_view option, std::string_view value) {
    return option == "target-colorspace-hint" && value == "auto";
}

}  // namespace

Result<std::unique_ptr<Mpv>> Mpv::create(std::shared_ptr<const LibMpv> lib) {
    QV_TRY(platform::check_for_free_thread());  // mpv_create would wait for one
    mpv_handle* handle = lib->mpv_create();
    if (!handle) return fail("mpv_create failed");
    const Destroy destroy = lib->mpv_terminate_destroy;
    return std::unique_ptr<Mpv>(new Mpv(std::move(lib), handle, destroy));
}

Mpv::~Mpv() { destroy_(handle_); }

Result<std::unique_ptr<Mpv>> Mpv::create_client(const char* name,
                                                std::initializer_list<mpv_event_id> events) const {
    mpv_handle* handle = lib_->mpv_create_client(handle_, name);
    if (!handle) return fail("mpv_create_client failed");
    for (int number = MPV_EVENT_LOG_MESSAGE; number <= MPV_EVENT_HOOK; ++number) {
        const auto event = static_cast<mpv_event_id>(number);
        lib_->mpv_request_event(handle, event, std::ranges::find(events, event) != events.end() ? 1 : 0);
    }
    return std::unique_ptr<Mpv>(new Mpv(lib_, handle, lib_->mpv_destroy));
}

Result<> Mpv::start() {
    const int code = lib_->mpv_initialize(handle_);
    if (code < 0) return fail("mpv_initialize: " + lib_->error_text(code));
    return {};
}

Result<> Mpv::set(const std::string& option, const std::string& value) {
    QV_TRY(refuse_nul(option));
    QV_TRY(refuse_nul(value));
    if (is_missing("option " + option)) return {};

    int code = lib_->mpv_set_option_string(handle_, option.c_str(), value.c_str());
    if (code == MPV_ERROR_OPTION_NOT_FOUND) {
        if (const char* older = older_name(option)) {
            code = lib_->mpv_set_option_string(handle_, older, value.c_str());
        }
    }
    if (code < 0 && is_newer_value(option, value)) {
        code = lib_->mpv_set_option_string(handle_, option.c_str(), "yes");
    }
    if (code == MPV_ERROR_OPTION_NOT_FOUND && option == video_crop_option)
        code = crop_with_filter(*lib_, handle_, value);
    if (code == MPV_ERROR_OPTION_NOT_FOUND) {
        note_missing("option " + option);
        return {};
    }
    if (code < 0) {
        return fail(
            fmt::format("Error setting option '{}' to '{}': {}", option, value, lib_->error_text(code)));
    }
    return {};
}

int Mpv::set_property(const std::string& name, const std::string& value) const {
    const int code = lib_->mpv_set_property_string(handle_, name.c_str(), value.c_str());
    if (code == MPV_ERROR_PROPERTY_NOT_FOUND && name == video_crop_option)
        return crop_with_filter(*lib_, handle_, value);
    if (code >= 0 || !is_newer_value(name, value)) return code;
    return lib_->mpv_set_property_string(handle_, name.c_str(), "yes");
}

int Mpv::command(std::vector<const char*> words) const {
    words.push_back(nullptr);
    return lib_->mpv_command(handle_, words.data());
}

void Mpv::command_later(std::vector<const char*> words) const {
    words.push_back(nullptr);
    lib_->mpv_command_async(handle_, ignored_answer, words.data());
}

std::int64_t Mpv::integer(const char* property, std::int64_t otherwise) const {
    std::int64_t value = 0;
    return read(property, MPV_FORMAT_INT64, &value) ? value : otherwise;
}

double Mpv::number(const char* property, double otherwise) const {
    double value = 0;
    return read(property, MPV_FORMAT_DOUBLE, &value) ? value : otherwise;
}

bool Mpv::flag(const char* property, bool otherwise) const {
    int value = 0;
    return read(property, MPV_FORMAT_FLAG, &value) ? value != 0 : otherwise;
}

std::optional<std::string> Mpv::text(const char* property) const {
    if (const auto raw = raw_text(property)) return lossy_utf8(*raw);
    if (property != video_crop_option) return std::nullopt;
    return crop_in_filters(text("vf").value_or(""));
}

std::optional<std::string> Mpv::raw_text(const char* property) const {
    char* value = nullptr;
    if (!read(property, MPV_FORMAT_STRING, &value) || !value) return std::nullopt;
    std::string text = value;
    lib_->mpv_free(value);
    return text;
}

std::optional<std::string> Mpv::expand_path(const std::string& path) const {
    const char* words[] = {"expand-path", path.c_str(), nullptr};
    mpv_node answer{};
    if (lib_->mpv_command_ret(handle_, words, &answer) < 0) return std::nullopt;
    std::optional<std::string> expanded;
    if (answer.format == MPV_FORMAT_STRING) expanded = answer.u.string;
    lib_->mpv_free_node_contents(&answer);
    return expanded;
}

bool Mpv::read(const char* property, mpv_format format, void* value) const {
    const std::string name = std::string("property ") + property;
    if (is_missing(name)) return false;
    const int code = lib_->mpv_get_property(handle_, property, format, value);
    // Parts of a property come and go with the film.
    const bool is_part = name.find('/') != std::string::npos;
    if (code == MPV_ERROR_PROPERTY_NOT_FOUND && !is_part && property != video_crop_option) note_missing(name);
    return code >= 0;
}

bool Mpv::is_missing(const std::string& what) const {
    return missing_.with([&](const auto& missing) { return missing.contains(what); });
}

void Mpv::note_missing(const std::string& what) const {
    const bool first = missing_.with([&](auto& missing) { return missing.insert(what).second; });
    if (first) platform::log_line("[quorvane mpv] this libmpv has no {}: left alone", what);
}

Result<> refuse_nul(const std::string& text) {
    if (text.find('\0') != std::string::npos) return fail(text + " contains a NUL");
    return {};
}

}  // namespace qv::windows
