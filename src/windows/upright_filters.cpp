#include "src/windows/upright_filters.h"

#include "platform/log.h"

namespace qv::windows {

namespace {

constexpr const char* take_note_away = "@upright:format=rotate=0";

std::string filters_for(std::int64_t degrees) {
    std::string filters = take_note_away;
    if (degrees == 90) filters += ",@turned:lavfi=[transpose=clock]";
    if (degrees == 180) filters += ",@turned:lavfi=[hflip,vflip]";
    if (degrees == 270) filters += ",@turned:lavfi=[transpose=cclock]";
    return filters;
}

void change_filters(const Mpv& mpv, const char* how, const std::string& filters) {
    const char* command[] = {"vf", how, filters.c_str(), nullptr};
    const int code = mpv.lib().mpv_command(mpv.handle(), command);
    if (code < 0) platform::log_line("[quorvane mpv] vf {} {}: {}", how, filters, mpv.lib().error_text(code));
}

}  // namespace

void keep_upright(const Mpv& mpv, PictureState& picture) {
    if (!picture.in_memory) return;
    const std::string filters = filters_for(mpv.integer("video-params/rotate"));
    const std::string before = picture.upright_filters.get();
    if (filters == before) return;
    picture.upright_filters.set(filters);
    if (filters == take_note_away && !before.empty()) return change_filters(mpv, "remove", "@turned");
    change_filters(mpv, "add", filters);
}

void keep_upright_filters(const PictureState& picture, std::string& filters) {
    const std::string own = picture.upright_filters.get();
    if (!own.empty()) filters = filters.empty() ? own : own + "," + filters;
}

void keep_upright_filters(const PictureState& picture, std::vector<std::string>& command) {
    if (command.size() < 2) return;
    const bool all_filters = command[0] == "vf" && (command[1] == "set" || command[1] == "clr");
    const bool property = command[0] == "set" && command[1] == "vf";
    if (!all_filters && !property) return;
    if (command[1] == "clr") command = {"vf", "set"};
    command.resize(3);
    keep_upright_filters(picture, command[2]);
}

}  // namespace qv::windows
