// Short films for tests, made by ffmpeg.
#pragma once

#include <filesystem>
#include <stdexcept>
#include <string>
#include <vector>

#include "platform/processes.h"

namespace qv::test {

// Runs ffmpeg with these arguments; the last names the file to make.
inline void run_ffmpeg(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), {"-nostdin", "-v", "error", "-y"});
    const auto done =
        platform::run_program({.program = "/usr/bin/ffmpeg", .arguments = std::move(arguments)});
    if (!done) throw std::runtime_error(done.error().message());
    if (done->exit_code != 0) throw std::runtime_error("ffmpeg: " + done->errors);
}

// A moving test card of 64 by 48 pixels with a tone.
inline void make_film(const std::filesystem::path& file, const std::string& seconds) {
    run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=64x48:r=25:d=" + seconds, "-f", "lavfi", "-i",
                "sine=d=" + seconds, "-c:v", "mpeg4", "-c:a", "pcm_s16le", file.native()});
}

// The same as receivers take its picture, with a keyframe each second.
inline void make_h264_film(const std::filesystem::path& file, const std::string& seconds,
                           const std::string& size = "64x48") {
    run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=r=25:s=" + size + ":d=" + seconds, "-f", "lavfi", "-i",
                "sine=d=" + seconds, "-c:v", "libx264", "-preset", "ultrafast", "-g", "25", "-c:a", "flac",
                file});
}

// A tone with a cover.
inline void make_song(const std::filesystem::path& file, const std::string& seconds) {
    run_ffmpeg({"-f", "lavfi", "-i", "sine=r=8000:d=" + seconds, "-f", "lavfi", "-i", "color=s=64x64:d=1",
                "-map", "0", "-map", "1", "-frames:v", "1", "-disposition:v", "attached_pic", file.native()});
}

}  // namespace qv::test
