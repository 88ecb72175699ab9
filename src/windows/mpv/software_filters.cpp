#include "src/windows/mpv/software_filters.h"

#include <fmt/core.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "platform/log.h"
#include "platform/threads.h"
#include "src/windows/mpv/video_crop.h"

namespace qv::windows {

namespace {

using Filters = std::vector<std::string>;

constexpr std::string_view own_label = "@qv-";

constexpr const char* watched[] = {"vf",         "video-params", "brightness", "contrast",
                                   "saturation", "hue",          "gamma",      "eof-reached"};

bool is_own(const std::string& filter) { return filter.starts_with(own_label); }

Filters own_of(Filters filters) {
    std::erase_if(filters, std::not_fn(is_own));
    return filters;
}

Filters labels_of(Filters filters) {
    for (std::string& filter : filters) filter = filter.substr(0, filter.find(':'));
    return filters;
}

// mpv prints a list with commas between the filters, and a value with special characters as %LENGTH%VALUE.
Filters split_filters(std::string_view list) {
    Filters filters;
    while (!list.empty()) {
        std::size_t end = 0;
        while (end < list.size() && list[end] != ',') {
            const std::size_t quote_end = list[end] == '%' ? list.find('%', end + 1) : std::string_view::npos;
            ++end;
            if (quote_end == std::string_view::npos) continue;
            if (const auto length = parse_number<std::uint32_t>(list.substr(end, quote_end - end))) {
                end = quote_end + 1 + *length;
            }
        }
        filters.emplace_back(list.substr(0, end));
        list.remove_prefix(std::min(end + 1, list.size()));
    }
    return filters;
}

std::string join_filters(const Filters& filters) {
    std::string list;
    for (const std::string& filter : filters) list += (list.empty() ? "" : ",") + filter;
    return list;
}

// The rotation that an enabled filter "format" marks its frames with.
std::optional<std::int64_t> rotation_set_by(std::string_view filter) {
    constexpr std::string_view key = "rotate=";
    if (filter.starts_with('@')) filter.remove_prefix(filter.find(':') + 1);
    const std::size_t at = filter.find(key);
    if (!filter.starts_with("format=") || at == std::string_view::npos) return std::nullopt;
    const std::string_view value = filter.substr(at + key.size());
    return parse_number<std::uint16_t>(value.substr(0, value.find(':')));
}

// What the container says of the first video track. With the filter in place beforehand no frame is withheld;
// the decoder has the last word.
std::int64_t expected_rotation(const Mpv& mpv) {
    const auto added = parse_number<std::uint16_t>(mpv.text("video-rotate").value_or(""));
    if (!added) return 0;  // "no"
    for (std::int64_t i = 0, count = mpv.integer("track-list/count"); i < count; ++i) {
        const std::string track = fmt::format("track-list/{}/", i);
        if (mpv.text((track + "type").c_str()) != "video") continue;
        return (mpv.integer((track + "demux-rotation").c_str()) + *added) % 360;
    }
    return 0;
}

// Other angles than these mpv rotates by itself.
std::string rotating(std::int64_t degrees) {
    switch (degrees) {
        case 90: return "lavfi=[transpose=clock]";
        case 180: return "lavfi=[hflip,vflip]";
        case 270: return "lavfi=[transpose=cclock]";
        default: return "";
    }
}

// `expression` makes a new luma of that in ld(0), both from 0 for black to 1 for white. FFmpeg knows those of
// the limited range as minval and maxval, also in a film of full range. It works a table out for 65,536
// values, whatever the film's depth, and anew after every seek. Leaving out those that no sample can have
// saves most of the time.
std::string luma_table(std::string_view expression, bool is_full_range) {
    return fmt::format(
        "lutyuv=y='if(gt(val,2*maxval),0,st(1,{});st(2,{}-ld(1));st(0,(val-ld(1))/ld(2));"
        "ld(1)+ld(2)*({}))'",
        is_full_range ? "0" : "minval", is_full_range ? "(maxval*256/235-1)" : "maxval", expression);
}

// mpv's software renderer takes as many nits for white as the film's brightest light has times 203. This is
// what that has where the film states none, but for a thousandth: has_yet_to_be_toned knows by it what was
// toned.
constexpr double white_nits = 203;
constexpr double toned_peak_nits = 9990;

// Makes a new luma, which `marking` tells mpv the meaning of.
std::string toning(const std::string& transfer, bool is_full_range) {
    // Light has 1 for the white of SDR at 203 nits.
    std::string_view light_of_luma;
    std::string_view luma_of_light;
    if (transfer == "pq") {
        // In PQ, scaling light barely changes colour, so that brightness alone is worked on.
        light_of_luma =
            "st(0,pow(clip(ld(0),0,1),1/78.84375));"
            "st(0,pow(max(ld(0)-0.8359375,0)/(18.8515625-18.6875*ld(0)),1/0.1593017578125)*10000/203);";
        luma_of_light =
            "st(0,pow(ld(0)/203,0.1593017578125));"
            "pow((0.8359375+18.8515625*ld(0))/(1+18.6875*ld(0)),78.84375)";
    } else if (transfer == "hlg") {
        // For a display of 1000 nits, and then for one of SDR.
        light_of_luma =
            "st(0,clip(ld(0),0,1));"
            "st(0,if(lt(ld(0),0.5),ld(0)*ld(0)*4,exp((ld(0)-0.55991073)/0.17883277)+0.28466892)/12);"
            "st(0,pow(ld(0),1.2)*1000/203);";
        luma_of_light = "pow(ld(0),1/2.2)";
    } else {
        return "";
    }
    // Highlights above 0.6 are pressed together below 1.
    constexpr std::string_view pressing = "st(0,if(gt(ld(0),0.6),1-0.4*exp((0.6-ld(0))/0.4),ld(0)));";
    const std::string curve = fmt::format("{}{}{}", light_of_luma, pressing, luma_of_light);
    return "lavfi=[" + luma_table(curve, is_full_range) + "]";
}

std::string marking(const std::string& transfer) {
    if (transfer == "hlg") return "format=gamma=bt.1886";
    return transfer == "pq" ? fmt::format("format=sig-peak={}", toned_peak_nits / white_nits) : "";
}

bool is_untoned(std::string_view transfer, double peak) {
    if (transfer != "pq") return transfer == "hlg";
    // Each filter of FFmpeg's behind these, such as the viewer's own, may round it down to a whole number.
    constexpr double max_loss = 5;
    const double nits = peak * white_nits;
    return nits < toned_peak_nits - max_loss || nits > toned_peak_nits + 1;
}

// The settings count from -100 to 100 and mean what they mean to mpv's other ways of drawing.
std::string adjusting(const Mpv& mpv, bool is_full_range) {
    const auto setting = [&](const char* name) { return mpv.number(name) / 100; };
    const double brightness = setting("brightness");
    const double contrast = setting("contrast") + 1;
    const double saturation = setting("saturation") + 1;
    const double hue = setting("hue") * -180;
    const double gamma = std::pow(8, setting("gamma"));
    std::string filters;
    if (brightness != 0 || contrast != 1 || gamma != 1) {
        filters = luma_table(fmt::format("pow(clip(ld(0)*{}+{},0,1),1/{})", contrast, brightness, gamma),
                             is_full_range);
    }
    if (hue != 0 || saturation * contrast != 1) {
        filters += fmt::format("{}hue=h={}:s={}", filters.empty() ? "" : ",", hue, saturation * contrast);
    }
    return filters.empty() ? filters : "lavfi=[" + filters + "]";
}

}  // namespace

Result<std::unique_ptr<SoftwareFilters>> SoftwareFilters::start(const Mpv& core) {
    QV_TRY(auto client, core.create_client("software_filters", {MPV_EVENT_PROPERTY_CHANGE, MPV_EVENT_HOOK,
                                                                MPV_EVENT_PLAYBACK_RESTART}));
    for (const char* property : watched) {
        core.lib().mpv_observe_property(client->handle(), 0, property, MPV_FORMAT_NONE);
    }
    // A film must not begin with the filters of the one before.
    core.lib().mpv_hook_add(client->handle(), 0, "on_preloaded", 0);
    std::unique_ptr<SoftwareFilters> filters(new SoftwareFilters(std::move(client)));
    QV_TRY(filters->thread_, platform::start_thread("mpv-filters", [self = filters.get()] { self->run(); }));
    return filters;
}

SoftwareFilters::~SoftwareFilters() {
    stop_.request_stop();
    mpv_->lib().mpv_wakeup(mpv_->handle());
}

void SoftwareFilters::run() {
    while (!stop_.stop_requested()) {
        const mpv_event& event = *mpv_->lib().mpv_wait_event(mpv_->handle(), -1);
        if (event.event_id == MPV_EVENT_SHUTDOWN) return;
        if (event.event_id == MPV_EVENT_NONE) continue;
        if (event.event_id == MPV_EVENT_HOOK) {
            const std::scoped_lock lock(mutex_);
            rotation_ = expected_rotation(*mpv_);
            transfer_.clear();
            is_full_range_ = false;
            update();
            frame_is_stale_ = false;
            mpv_->lib().mpv_hook_continue(mpv_->handle(), static_cast<const mpv_event_hook*>(event.data)->id);
        } else {
            update_now();
        }
    }
}

void SoftwareFilters::update_now() {
    const std::scoped_lock lock(mutex_);
    // Both are unknown for a moment while the decoder starts anew.
    rotation_ = mpv_->integer("video-params/rotate", rotation_);
    transfer_ = mpv_->text("video-params/gamma").value_or(transfer_);
    if (const auto levels = mpv_->text("video-params/colorlevels")) is_full_range_ = *levels == "full";
    update();
    refresh_last_frame();
}

void SoftwareFilters::update() {
    const Filters all = current();
    const Filters own = own_of(all);
    const Filters needed = wanted(all);
    const bool at_end = std::ranges::is_partitioned(all, std::not_fn(is_own));
    if (needed == asked_ && own == installed_ && at_end) return;

    // Adding a label that is there already replaces its filter in place.
    if (!at_end || labels_of(own) != labels_of(needed)) change("remove", labels_of(own));
    const bool added = change("add", needed);
    asked_ = needed;
    installed_ = own_of(current());
    if (added && labels_of(*installed_) != labels_of(needed)) installed_.reset();
    frame_is_stale_ = true;
}

Filters SoftwareFilters::current() const { return split_filters(mpv_->text("vf").value_or("")); }

Filters SoftwareFilters::wanted(const Filters& current) const {
    std::int64_t degrees = rotation_;
    for (const std::string& filter : current) {
        if (!is_own(filter)) degrees = rotation_set_by(filter).value_or(degrees);
    }
    const std::string rotate = rotating(degrees);
    const std::pair<const char*, std::string> candidates[] = {
        {"rotate", rotate},
        {"tone", toning(transfer_, is_full_range_)},
        {"mark", marking(transfer_)},
        {"adjust", adjusting(*mpv_, is_full_range_)},
        {"upright", rotate.empty() ? "" : "format=rotate=0"},
    };
    Filters filters;
    for (const auto& [name, filter] : candidates) {
        if (!filter.empty()) filters.push_back(fmt::format("{}{}:{}", own_label, name, filter));
    }
    return filters;
}

bool SoftwareFilters::change(const char* operation, const Filters& filters) const {
    if (filters.empty()) return true;
    const std::string list = join_filters(filters);
    const int code = mpv_->command({"vf", operation, list.c_str()});
    if (code < 0)
        platform::log_line("[quorvane mpv] vf {} {}: {}", operation, list, mpv_->lib().error_text(code));
    return code >= 0;
}

// The one frame of a photo, and the few of a short HDR film, have passed the filters by the time that they
// change: the last one is decoded once more.
void SoftwareFilters::refresh_last_frame() {
    if (!frame_is_stale_ || mpv_->flag("seeking", true)) return;
    if (!mpv_->flag("current-tracks/video/image")) {
        if (!mpv_->flag("eof-reached")) return;
        const std::string transfer = mpv_->text("video-out-params/gamma").value_or("");
        if (!is_untoned(transfer, mpv_->number("video-out-params/sig-peak"))) return;
    }
    frame_is_stale_ = false;
    const int code = mpv_->command({"no-osd", "seek", "0", "relative+exact"});
    if (code < 0)
        platform::log_line("[quorvane mpv] decoding the last frame again: {}", mpv_->lib().error_text(code));
}

bool has_yet_to_be_toned(std::string_view frame) {
    constexpr std::string_view peak_name = " SP=";
    std::string_view peak = frame.substr(std::min(frame.find(peak_name), frame.size()));
    take_prefix(peak, peak_name);
    const char* transfer = frame.contains("/pq/") ? "pq" : frame.contains("/hlg/") ? "hlg" : "";
    return is_untoned(transfer, parse_decimal(take_until(peak, ' ')).value_or(0));
}

Json without_software_filters(std::string_view property, Json value) {
    if ((property != "vf" && property != "options/vf") || !value.is_text()) return value;
    Filters filters = split_filters(value.text());
    std::erase_if(filters,
                  [](const std::string& filter) { return is_own(filter) || is_crop_filter(filter); });
    return join_filters(filters);
}

}  // namespace qv::windows
