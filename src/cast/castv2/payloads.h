// The JSON inside CASTV2 messages: names, the LOAD request, and tolerant reading of what a receiver says.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"

namespace qv::cast {

inline constexpr std::string_view connection_namespace = "urn:x-cast:com.google.cast.tp.connection";
inline constexpr std::string_view heartbeat_namespace = "urn:x-cast:com.google.cast.tp.heartbeat";
inline constexpr std::string_view receiver_namespace = "urn:x-cast:com.google.cast.receiver";
inline constexpr std::string_view media_namespace = "urn:x-cast:com.google.cast.media";

inline constexpr std::string_view platform_destination = "receiver-0";
inline constexpr std::string_view default_receiver_app = "CC1AD845";

struct Load {
    std::string url;
    std::optional<std::string> title;
    std::optional<std::string> segment_format;  // of HLS: "fmp4", or any other text for MPEG-TS
    std::string content_type;
    double position = 0;
    bool autoplay = true;
};

// {"type": …}, and {"type": …, "requestId": …}
JsonObject plain_payload(std::string_view type);
JsonObject request_payload(std::string_view type, std::uint64_t request_id);

JsonObject build_load_request(const Load& load, std::uint64_t request_id, const std::string& session_id);

// Null for a text that is no JSON.
Json parse_payload(std::string_view text);

// The default media receiver's entry in a RECEIVER_STATUS, or nullptr.
const Json* find_default_receiver_app(const Json& payload);

// For the log: the id after each "/c/" becomes "…". It is all that guards the media server.
std::string mask_item_ids(std::string_view text);

// Logs a receiver's complaint, whether or not verbose logging is on.
void log_cast_error(std::string_view kind, const Json& payload);

}  // namespace qv::cast
