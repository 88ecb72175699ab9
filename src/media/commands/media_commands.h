// The commands of the module "mpv" for thumbnails, posters and what can be learnt of a file without playing
// it.
#pragma once

#include <functional>
#include <memory>

#include "src/commands/registry/commands.h"

namespace qv::media {

struct MediaServices;

// `hdr_output_active` is asked on the script's thread.
void add_thumb_commands(commands::Commands& commands, const std::shared_ptr<MediaServices>& media,
                        std::function<bool()> hdr_output_active);
void add_poster_commands(commands::Commands& commands, const std::shared_ptr<MediaServices>& media);
void add_analysis_commands(commands::Commands& commands, const std::shared_ptr<MediaServices>& media);

}  // namespace qv::media
