// Putting something on the connected Chromecast receiver. A load is done once the session has it; from
// then on the session's status shows what the receiver makes of it.
//
// Each takes a ticket of `CastState::loads`. They fail with "not connected", "bad device ip", "superseded",
// "session ended", or the words of the item or of the server.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "src/cast/state/cast_state.h"

namespace qv::cast {

struct LoadOptions {
    double position = 0;
    std::optional<std::string> title;
    bool hidden = false;  // neither the title nor the file's name reaches the receiver
};

// Follows the conversion behind an item, if it has one, while the item is loaded.
class ConversionWatch {
public:
    explicit ConversionWatch(const ServedItem& item);
    // Fails with "canceled" once that conversion is stopped or replaced.
    Result<> check(CastState& state) const;

private:
    std::shared_ptr<media::ConversionJob> job_;
};

// With `segment_format`, the path is the playlist of a prepared HLS package.
net::Task<Result<>> load_file_on_receiver(std::shared_ptr<CastState> state, LoadTicket ticket,
                                          std::string path, std::optional<std::string> segment_format,
                                          LoadOptions options);

// Also fails with "no conversion", "not a conversion for this transport" and "canceled".
net::Task<Result<>> load_conversion_on_receiver(std::shared_ptr<CastState> state, LoadTicket ticket,
                                                LoadOptions options);

// Only serves, for any kind of device, and returns the address. Needs no session.
net::Task<Result<std::string>> serve_without_loading(std::shared_ptr<CastState> state, LoadTicket ticket,
                                                     IpAddress device, ServedItem item);

}  // namespace qv::cast
