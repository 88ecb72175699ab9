// The log targets that several files share. Every target of the engine begins with "tavex::", its name, so
// one prefix selects all of it. The subject follows: mostly a folder's name, but also "upnp", "lsd" (local
// service discovery) or "stream_connect" (connecting to a peer).
#pragma once

#include <string_view>

namespace qv::engine {

inline constexpr std::string_view storage_log_target = "tavex::storage";
inline constexpr std::string_view streaming_log_target = "tavex::streaming";
inline constexpr std::string_view chunk_tracker_log_target = "tavex::chunk_tracker";
inline constexpr std::string_view state_log_target = "tavex::torrent_state";
inline constexpr std::string_view live_log_target = "tavex::torrent_state::live";
inline constexpr std::string_view peer_connection_log_target = "tavex::peer_connection";
inline constexpr std::string_view stream_connect_log_target = "tavex::stream_connect";
inline constexpr std::string_view mse_log_target = "tavex::mse";

}  // namespace qv::engine
