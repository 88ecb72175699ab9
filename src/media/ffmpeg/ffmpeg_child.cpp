#include "src/media/ffmpeg/ffmpeg_child.h"

#include <utility>

#include "base/numbers.h"
#include "base/text.h"
#include "platform/threads.h"

namespace qv::media {

std::string output_argument(const std::filesystem::path& folder, std::string_view name) {
    if (folder.is_relative() || folder.native().contains('%')) return std::string(name);
    return folder / name;
}

std::optional<std::int64_t> progress_microseconds(std::string_view line) {
    if (!line.starts_with("out_time_us=") && !line.starts_with("out_time_ms=")) return std::nullopt;
    return parse_number<std::int64_t>(trim(line.substr(line.find('=') + 1)));
}

std::string mask_paths(std::string text, std::span<const std::string> paths) {
    for (const std::string& path : paths) replace_all(text, path, "<path>");
    std::string collapsed;
    for (std::string_view rest = trim(text); !rest.empty();) {
        const char32_t character = take_character(rest);
        append_character(collapsed, is_white_space(character) ? U' ' : character);
        if (is_white_space(character)) rest = trim_start(rest);
    }
    return collapsed;
}

Result<std::unique_ptr<FfmpegChild>> FfmpegChild::start(platform::Command command, LineHandler on_output) {
    command.output = command.errors = platform::Stream::pipe;
    QV_TRY(auto inputs, UnnamedInputs::replace_in(command.arguments));
    QV_TRY(auto started, platform::start_program(command));
    auto child = std::make_unique<FfmpegChild>(started.process, std::move(inputs));
    auto read_output = [pipe = std::move(started.output), on_output = std::move(on_output)]() mutable {
        while (const auto line = pipe.next_line()) on_output(*line);
    };
    auto read_errors = [pipe = std::move(started.errors), &self = *child]() mutable {
        while (const auto line = pipe.next_line()) {
            if (!trim(*line).empty())
                self.last_error_line_ = lossy_utf8(trim(self.inputs_.name_again(*line)));
            if (line->ends_with("No space left on device") || line->ends_with("Disk quota exceeded"))
                self.ran_out_of_space_ = true;
        }
    };
    QV_TRY(child->output_reader_, platform::start_thread("ffmpeg-output", std::move(read_output)));
    QV_TRY(child->error_reader_, platform::start_thread("ffmpeg-errors", std::move(read_errors)));
    return child;
}

int FfmpegChild::wait() {
    const int exit_code = process_.wait();
    output_reader_ = {};
    error_reader_ = {};
    return exit_code;
}

}  // namespace qv::media
