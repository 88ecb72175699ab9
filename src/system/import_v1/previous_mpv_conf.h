// The options of the previous version's "mpv.conf" that may be carried over into the player's own.
#pragma once

#include <filesystem>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"

namespace qv::system {

using MpvOption = std::pair<std::string, std::string>;  // name and value

// The text of "mpv.conf" in a folder: of a file above 256 KiB, the whole lines within that size. Bytes that
// are not UTF-8 are replaced. Fails with ErrorKind::not_found when there is no such file.
Result<std::string> read_previous_mpv_conf(const std::filesystem::path& config_dir);

// The options of the first 512 lines, each once, with the value and at the place of its last line. Values
// stay as they are written; sections make no difference. Left out are list edits such as "vf-add", options
// that choose outputs, load code, open control channels or write files, and those that `excluded` sets or
// edits.
std::vector<MpvOption> filter_previous_mpv_conf(std::string_view text, std::span<const std::string> excluded);

// The name without the suffix of a list edit: "vf" for "vf-add" and for "vf".
std::string_view mpv_option_base_name(std::string_view name);

// What the player's own mpv.conf sets; nothing when it cannot be read.
std::vector<std::string> player_mpv_conf_option_names();

}  // namespace qv::system
