// What the player itself takes over from a previous version: subtitle fonts, options for mpv and the key for
// OpenSubtitles. Nothing that the player has already is replaced. Any thread; blocks on the disk.
#pragma once

#include <cstdint>

#include "base/json_record.h"
#include "src/system/import_v1/previous_version.h"

namespace qv::system {

// What an import of everything would add.
struct ImportPreview {
    std::uint64_t fonts = 0;
    std::uint64_t font_bytes = 0;
    std::uint64_t options = 0;
    bool api_key = false;

    static constexpr JsonField json[] = {
        json_field<&ImportPreview::fonts>("fonts"),
        json_field<&ImportPreview::font_bytes>("fontBytes"),
        json_field<&ImportPreview::options>("options"),
        json_field<&ImportPreview::api_key>("apiKey"),
    };
};
ImportPreview preview_previous_files(const PreviousVersion& copy);

struct ImportChoice {
    bool fonts = false;
    bool options = false;
    bool api_key = false;
};

struct ImportOutcome {
    std::uint64_t fonts = 0;
    std::uint64_t options = 0;
    bool api_key = false;
    std::uint64_t failed = 0;  // the log has the reasons

    static constexpr JsonField json[] = {
        json_field<&ImportOutcome::fonts>("fonts"),
        json_field<&ImportOutcome::options>("options"),
        json_field<&ImportOutcome::api_key>("apiKey"),
        json_field<&ImportOutcome::failed>("failed"),
    };
};
// Goes on after a failure and undoes nothing. One call at a time.
ImportOutcome import_previous_files(const PreviousVersion& copy, ImportChoice choice);

}  // namespace qv::system
