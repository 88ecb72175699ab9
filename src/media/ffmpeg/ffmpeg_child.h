// One running ffmpeg, whose outputs are read on threads of their own. It ends with this object and with the
// player, also after a crash. Its command line names no film (unnamed_inputs.h).
//
//     QV_TRY(auto child, FfmpegChild::start(command, [](std::string_view line) { … }));
//     if (child->wait() != 0) return fail(child->last_error_line());
#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/result.h"
#include "platform/processes.h"
#include "src/media/ffmpeg/unnamed_inputs.h"

namespace qv::media {

using FfmpegArguments = std::vector<std::string>;

inline void append(FfmpegArguments& arguments, std::initializer_list<std::string> more) {
    arguments.insert(arguments.end(), more);
}
inline void append(FfmpegArguments& arguments, const FfmpegArguments& more) {
    arguments.insert(arguments.end(), more.begin(), more.end());
}

// 5.1 to stereo: the front pair at 0.4142, centre, LFE and the rear channel of the same side at 0.2929.
inline constexpr const char* stereo_downmix_filter =
    "pan=stereo|c0=0.4142*c0+0.2929*c2+0.2929*c4+0.2929*c3|c1=0.4142*c1+0.2929*c2+0.2929*c5+0.2929*c3";

// Where recordings were joined, sound may begin up to 0.2 s before the sound ahead of it has ended. Then it
// follows that, and makes up for the delay by 5 % of its own length. Players in browsers refuse an MPEG-TS
// segment in which sound steps back.
inline constexpr const char* joined_sound_filter =
    "asetpts='if(between(PREV_OUTPTS+ld(0)-PTS,0,SR/5),PREV_OUTPTS+ld(0),PTS)+0*st(0,0.95*S)'";

// How to name a file, or a pattern such as "seg%05d.ts", in the folder in which ffmpeg runs. A folder with a
// "%" is left out: the HLS muxer would read it as a part of the pattern, and does not take "%%" for "%".
std::string output_argument(const std::filesystem::path& folder, std::string_view name);

// The time of a progress line "out_time_us=…" or "out_time_ms=…". Both hold microseconds.
std::optional<std::int64_t> progress_microseconds(std::string_view line);

// For the log: the text with each of the paths replaced by "<path>" and its white space collapsed.
std::string mask_paths(std::string text, std::span<const std::string> paths);

class FfmpegChild {
public:
    using LineHandler = std::function<void(std::string_view line)>;

    // `on_output` receives each line of standard output, on another thread, until wait() has returned.
    static Result<std::unique_ptr<FfmpegChild>> start(platform::Command command, LineHandler on_output);
    FfmpegChild(platform::Process process, UnnamedInputs inputs)
        : process_(std::move(process)), inputs_(std::move(inputs)) {}
    ~FfmpegChild() { process_.kill(); }

    // Any thread may kill it through a copy of this.
    const platform::Process& process() const { return process_; }

    // The exit code, once the child has ended and both outputs are read.
    int wait();

    // After wait(): the last line of standard error that is not blank, trimmed.
    const std::string& last_error_line() const { return last_error_line_; }

    // After wait(): whether it has said that the disk is full. Its exit code may be 0 all the same.
    bool ran_out_of_space() const { return ran_out_of_space_; }

private:
    platform::Process process_;
    const UnnamedInputs inputs_;
    std::string last_error_line_;
    bool ran_out_of_space_ = false;
    std::jthread output_reader_;
    std::jthread error_reader_;
};

}  // namespace qv::media
