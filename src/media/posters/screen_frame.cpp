#include "src/media/posters/screen_frame.h"

#include <fmt/core.h>

#include "platform/files.h"
#include "platform/log.h"
#include "platform/program.h"
#include "platform/retry.h"
#include "src/home/logs/log_masking.h"
#include "src/media/color/jpeg.h"
#include "src/media/private_media.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view name_prefix = "poster-frame";
constexpr std::string_view jpeg_end_marker = "\xff\xd9";
constexpr std::uint64_t max_screenshot_bytes = std::uint64_t{256} << 20;
constexpr std::chrono::milliseconds poll_interval{50};
constexpr ImageSize saved_box{960, ImageSize::unlimited};

}  // namespace

fs::path ScreenFrame::new_path() {
    // Without the folder mpv writes no frame, which is reported then.
    static_cast<void>(platform::create_folders(folder_, platform::Access::owner_only));
    sweep_poster_frame_files();
    fs::path path = folder_ / fmt::format("{}-{}-{}.jpg", name_prefix, platform::process_id(), counter_++);
    pending_.set(Pending{path, posters_.generation()});
    return path;
}

// The interface, not this program, tells mpv to write; so nothing but the file shows that it is done.
Result<std::string> ScreenFrame::wait_for_poster_frame(const fs::path& path) const {
    std::string content;
    const bool is_whole = platform::poll_until(timeout_, poll_interval, [&] {
        content = platform::read_file(path, max_screenshot_bytes).value_or("");
        return content.size() > 2 * jpeg_end_marker.size() && content.ends_with(jpeg_end_marker);
    });
    if (!is_whole) return fail("mpv wrote no frame", ErrorKind::timed_out);
    return content;
}

bool ScreenFrame::wait_until_written() const {
    const auto pending = pending_.get();
    return pending && wait_for_poster_frame(pending->path);
}

Result<bool> ScreenFrame::save(const Pending& pending, std::string_view id, std::string_view source) {
    QV_TRY(const std::string screenshot, wait_for_poster_frame(pending.path));
    // Nobody could tell later which film such a frame shows, should that film become private.
    if (was_noted_as_indirect(source) || may_play_private_media(source)) return false;
    QV_TRY(const RgbImage frame, decode_jpeg(screenshot));
    if (frame.size.width < 2 || frame.size.height < 2) return false;
    const RgbImage poster =
        resize(frame, fit_into(frame.size.width, frame.size.height, saved_box), ResizeFilter::triangle);
    if (!picture_has_detail(poster)) {
        platform::log_line("[poster] {}: frame from mpv is degenerate", home::mask_link_secrets(id));
        return false;
    }
    QV_TRY(const Bytes jpeg, encode_rgb_jpeg(poster));
    const CacheJob job{pending.began, opened_film(source)};
    QV_TRY(const bool stored, posters_.store(id, source, jpeg, PosterOrigin::chosen, job));
    if (stored)
        platform::log_line("[poster] {}: saved from the frame on screen", home::mask_link_secrets(id));
    return stored;
}

Result<bool> ScreenFrame::save_as_poster(const std::optional<Pending>& pending, std::string_view id,
                                         std::string_view source) {
    if (!pending) return fail("no frame asked for");
    auto saved = save(*pending, id, source);
    remove_cache_file(pending->path);
    return saved;
}

void ScreenFrame::discard() const {
    if (const auto pending = pending_.get()) remove_cache_file(pending->path);
}

void ScreenFrame::sweep_poster_frame_files() const {
    remove_cache_files(folder_, [](const fs::path& file) {
        return file.filename().native().starts_with(name_prefix) && file.extension() == ".jpg";
    });
}

}  // namespace qv::media
