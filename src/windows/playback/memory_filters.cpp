#include "src/windows/playback/memory_filters.h"

#include <fmt/core.h>

#include <cmath>
#include <utility>

#include "platform/log.h"
#include "src/windows/playback/picture_state.h"

namespace qv::windows {

namespace {

constexpr std::pair<std::string MemoryFilters::*, const char*> labels[] = {
    {&MemoryFilters::upright, "@upright"},
    {&MemoryFilters::turned, "@turned"},
    {&MemoryFilters::toned, "@toned"},
    {&MemoryFilters::adjusted, "@adjusted"},
};

constexpr const char* watched[] = {"video-params", "brightness", "contrast", "saturation", "hue", "gamma"};

std::string turning(std::int64_t degrees) {
    switch (degrees) {
        case 90: return "lavfi=[transpose=clock]";
        case 180: return "lavfi=[hflip,vflip]";
        case 270: return "lavfi=[transpose=cclock]";
        default: return "";
    }
}

std::string toning(const std::string& transfer) {
    // Made to look right on a display that knows nothing of it.
    if (transfer == "hlg") return "format=gamma=bt.1886";
    if (transfer != "pq") return "";
    // Light with 1 for the white of SDR at 203 nits; highlights above 0.6 are pressed together below 1. mpv
    // takes 49.26 nits for white when it turns the result into SDR. In PQ, scaling light barely changes
    // colour, so that brightness alone is worked on.
    return "lavfi=[lutyuv=y='"
           "st(0,pow(clip((val-minval)/(maxval-minval),0,1),1/78.84375));"
           "st(0,pow(max(ld(0)-0.8359375,0)/(18.8515625-18.6875*ld(0)),1/0.1593017578125)*10000/203);"
           "st(0,if(gt(ld(0),0.6),1-0.4*exp((0.6-ld(0))/0.4),ld(0)));"
           "st(0,pow(ld(0)*49.26/10000,0.1593017578125));"
           "minval+(maxval-minval)*pow((0.8359375+18.8515625*ld(0))/(1+18.6875*ld(0)),78.84375)']";
}

// The settings count from -100 to 100 and mean what they mean to mpv's other ways of drawing.
std::string adjusting(const Mpv& mpv) {
    const auto setting = [&](const char* name) { return mpv.number(name) / 100; };
    const double brightness = setting("brightness");
    const double contrast = setting("contrast") + 1;
    const double saturation = setting("saturation") + 1;
    const double hue = setting("hue") * -180;
    const double gamma = std::pow(8, setting("gamma"));
    std::string filters;
    if (brightness != 0 || contrast != 1 || gamma != 1) {
        filters = fmt::format(
            "lutyuv=y='minval+(maxval-minval)*pow(clip((val-minval)/(maxval-minval)*{}+{},0,1),1/{})'",
            contrast, brightness, gamma);
    }
    if (hue != 0 || saturation * contrast != 1) {
        filters += fmt::format("{}hue=h={}:s={}", filters.empty() ? "" : ",", hue, saturation * contrast);
    }
    return filters.empty() ? filters : "lavfi=[" + filters + "]";
}

void change_filters(const Mpv& mpv, const char* how, const std::string& filter) {
    const char* command[] = {"vf", how, filter.c_str(), nullptr};
    const int code = mpv.lib().mpv_command(mpv.handle(), command);
    if (code < 0) platform::log_line("[quorvane mpv] vf {} {}: {}", how, filter, mpv.lib().error_text(code));
}

}  // namespace

std::span<const char* const> memory_filter_properties() { return watched; }

void follow_film_in_memory(const Mpv& mpv, PictureState& picture) {
    if (!picture.in_memory) return;
    const MemoryFilters now{.upright = "format=rotate=0",
                            .turned = turning(mpv.integer("video-params/rotate")),
                            .toned = toning(mpv.text("video-params/gamma").value_or("")),
                            .adjusted = adjusting(mpv)};
    const MemoryFilters before = picture.memory_filters.get();
    if (now == before) return;
    picture.memory_filters.set(now);
    for (const auto& [filter, label] : labels) {
        if (now.*filter == before.*filter) continue;
        if ((now.*filter).empty()) {
            change_filters(mpv, "remove", label);
        } else {
            change_filters(mpv, "add", std::string(label) + ":" + now.*filter);
        }
    }
}

void keep_memory_filters(const PictureState& picture, std::string& filters) {
    const MemoryFilters own = picture.memory_filters.get();
    std::string all;
    for (const auto& [filter, label] : labels) {
        if (!(own.*filter).empty()) all += std::string(label) + ":" + own.*filter + ",";
    }
    filters.insert(0, all);
    if (filters.ends_with(',')) filters.pop_back();
}

void keep_memory_filters(const PictureState& picture, std::vector<std::string>& command) {
    if (command.size() < 2) return;
    const bool all_filters = command[0] == "vf" && (command[1] == "set" || command[1] == "clr");
    const bool property = command[0] == "set" && command[1] == "vf";
    if (!all_filters && !property) return;
    if (command[1] == "clr") command = {"vf", "set"};
    command.resize(3);
    keep_memory_filters(picture, command[2]);
}

}  // namespace qv::windows
