// The commands of the module "cast", except those of DLNA renderers.
#pragma once

#include <memory>

#include "src/cast/state/diagnosis.h"
#include "src/commands/registry/commands.h"

namespace qv::cast {

struct CastState;

// Finding, connecting, loading and controlling.
void add_receiver_commands(commands::Commands& commands, const std::shared_ptr<CastState>& state,
                           RendererDiagnosis diagnose_renderer);
// Preparing, converting and the cache. Progress is sent as the event "prepare".
void add_preparation_commands(commands::Commands& commands, const std::shared_ptr<CastState>& state);
// There is no AirPlay client here; each of these has a fixed answer.
void add_airplay_commands(commands::Commands& commands, const std::shared_ptr<CastState>& state);

}  // namespace qv::cast
