#include "src/dlna/renderer/metadata.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "net/media_answer.h"
#include "src/cast/server/item_answers.h"
#include "src/dlna/upnp/xml.h"

namespace qv::dlna {

namespace {

constexpr std::uint32_t minute = 60;
constexpr std::uint32_t hour = 60 * minute;

std::string media_element(const MediaResource& media) {
    std::string element =
        fmt::format(R"(<res protocolInfo="http-get:*:{}:{}")", xml_escape(media.mime),
                    media.converted ? cast::dlna_converted_features : net::dlna_content_features);
    if (media.size > 0) element += fmt::format(R"( size="{}")", media.size);
    if (media.duration > 0) element += fmt::format(R"( duration="{}")", upnp_time(media.duration));
    return fmt::format("{}>{}</res>", element, xml_escape(media.url));
}

// Makers differ in which of the two they read.
std::string caption_elements(const MediaResource& media) {
    if (!media.captions_url) return "";
    return fmt::format(R"(<res protocolInfo="http-get:*:text/srt:*">{0}</res>)"
                       R"(<sec:CaptionInfoEx sec:type="srt">{0}</sec:CaptionInfoEx>)",
                       xml_escape(*media.captions_url));
}

// Takes the number and the separator behind it off the text.
std::optional<std::uint32_t> take_number(std::string_view& rest, char separator) {
    return parse_number<std::uint32_t>(take_until(rest, separator));
}

std::optional<double> parse_fraction(std::string_view text) {
    if (std::ranges::all_of(text, is_ascii_digit)) return parse_decimal(fmt::format("0.{}", text));
    const auto numerator = take_number(text, '/');
    const auto denominator = parse_number<std::uint32_t>(text);
    if (!numerator || !denominator || *numerator >= *denominator) return std::nullopt;
    return static_cast<double>(*numerator) / *denominator;
}

}  // namespace

std::string didl_lite(const MediaResource& media) {
    const bool is_audio = starts_with_ignoring_ascii_case(media.mime, "audio/");
    return fmt::format(
        R"(<DIDL-Lite xmlns="urn:schemas-upnp-org:metadata-1-0/DIDL-Lite/" )"
        R"(xmlns:dc="http://purl.org/dc/elements/1.1/" xmlns:upnp="urn:schemas-upnp-org:metadata-1-0/upnp/" )"
        R"(xmlns:sec="http://www.sec.co.kr/"><item id="0" parentID="-1" restricted="1">)"
        R"(<dc:title>{}</dc:title><upnp:class>{}</upnp:class>{}{}</item></DIDL-Lite>)",
        xml_escape(media.title.value_or("Quorvane 2")),
        is_audio ? "object.item.audioItem.musicTrack" : "object.item.videoItem", media_element(media),
        caption_elements(media));
}

std::string upnp_time(double seconds) {
    const auto whole = to_integer<std::uint32_t>(seconds);
    return fmt::format("{}:{:02}:{:02}", whole / hour, whole % hour / minute, whole % minute);
}

std::optional<double> parse_upnp_time(std::string_view text) {
    const auto hours = take_number(text, ':');
    const auto minutes = take_number(text, ':');
    const auto seconds = take_number(text, '.');
    const auto fraction = parse_fraction(text);
    if (!hours || !minutes || !seconds || !fraction) return std::nullopt;
    return static_cast<double>(*hours) * hour + static_cast<double>(*minutes) * minute + *seconds + *fraction;
}

}  // namespace qv::dlna
