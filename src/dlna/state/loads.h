// Putting something on the connected renderer. A load is done once the renderer has accepted it.
//
// Each takes a ticket of `DlnaState::loads`. They fail with "not connected", "bad device address", "the
// renderer changed during the load", or the words of the item, the server or load_on_renderer.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "src/cast/state/loads.h"
#include "src/dlna/state/dlna_state.h"

namespace qv::dlna {

// An address that the renderer can fetch: a web link, or that of the media server's current item.
struct Args {
    std::string url;
    std::string mime;
    std::optional<double> size;
    double duration = 0;
    double position = 0;
    std::optional<std::string> title;
    std::optional<std::string> subtitle;

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&Args::url>("url"),
        json_field<&Args::mime>("mime"),
        json_field<&Args::size>("size", json_may_miss),
        json_field<&Args::duration>("duration", json_may_miss),
        json_field<&Args::position>("position", json_may_miss),
        json_field<&Args::title>("title", json_may_miss),
        json_field<&Args::subtitle>("subtitle", json_may_miss),
    };
};

net::Task<Result<>> load_url(std::shared_ptr<DlnaState> state, DlnaTicket ticket, Args args);

net::Task<Result<>> load_file(std::shared_ptr<DlnaState> state, DlnaTicket ticket, std::string path,
                              std::optional<std::string> subtitle, cast::LoadOptions options);

// Returns the type announced. Also fails with "no conversion", "not a conversion for this transport" and
// "canceled".
net::Task<Result<std::string>> load_conversion(std::shared_ptr<DlnaState> state, DlnaTicket ticket,
                                               cast::LoadOptions options);

}  // namespace qv::dlna
