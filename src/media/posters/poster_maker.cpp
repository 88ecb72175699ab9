#include "src/media/posters/poster_maker.h"

#include <algorithm>
#include <cmath>
#include <thread>
#include <utility>

#include "base/text.h"
#include "net/on_pool.h"
#include "net/sync.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "platform/log.h"
#include "platform/open_file.h"
#include "src/media/color/jpeg.h"
#include "src/media/decode/frame_source.h"
#include "src/media/disk_wait.h"
#include "src/media/media_source.h"
#include "src/media/private_media.h"

namespace qv::media {
namespace {

using namespace std::chrono_literals;
using platform::log_line;

constexpr std::uint32_t min_poster_width = 64;
constexpr std::uint32_t max_poster_width = 960;
constexpr int fitted_jpeg_quality = 88;
constexpr double keyframe_window = 10;  // seconds

// One for each processor. Decoders for a whole library at once would miss their short deadline, and their
// films would count as having no poster.
net::Semaphore& decoder_slots() {
    static auto& slots = *new net::Semaphore(std::max(std::thread::hardware_concurrency(), 1U));
    return slots;
}

ImageSize poster_box(std::uint32_t width) {
    width = width == 0 ? max_poster_width : std::clamp(width, min_poster_width, max_poster_width);
    return {width, (width * 9 + 15) / 16};
}

Result<Picture> fit_poster_answer(Picture poster, std::uint32_t width) {
    if (width == 0) return poster;
    const ImageSize box = poster_box(width);
    QV_TRY(const ImageSize size, jpeg_size(poster.jpeg));
    if (size.width <= box.width && size.height <= box.height) return poster;
    QV_TRY(const RgbImage image, decode_jpeg(poster.jpeg));
    const RgbImage fitted = resize(image, fit_into(size.width, size.height, box), ResizeFilter::catmull_rom);
    QV_TRY(poster.jpeg, encode_rgb_jpeg(fitted, fitted_jpeg_quality));
    return poster;
}

Result<PosterFileKey> key_of(const std::string& source) {
    const std::filesystem::path path = path_of_source(source).value_or(source);
    QV_TRY(is_file_in_time(path, wanted_until_closing));
    const auto info = platform::file_info(path);
    if (!info) return fail("file is gone", info.error().kind());
    return PosterFileKey(source, *info);
}

// Whole, so that it can be masked if the viewer hides the film later.
std::string name_for_log(const std::string& source) {
    return is_private_media(source) ? "(a private file)" : path_text(source);
}

// More than 1 % of it are holes.
bool is_incomplete_download(const PosterFileKey& key) {
    const auto path = path_of_source(key.source).value_or(key.source);
    const auto file = platform::File::open(path, platform::OpenFor::reading);
    return file && file->data_size().value_or(key.size) < key.size - key.size / 100;
}

struct Decoded {
    Result<Picture> picture;
    bool permanent = false;  // of a failure: trying again cannot help
    bool out_of_budget = false;
};

Decoded decode_frame(const PosterRequest& request, ImageSize box, const std::shared_ptr<ReadGuard>& guard) {
    auto input = open_media_input(request.source, guard);
    if (!input) return {fail(input.error()), input.error().kind() == ErrorKind::invalid_input};
    auto video = FrameSource::open(*std::move(input), box);
    if (!video) return {fail(video.error()), true};
    const auto decode = [&]() -> Result<Picture> {
        QV_TRY(video->go_to_near(std::fmax(request.position, 0), keyframe_window));
        video->take_shape_of_frame();
        QV_TRY(auto pictures, video->convert_frame(WithPq::no));
        return Picture{pictures.time, std::move(pictures.jpeg)};
    };
    auto picture = decode();
    const std::optional<Error>& read_error = video->last_read_error();
    return {std::move(picture), !read_error || read_error->kind() != ErrorKind::other};
}

Decoded decode_within(const PosterLimits& limits, const PosterRequest& request, ImageSize box) {
    const double began = platform::now_ms();
    const auto guard = std::make_shared<ReadGuard>(ReadLimits{limits.timeout, limits.read_budget});
    Decoded decoded = decode_frame(request, box, guard);

    const ReadVerdict verdict = guard->verdict();
    const std::string failure = decoded.picture ? "" : decoded.picture.error().message();
    if (decoded.picture && verdict == ReadVerdict::stalled) decoded.picture = fail("no poster this time");
    decoded.out_of_budget = verdict != ReadVerdict::no;
    decoded.permanent = decoded.permanent && !decoded.out_of_budget;

    if (!decoded.picture || platform::environment_bytes("QVUI_POSTER_LOG")) {
        // The line's words are fixed: "Never" is for good, "NotNow" for a reason that may pass, and "No" that
        // no limit was reached.
        const char* const failed = decoded.permanent ? "Never" : "NotNow";
        log_line("[poster] {}: {} in {:.0f} ms ({}; {:.1f} MB read since the last packet) {}",
                 name_for_log(request.source), decoded.picture ? "Frame" : failed, platform::now_ms() - began,
                 verdict_text(verdict), static_cast<double>(guard->bytes_since_packet()) / 1e6, failure);
    }
    return decoded;
}

Decoded decode_poster(const PosterRequest& request, ImageSize box, const PosterLimits& limits) {
    // Loading the libraries is not the film's fault, so it comes before the deadline is set.
    if (const auto loaded = init_media_libraries(); !loaded) return {fail(loaded.error())};
    const auto slot = net::block_on(decoder_slots().acquire());
    // Only a silent disk takes longer than that.
    const auto longest_wait = std::chrono::ceil<std::chrono::seconds>(limits.timeout) + 2s;
    auto decoded = net::block_on(answer_in_time(net::on_pool(decode_within, limits, request, box),
                                                wanted_until_closing, longest_wait));
    if (!decoded) return {fail(decoded.error())};
    return *std::move(decoded);
}

}  // namespace

Result<Picture> PosterMaker::capture_poster_frame(const PosterRequest& request) {
    QV_TRY(const auto key, key_of(request.source));
    const auto path = thumbs_.thumb_file_path(request.source);
    if (auto board = path ? ThumbCache::read(*path) : std::nullopt) {
        const auto cell = board->cells.find(board->index_at(request.position));
        if (cell != board->cells.end()) return Picture{cell->second.time, std::move(cell->second.jpeg)};
    }
    if (request.id.empty()) return decode_poster(request, thumbnail_box, limits_).picture;
    return decode_and_file_poster(request, key, thumbnail_box.width);
}

Result<Picture> PosterMaker::capture_wide_poster(const PosterRequest& request, std::uint32_t width) {
    QV_TRY(const auto key, key_of(request.source));
    if (request.id.empty()) return decode_poster(request, poster_box(width), limits_).picture;
    return decode_and_file_poster(request, key, width);
}

Result<Picture> PosterMaker::saved_poster(std::string_view id, std::uint32_t width) {
    QV_TRY(Bytes jpeg, posters_.load(id));
    return fit_poster_answer({.jpeg = std::move(jpeg)}, width);
}

Result<Picture> PosterMaker::decode_and_file_poster(const PosterRequest& request, const PosterFileKey& key,
                                                    std::uint32_t width) {
    const CacheGeneration now = posters_.generation();
    if (budget_exhausted_files_.with([&](const auto& files) { return files.contains(key); })) {
        return fail("no poster: this file ran out of its read budget earlier in this run");
    }
    if (posters_.has_marker(request.id, key)) return fail("no poster: this file gave none before");
    const CacheJob job{std::min(request.epoch.value_or(now), now), identify_film(request.source)};
    if (is_incomplete_download(key)) {
        log_line("[poster] {}: an incomplete download (holes in the file), not decoded",
                 name_for_log(key.source));
        remember_posterless_file(request.id, key, job);
        return fail("no poster: the file is still being downloaded");
    }

    Decoded decoded = decode_poster(request, poster_box(max_poster_width), limits_);
    if (!decoded.picture) {
        if (decoded.permanent) remember_posterless_file(request.id, key, job);
        if (decoded.out_of_budget) budget_exhausted_files_.with([&](auto& files) { files.insert(key); });
        return decoded.picture;
    }
    file_decoded_poster(request, decoded.picture->jpeg, job);
    return fit_poster_answer(*std::move(decoded.picture), width);
}

void PosterMaker::file_decoded_poster(const PosterRequest& request, ByteView jpeg, const CacheJob& job) {
    const auto image = decode_jpeg(jpeg);
    if (!image || !picture_has_detail(*image)) return;
    const auto stored = posters_.store(request.id, request.source, jpeg, PosterOrigin::decoded, job);
    if (!stored) log_line("[poster] filing a decoded poster failed: {}", stored.error().message());
}

void PosterMaker::remember_posterless_file(std::string_view id, const PosterFileKey& key,
                                           const CacheJob& job) {
    const auto stored = posters_.store_marker(id, key, job);
    if (!stored)
        log_line("[poster] remembering a file without a poster failed: {}", stored.error().message());
}

}  // namespace qv::media
