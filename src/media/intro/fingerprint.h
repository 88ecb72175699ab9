// The sound of an episode's opening or ending, as a Chromaprint fingerprint.
#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace qv::media {

enum class SoundWindow : std::uint8_t {
    opening,  // the first ten minutes
    ending,   // the last six
};
constexpr double seconds_of(SoundWindow window) { return window == SoundWindow::opening ? 600 : 360; }

inline constexpr int fingerprint_sample_rate = 11025;
// From one item to the next; each spans nearly three seconds.
inline constexpr float fingerprint_item_seconds = 1365.0F / fingerprint_sample_rate;

struct AudioFingerprint {
    std::vector<std::uint32_t> items;
    double start = 0;  // of the first item, in seconds from the container's start

    bool operator==(const AudioFingerprint&) const = default;
};

// Names one version of a source in the caches.
struct FingerprintKey {
    std::string text;
    std::uint64_t size = 0;
    std::uint64_t version = 0;

    auto operator<=>(const FingerprintKey&) const = default;
};

// Follows the path in the key text of a torrent's file that is not complete yet.
inline constexpr std::string_view torrent_part_suffix = "#pieces";

// What a key text tells of, which is what can be private or forgotten.
inline std::string_view source_of_key_text(std::string_view text) {
    if (text.ends_with(torrent_part_suffix)) text.remove_suffix(torrent_part_suffix.size());
    return text;
}

}  // namespace qv::media
