// Decodes the sound of an episode's opening or ending and fingerprints it.
#pragma once

#include <optional>

#include "base/result.h"
#include "src/media/decode/media_input.h"
#include "src/media/intro/fingerprint.h"

namespace qv::media {

// What is shorter is no episode with an intro or credits.
inline constexpr double min_episode_seconds = 900;

// Nothing for an input that is too short or without sound, that fails to be read, or that its guard stops.
// Blocks.
Result<std::optional<AudioFingerprint>> compute_audio_fingerprint(MediaInput& input, SoundWindow window);

}  // namespace qv::media
