// Every user of this machine can read the command line of a running program. So ffmpeg finds its films, and
// the titles that it is to give to tracks, in a folder that only this user can open, under names that say
// nothing.
//
//     QV_TRY(const auto inputs, UnnamedInputs::replace_in(arguments));  // for as long as ffmpeg runs
//     … inputs.name_again(error) …
#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/result.h"

namespace qv::media {

class UnnamedInputs {
public:
    // Changes each "-i PATH", and each "-metadata:s:… title=…", for which a command must have one output and
    // a "-map" for each of its streams. Addresses stay as they are. Reads no film, but lists.
    static Result<UnnamedInputs> replace_in(std::vector<std::string>& arguments);

    // What ffmpeg says of its inputs, with the names that they have.
    std::string name_again(std::string text) const;

private:
    struct Folder;

    static Result<UnnamedInputs> replace_in(std::vector<std::string>& arguments,
                                            const std::filesystem::path& folders);
    Result<std::filesystem::path> link_to(const std::filesystem::path& input);
    Result<std::filesystem::path> link_to_neighbours(const std::filesystem::path& list);
    Result<> hide_titles(std::vector<std::string>& arguments) const;

    std::shared_ptr<const Folder> folder_;                    // null where there is nothing to hide
    std::vector<std::pair<std::string, std::string>> names_;  // the new one, and the input's own
};

// For this process's end, which does not wait while the neighbours of a list are being linked.
void remove_own_inputs();

// Deletes what players that crashed have left. Blocks.
void remove_left_inputs();

}  // namespace qv::media
