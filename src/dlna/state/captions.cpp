#include "src/dlna/state/captions.h"

#include "net/on_pool.h"
#include "platform/log.h"
#include "src/cast/convert/plain_subtitles.h"
#include "src/cast/state/cast_state.h"
#include "src/media/disk_wait.h"
#include "src/media/ffmpeg/ffmpeg_child.h"
#include "src/media/ffmpeg/locate_ffmpeg.h"

namespace qv::dlna {

namespace {

constexpr std::chrono::seconds conversion_timeout{15};
constexpr std::chrono::seconds captions_timeout{20};

Result<> run_ffmpeg(const media::FfmpegArguments& arguments) {
    const auto ffmpeg = media::locate_ffmpeg_exe();
    if (!ffmpeg) return fail("no ffmpeg binary");
    QV_TRY(const auto child, media::FfmpegChild::start({*ffmpeg, arguments}, [](std::string_view) {}));
    const auto exit_code = child->process().wait_before(conversion_timeout);
    if (exit_code == 0) return {};
    child->process().kill();
    child->wait();
    return fail(exit_code ? "ffmpeg cannot convert them" : "ffmpeg timed out");
}

Result<std::string> attach_copy(const std::shared_ptr<cast::CastState>& casting,
                                const cast::LoadTicket& ticket, const cast::SubtitleFile& subtitles,
                                const std::string& media_url) {
    QV_TRY(const auto copy, cast::copy_plain_subtitles(*casting->cache, subtitles, run_ffmpeg));
    if (ticket.check()) {
        if (auto url = casting->server.attach_captions(media_url, copy)) return *url;
    }
    copy->discard();
    return fail("the media is not served from here");
}

}  // namespace

net::Task<std::optional<std::string>> prepare_dlna_captions(std::shared_ptr<cast::CastState> casting,
                                                            cast::LoadTicket ticket,
                                                            std::optional<std::string> subtitle,
                                                            std::string film, std::string media_url) {
    casting->server.attach_captions(media_url, nullptr);
    if (!subtitle || !media_url.contains("/c/")) co_return std::nullopt;
    const cast::SubtitleFile subtitles{.path = cast::local_file(*subtitle), .film = cast::local_file(film)};
    auto attaching = net::on_pool(attach_copy, casting, ticket, subtitles, media_url);
    auto is_wanted = [ticket] { return ticket.check(); };
    const auto url =
        co_await media::answer_in_time(std::move(attaching), std::move(is_wanted), captions_timeout);
    if (url) co_return *url;
    platform::log_line("[dlna] no captions: {}", url.error().message());
    co_return std::nullopt;
}

}  // namespace qv::dlna
