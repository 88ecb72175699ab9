#include "src/dlna/state/captions.h"

#include <fmt/core.h>

#include "base/encoding.h"
#include "base/text.h"
#include "net/on_pool.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/processes.h"
#include "platform/random.h"
#include "src/cast/state/cast_state.h"
#include "src/media/disk_wait.h"
#include "src/media/ffmpeg/locate_ffmpeg.h"
#include "src/media/ffmpeg/subtitle_encoding.h"

namespace qv::dlna {

namespace fs = std::filesystem;

namespace {

constexpr std::uint64_t max_subtitle_size = std::uint64_t{32} * 1024 * 1024;
constexpr std::chrono::seconds conversion_timeout{15};
constexpr std::chrono::seconds captions_timeout{20};

Result<> copy_as_utf8(const fs::path& source, const fs::path& copy) {
    QV_TRY(const std::string text, platform::read_file(source, max_subtitle_size));
    return platform::create_file(copy, is_valid_utf8(text) ? text : decode_text(text, guess_encoding(text)));
}

Result<> convert_to_subrip(const fs::path& source, const fs::path& copy) {
    const auto ffmpeg = media::locate_ffmpeg_exe();
    if (!ffmpeg) return fail("no ffmpeg binary");
    media::FfmpegArguments arguments{"-nostdin", "-protocol_whitelist", "file"};
    media::append(arguments, media::subtitle_encoding_arguments(source));
    media::append(arguments, {"-i", "file:" + source.native(), "-map", "0:s:0"});
    media::append(arguments, {"-f", "srt", "file:" + copy.native()});
    const platform::Command command{.program = *ffmpeg, .arguments = std::move(arguments)};
    QV_TRY(const auto started, platform::start_program(command));
    const auto exit_code = started.process.wait_before(conversion_timeout);
    if (exit_code == 0) return {};
    started.process.kill();
    started.process.wait();
    return fail(exit_code ? "ffmpeg cannot convert them" : "ffmpeg timed out");
}

Result<std::string> attach_copy(const std::shared_ptr<cast::CastState>& casting,
                                const cast::LoadTicket& ticket, const std::string& subtitle,
                                const std::string& media_url) {
    casting->cache->open();
    const fs::path folder = casting->cache->copies_folder(false) / ".subs";
    QV_TRY(platform::create_folders(folder));
    const auto copy =
        casting->cache->claim(folder / fmt::format("{:016x}.srt", platform::random_number<std::uint64_t>()));
    const fs::path source = cast::local_file(subtitle);
    const auto made = ends_with_ignoring_ascii_case(source.native(), ".srt")
                          ? copy_as_utf8(source, copy->path())
                          : convert_to_subrip(source, copy->path());
    const bool wanted = made && ticket.check();
    if (auto url = wanted ? casting->server.attach_captions(media_url, copy) : std::nullopt) return *url;
    copy->discard();
    return fail(made ? Error("the media is not served from here") : made.error());
}

}  // namespace

net::Task<std::optional<std::string>> prepare_dlna_captions(std::shared_ptr<cast::CastState> casting,
                                                            cast::LoadTicket ticket,
                                                            std::optional<std::string> subtitle,
                                                            std::string media_url) {
    casting->server.attach_captions(media_url, nullptr);
    if (!subtitle || !media_url.contains("/c/")) co_return std::nullopt;
    auto attaching = net::on_pool(attach_copy, casting, ticket, *subtitle, media_url);
    auto is_wanted = [ticket] { return ticket.check(); };
    const auto url =
        co_await media::answer_in_time(std::move(attaching), std::move(is_wanted), captions_timeout);
    if (url) co_return *url;
    platform::log_line("[dlna] no captions: {}", url.error().message());
    co_return std::nullopt;
}

}  // namespace qv::dlna
