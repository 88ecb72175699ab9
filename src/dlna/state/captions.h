// Subtitles for renderers, which read SubRip in UTF-8.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "net/task.h"
#include "src/cast/server/load_queue.h"

namespace qv::cast {
struct CastState;
}

namespace qv::dlna {

// Has the media server offer a copy of the subtitle file beside its current item, and returns its address.
// Nothing when `media_url` is not that item's, or the file cannot be prepared (which is logged). The
// captions of an earlier load of the item go in any case. Once the ticket is superseded it waits no longer.
// `film` is the item's file, or empty.
net::Task<std::optional<std::string>> prepare_dlna_captions(std::shared_ptr<cast::CastState> casting,
                                                            cast::LoadTicket ticket,
                                                            std::optional<std::string> subtitle,
                                                            std::string film, std::string media_url);

}  // namespace qv::dlna
