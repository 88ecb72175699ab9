#include "src/cast/castv2/payloads.h"

#include <algorithm>
#include <utility>

#include "base/digest.h"
#include "base/json_members.h"
#include "platform/log.h"

namespace qv::cast {

namespace {

std::string_view error_code_name(std::optional<std::int64_t> code) {
    constexpr std::pair<int, std::string_view> names[] = {
        {100, "MEDIA_UNKNOWN"},
        {101, "MEDIA_ABORTED"},
        {102, "MEDIA_DECODE"},
        {103, "MEDIA_NETWORK"},
        {104, "MEDIA_SRC_NOT_SUPPORTED"},
        {110, "SOURCE_BUFFER_FAILURE"},
        {201, "HLS_NETWORK_MASTER_PLAYLIST"},
        {202, "HLS_NETWORK_PLAYLIST"},
        {203, "HLS_NETWORK_NO_KEY_RESPONSE"},
        {204, "HLS_NETWORK_KEY_LOAD"},
        {205, "HLS_NETWORK_SEGMENTS"},
        {206, "HLS_SEGMENT_PARSING"},
    };
    if (!code) return "no detailedErrorCode";
    for (const auto& [known, name] : names) {
        if (known == *code) return name;
    }
    return "see the Web Receiver ErrorCode enum";
}

}  // namespace

JsonObject plain_payload(std::string_view type) { return {{"type", type}}; }

JsonObject request_payload(std::string_view type, std::uint64_t request_id) {
    return {{"type", type}, {"requestId", request_id}};
}

JsonObject build_load_request(const Load& load, std::uint64_t request_id, const std::string& session_id) {
    JsonObject media{{"contentId", load.url}, {"streamType", "BUFFERED"}, {"contentType", load.content_type}};
    if (load.segment_format)
        media.append("hlsVideoSegmentFormat", load.segment_format == "fmp4" ? "fmp4" : "mpeg2_ts");
    if (load.title) media.append("metadata", JsonObject{{"metadataType", 0}, {"title", *load.title}});
    JsonObject request = request_payload("LOAD", request_id);
    request.append("sessionId", session_id);
    request.append("media", std::move(media));
    request.append("autoplay", load.autoplay);
    request.append("currentTime", load.position);
    return request;
}

Json parse_payload(std::string_view text) { return parse_json(text).value_or(Json()); }

const Json* find_default_receiver_app(const Json& payload) {
    const Json& applications = member(member(payload, "status"), "applications");
    if (!applications.is_array()) return nullptr;
    for (const Json& application : applications.array()) {
        if (member_text(application, "appId") == default_receiver_app) return &application;
    }
    return nullptr;
}

// What the receiver plays from elsewhere may be private. The player's own addresses go on with "/c/" and an
// id.
bool is_foreign_address(std::string word) {
    std::erase(word, '\\');  // JSON may escape its slashes
    const std::size_t scheme = word.find("://");
    if (scheme == word.npos) return false;
    const std::size_t path = word.find('/', scheme + 3);
    if (path == word.npos || word.compare(path, 3, "/c/") != 0) return true;
    const std::string_view id = std::string_view(word).substr(path + 3, 8);
    return id.size() < 8 || std::ranges::find(id, -1, hex_digit) != id.end();
}

std::string mask_links(std::string_view text) {
    std::string masked;
    while (!text.empty()) {
        const auto ends = [&](std::size_t at) {
            return text[at] == ' ' || text[at] == '\n' ||
                   (text[at] == '"' && (at == 0 || text[at - 1] != '\\'));
        };
        std::size_t end = 0;
        while (end < text.size() && !ends(end)) ++end;
        const std::string word(text.substr(0, end));
        masked += is_foreign_address(word) ? "…" : word;
        if (end < text.size()) masked += text[end++];
        text.remove_prefix(end);
    }
    return masked;
}

std::string mask_item_ids(std::string_view text) {
    const std::string without_links = mask_links(text);
    text = without_links;
    std::string masked;
    while (!text.empty()) {
        masked += text.front();
        text.remove_prefix(1);
        // JSON may escape its slashes.
        if (!masked.ends_with("/c/") && !masked.ends_with("/c\\/")) continue;
        const std::string_view id(text.begin(), std::ranges::find(text, -1, hex_digit));
        if (id.empty()) continue;
        masked += "…";
        text.remove_prefix(id.size());
        // A hidden item is named by its id once more.
        const std::string_view slash = text.starts_with("\\/") ? "\\/" : "/";
        if (text.starts_with(slash) && text.substr(slash.size()).starts_with(id)) {
            masked.append(slash).append("…");
            text.remove_prefix(slash.size() + id.size());
        }
    }
    return masked;
}

void log_cast_error(std::string_view kind, const Json& payload) {
    const auto code = member(payload, "detailedErrorCode").as_i64();
    const Json& reason = member(payload, "reason");
    platform::log_line("[cast] {}: code={} ({}) reason={} payload={}", kind,
                       code ? std::to_string(*code) : "-", error_code_name(code),
                       reason.is_text() ? mask_item_ids(reason.text()) : "-",
                       mask_item_ids(write_json(payload)));
}

}  // namespace qv::cast
