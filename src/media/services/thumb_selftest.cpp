#include "src/media/services/thumb_selftest.h"

#include <fmt/core.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <numeric>
#include <thread>
#include <utility>

#include "platform/files.h"
#include "platform/log.h"
#include "platform/retry.h"
#include "src/media/color/pq_words.h"
#include "src/media/decode/frame_source.h"
#include "src/media/probes/crop_detection.h"
#include "src/media/probes/media_tags.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using platform::log_line;
using platform::now_ms;

template <class T>
struct Timed {
    T result;
    double ms;
};

template <class Work>
auto timed(Work work) -> Timed<decltype(work())> {
    const double began = now_ms();
    auto result = work();
    return {std::move(result), now_ms() - began};
}

template <class T>
std::string error_or(const Result<T>& result, const std::string& otherwise) {
    return result ? otherwise : result.error().message();
}

std::size_t jpeg_bytes(const Result<Picture>& picture) { return picture ? picture->jpeg.size() : 0; }

struct Sizes {
    std::size_t count = 0, total = 0, min = 0, max = 0;

    double average() const {
        return static_cast<double>(total) / static_cast<double>(std::max<std::size_t>(count, 1));
    }
};

Sizes sizes_of(const ThumbFile& board, Bytes FramePictures::*picture) {
    Sizes sizes;
    for (const auto& [index, cell] : board.cells) {
        const std::size_t size = (cell.*picture).size();
        if (size == 0) continue;
        sizes.min = sizes.count++ == 0 ? size : std::min(sizes.min, size);
        sizes.max = std::max(sizes.max, size);
        sizes.total += size;
    }
    return sizes;
}

class FilmTest {
public:
    // `prefix` begins the paths of its pictures.
    FilmTest(MediaServices& media, std::string path, double duration, std::string prefix)
        : media_(media), path_(std::move(path)), duration_(duration), prefix_(std::move(prefix)) {}

    bool run() {
        describe_film();
        make_storyboard();
        for (const double share : {0.1, 0.5, 0.9, 0.1371, 0.5129, 0.8713})
            compare_grid_and_exact(share * duration_);
        try_pq_layers();
        reopen();
        try_probes();
        return passed_;
    }

private:
    Timed<Result<Picture>> hover(double position, Precision precision) {
        return timed(
            [&] { return storyboard_.get_thumb_image(storyboard_.request(path_), position, precision); });
    }

    void start() {
        const auto started = storyboard_.start(storyboard_.request(path_), duration_);
        if (!started) log_line("   storyboard: {}", started.error().message());
    }

    void write_picture(std::string_view kind, double position, const Picture& picture) const {
        const std::string file = fmt::format("{}-{}-{:.2f}.jpg", prefix_, kind, position);
        // The pictures are a courtesy and no part of the verdict.
        static_cast<void>(platform::replace_file(file, picture.jpeg, {.durable = false}));
    }

    void describe_film() const {
        constexpr std::array transfer_names{"none", "PQ", "HLG", "Dolby Vision"};
        const auto video = open_video_for_frames(path_);
        const ImageSize size = video ? video->picture_size() : ImageSize{};
        fmt::print("== {}\n   duration {:.2f} s, grid {:.3f} s x {} cells, thumb {}x{}, hdr {}\n", path_,
                   duration_, spacing_, cell_count_, size.width, size.height,
                   transfer_names[std::to_underlying(video ? video->transfer() : TransferKind::sdr)]);
        fmt::print("   cache file {}\n", file_ ? file_->native() : "none");
    }

    std::string hover_after(std::chrono::milliseconds pause, double share) {
        std::this_thread::sleep_for(pause);
        const auto [picture, ms] = hover(share * duration_, Precision::grid);
        if (!picture) return "error " + picture.error().message();
        return fmt::format("{:.1f} ms ({} B)", ms, picture->jpeg.size());
    }

    void make_storyboard() {
        media_.forget_cached_thumbs_and_fingerprints(path_);
        storyboard_.stop("");
        const double began = now_ms();
        const platform::Deadline deadline = 600s;
        start();
        const std::string first = hover_after(150ms, 0.37);
        const std::string second = hover_after(300ms, 0.71);
        if (!platform::poll_until(deadline, 20ms, [&] { return storyboard_.cells_made() >= cell_count_; })) {
            log_line("   storyboard: timed out at {}/{}", storyboard_.cells_made(), cell_count_);
            passed_ = false;
        }
        const double ms = now_ms() - began;
        const bool saved =
            file_ && platform::poll_until(5s, 10ms, [&] { return platform::path_exists(*file_); });
        const std::uint64_t file_size =
            saved ? platform::file_info(*file_).value_or(platform::FileInfo()).size : 0;
        const Sizes sizes = sizes_of(storyboard_.snapshot(), &FramePictures::jpeg);
        fmt::print(
            "   storyboard: {} cells in {:.0f} ms ({:.1f} ms/cell, duty cycle included); JPEG avg {:.0f} B, "
            "min {} B, "
            "max {} B; cache file {} B\n",
            cell_count_, ms, ms / cell_count_, sizes.average(), sizes.min, sizes.max, file_size);
        fmt::print("   thumb_get grid while the storyboard ran: {}, {}\n", first, second);
    }

    void compare_grid_and_exact(double position) {
        const auto [grid, grid_ms] = hover(position, Precision::grid);
        const auto [exact, exact_ms] = hover(position, Precision::exact);
        if (!grid || !exact) {
            fmt::print("   pos {:.2f}: grid {} exact {}\n", position, error_or(grid, "none"),
                       error_or(exact, "none"));
            passed_ = false;
            return;
        }
        write_picture("grid", position, *grid);
        write_picture("exact", position, *exact);
        fmt::print("   pos {:7.2f}: grid cell {} ({:.2f} ms, {} B) | exact pts {:.3f} ({:.1f} ms, {} B)\n",
                   position, grid->time, grid_ms, grid->jpeg.size(), exact->time, exact_ms,
                   exact->jpeg.size());
    }

    void try_pq_layer(double position, Precision precision) {
        const auto layer = timed(
            [&] { return storyboard_.decode_thumb_cell(storyboard_.request(path_), position, precision); });
        if (!layer.result)
            return fmt::print("   pos {:.2f}: PQ {}\n", position, layer.result.error().message());
        const auto [packed, pack_ms] =
            timed([&] { return pack_pq_cell_words(layer.result->jpeg, {}, ChannelOrder::blue_first); });
        const bool exact = precision == Precision::exact;
        write_picture(exact ? "pq-exact" : "pq-grid", position, *layer.result);
        fmt::print("   pos {:7.2f}: PQ {} {:.3f} in {:.2f} ms, words {} in {:.2f} ms\n", position,
                   exact ? "exact" : "cell", layer.result->time, layer.ms,
                   packed ? fmt::format("{}x{}", packed->size.width, packed->size.height) : "none", pack_ms);
    }

    void try_pq_layers() {
        const Sizes sizes = sizes_of(storyboard_.snapshot(), &FramePictures::pq_jpeg);
        if (sizes.count == 0) return;
        fmt::print("   PQ cells: {} of {}, avg {:.0f} B, in memory {} B in all\n", sizes.count, cell_count_,
                   sizes.average(), sizes.total);
        for (const double share : {0.1, 0.5, 0.9}) {
            try_pq_layer(share * duration_, Precision::grid);
            try_pq_layer(share * duration_, Precision::exact);
        }
    }

    void reopen() {
        storyboard_.stop(path_);
        const auto [cells, load_ms] = timed([&] {
            start();
            return storyboard_.cells_made();
        });
        const auto [picture, hover_ms] = hover(0.5 * duration_, Precision::grid);
        fmt::print("   reopen: {} cells from disk in {:.1f} ms; first grid hover {:.2f} ms ({} B)\n", cells,
                   load_ms, hover_ms, jpeg_bytes(picture));
        storyboard_.stop(path_);
    }

    void try_probes() {
        const auto [poster, poster_ms] = timed([&] {
            return media_.poster_maker.capture_poster_frame({.source = path_, .position = 0.3 * duration_});
        });
        const auto [crop, crop_ms] = timed([&] { return detect_crop(path_); });
        fmt::print("   poster_frame {} in {:.1f} ms; crop_detect {} in {:.0f} ms; container_titles [{}]\n",
                   error_or(poster, fmt::format("{} B", jpeg_bytes(poster))), poster_ms,
                   error_or(crop, crop_text(crop.value_or(std::nullopt))), crop_ms,
                   read_container_title(path_).value_or("none"));
    }

    MediaServices& media_;
    Storyboard& storyboard_ = media_.storyboard();
    const std::string path_;
    const double duration_;
    const std::string prefix_;
    const double spacing_ = storyboard_spacing(duration_);
    const std::uint32_t cell_count_ = storyboard_cell_count(duration_, spacing_);
    const std::optional<fs::path> file_ = media_.thumbs.thumb_file_path(path_);
    bool passed_ = true;
};

Result<double> duration_of(const std::string& path) {
    QV_TRY(const auto input, open_media_input(path));
    return input.duration();
}

}  // namespace

int run_thumb_selftest(MediaServices& media, std::span<const std::string> arguments) {
    if (arguments.empty()) {
        log_line("usage: qvui --thumb-selftest OUT_DIR FILE…");
        return 2;
    }
    const fs::path folder = arguments.front();
    static_cast<void>(platform::create_folders(folder));  // without it there are no pictures, but a report
    bool passed = true;
    for (int number = 0; const std::string& file : arguments.subspan(1)) {
        const std::string path = platform::canonical_path(file).value_or(file);
        const std::string prefix = folder / fmt::format("f{}", number++);
        const auto duration = duration_of(path);
        if (!duration) log_line("{}: cannot open", path);
        passed = duration && FilmTest(media, path, *duration, prefix).run() && passed;
        std::fflush(stdout);
    }
    return passed ? 0 : 1;
}

}  // namespace qv::media
