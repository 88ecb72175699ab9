#include "src/windows/preview/preview_selftest.h"

#include <fmt/core.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <thread>
#include <utility>
#include <vector>

#include "base/text.h"
#include "platform/files.h"
#include "platform/machine.h"
#include "platform/paths.h"
#include "platform/retry.h"
#include "src/windows/preview/cost_meter.h"
#include "src/windows/preview/frame_dump.h"
#include "src/windows/preview/preview_core.h"
#include "src/windows/preview/preview_log.h"
#include "src/windows/render/render_thread.h"

namespace qv::windows {

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using platform::Clock;
using platform::log_line;
using std::this_thread::sleep_for;

constexpr std::array fractions{0.1371, 0.5129, 0.8713, 0.0457, 0.6642, 0.3018,
                               0.9471, 0.4236, 0.7754, 0.2189, 0.5893, 0.0911};
constexpr auto timeout = 20s;
constexpr auto between_hovers = 120ms;
constexpr std::size_t dumped_hovers = 3;
constexpr int read_backs = 9;
constexpr double mebibyte = 1 << 20;

class Arguments {
public:
    explicit Arguments(std::span<const std::string> arguments) {
        for (const std::string& argument : arguments)
            (argument.starts_with("--") ? options_ : paths_).push_back(argument);
    }

    const std::vector<std::string>& paths() const { return paths_; }
    bool has(std::string_view flag) const { return std::ranges::find(options_, flag) != options_.end(); }
    std::optional<std::string> text(std::string_view prefix) const {
        for (const std::string& option : options_) {
            if (option.starts_with(prefix)) return option.substr(prefix.size());
        }
        return std::nullopt;
    }
    std::uint32_t count(std::string_view prefix, std::uint32_t otherwise = 0) const {
        return parse_number<std::uint32_t>(text(prefix).value_or("")).value_or(otherwise);
    }
    double number(std::string_view prefix, double otherwise) const {
        return parse_decimal(text(prefix).value_or("")).value_or(otherwise);
    }

private:
    std::vector<std::string> options_;
    std::vector<std::string> paths_;
};

struct Times {
    std::vector<double> ms;

    double median() const { return median_of(ms).value_or(0); }
    double worst() const { return ms.empty() ? 0 : std::ranges::max(ms); }
    double best() const { return ms.empty() ? 0 : std::ranges::min(ms); }
    std::string summary() const {
        return fmt::format("median {:.1f} ms, worst {:.1f} ms, best {:.1f} ms over {} hovers", median(),
                           worst(), best(), ms.size());
    }
};

double ms_since(Clock::time_point then) { return in_ms(Clock::now() - then); }

// -1 when unknown. The graphics card's memory always is: it shows as -1, and its growth as +0, since the
// lines have a fixed form wherever the test runs.
double private_mib() {
    const auto bytes = platform::private_memory();
    return bytes ? static_cast<double>(*bytes) / mebibyte : -1;
}

std::string growth_text(double mib) {
    return fmt::format("private {:+.0f} MiB, GPU local +0 MiB, GPU non-local +0 MiB", mib);
}

std::string decoder_of(const PreviewCore& core) { return core.mpv().text("hwdec-current").value_or(""); }

double hover_ms(PreviewCore& core, double position) {
    const auto frame = core.frame_at(position, timeout);
    return frame ? frame->timing.frame_ms : -1;
}

struct Setup {
    const Arguments& arguments;
    media::MediaServices& media;
    std::shared_ptr<const LibMpv> lib;
    PreviewCoreOptions options;
    std::string adapter;
    PreviewCoreLinks links;
};

class FileTest {
public:
    FileTest(const Setup& setup, std::size_t index, std::string path)
        : setup_(setup), arguments_(setup.arguments), index_(index), path_(std::move(path)) {}

    bool run() {
        fmt::print("== {}  (hwdec {}, width {}, playback {}, shared device {}, adapter 0: {})\n",
                   is_valid_utf8(path_) ? path_ : "", setup_.options.hwdec, setup_.options.width,
                   arguments_.has("--playback"), arguments_.has("--shared"), setup_.adapter);
        if (arguments_.has("--playback")) start_playback();
        const double base = private_mib();
        if (!open_core()) return false;
        sleep_for(500ms);
        const double opened = private_mib();
        if (arguments_.has("--tune")) tune();
        hover();
        const double hovered = private_mib();
        fmt::print(
            "   memory, preview core added: after its first frame {}; after the hovers {:+.0f} / +0 / +0\n",
            growth_text(opened - base), hovered - base);
        burst();
        if (const auto count = arguments_.count("--sessions=")) open_more_cores(count, hovered);
        if (playback_ && arguments_.has("--readback")) read_back();
        close_core(base);
        if (arguments_.has("--before") && duration_ > 0) compare_with_thumbnails();
        playback_.reset();
        if (const auto count = arguments_.count("--cycles=")) cycle(count);
        return passed_;
    }

private:
    Result<std::unique_ptr<PreviewCore>> start(const PreviewCoreOptions& options) const {
        return PreviewCore::start(setup_.lib, path_, options, setup_.links);
    }
    double position(std::size_t index) const { return fractions[index % fractions.size()] * duration_; }
    std::uint64_t played_frames() const { return playback_ ? playback_->renderer().status().published : 0; }
    std::int64_t dropped_frames() const {
        return playback_ ? sample_playback_drops(playback_->mpv()).dropped : 0;
    }

    void start_playback() {
        const double before = private_mib();
        PreviewCoreOptions options = setup_.options;
        options.hwdec = "auto-safe";
        options.playback = platform::Size{3840, 2160};
        if (auto core = start(options)) {
            playback_ = *std::move(core);
            const auto first = playback_->wait_for_first_frame(timeout);
            sleep_for(4s);
            fmt::print("   playback stand-in: first frame {:.0f} ms, decoder '{}', {} frames in 4 s\n",
                       first ? in_ms(*first) : -1, decoder_of(*playback_), played_frames());
        } else {
            log_line("   playback stand-in: {}", core.error().message());
            passed_ = false;
        }
        fmt::print(
            "   memory with playback alone: private {:.0f} MiB, GPU local -1 MiB, GPU non-local -1 MiB "
            "(before: {:.0f} / -1 / -1)\n",
            private_mib(), before);
    }

    bool open_core() {
        PreviewCoreOptions options = setup_.options;
        options.judge_decoder = arguments_.has("--tune");
        const auto began = Clock::now();
        auto core = start(options);
        const double start_ms = ms_since(began);
        if (!core) {
            log_line("   preview core: {}", core.error().message());
            return false;
        }
        core_ = *std::move(core);
        const auto first = core_->wait_for_first_frame(timeout);
        if (!first) {
            log_line("   preview core: no first frame ({})", core_->failed() ? first.error().message() : "");
            return false;
        }
        const Mpv& mpv = core_->mpv();
        duration_ = mpv.number("duration");
        fmt::print(
            "   preview core start: mpv_create+initialize {:.1f} ms, render context {:.1f} ms, open() {:.1f} "
            "ms, "
            "first frame at {:.1f} ms; decoder '{}', {} {}, duration {:.1f} s\n",
            in_ms(core_->init_time()), in_ms(core_->render_context_time()), start_ms, in_ms(*first),
            decoder_of(*core_), mpv.text("video-format").value_or(""),
            mpv.text("video-params/pixelformat").value_or(""), duration_);
        return true;
    }

    void tune() {
        const double first = hover_ms(*core_, duration_ / 2);
        const auto began = Clock::now();
        const auto verdict = [&] { return core_->judgement().verdict; };
        platform::poll_until(timeout, 10ms, [&] { return verdict() != DecoderVerdict::undecided; });
        const double waited = ms_since(began);
        sleep_for(400ms);
        const char* unless_hardware =
            verdict() == DecoderVerdict::software ? "software" : "none (hardware was not in use)";
        fmt::print("   decoder timing: first hover {:.1f} ms, then {:.0f} ms to a verdict: {}\n", first,
                   waited, verdict() == DecoderVerdict::hardware ? "hardware" : unless_hardware);
    }

    void hover() {
        const auto began = Clock::now();
        const std::uint64_t played = played_frames();
        dropped_before_ = dropped_frames();
        Times frames;
        Times seeks;
        for (std::size_t i = 0; i < fractions.size(); ++i) {
            if (const auto frame = core_->frame_at(position(i), timeout)) {
                report_hover(i, *frame);
                frames.ms.push_back(frame->timing.frame_ms);
                seeks.ms.push_back(frame->timing.seek_ms);
            } else {
                fmt::print("   hover {:7.3f}: {}\n", position(i), frame.error().message());
                passed_ = false;
            }
            sleep_for(between_hovers);
        }
        fmt::print("   AFTER  exact frame: {} (seek+decode median {:.1f}, worst {:.1f})\n", frames.summary(),
                   seeks.median(), seeks.worst());
        if (!playback_) return;
        fmt::print(
            "   playback stand-in during the hovers: {:.1f} frames/s, {} frames dropped, decoder '{}'\n",
            static_cast<double>(played_frames() - played) / in_seconds(Clock::now() - began),
            dropped_frames() - dropped_before_, decoder_of(*playback_));
    }

    void report_hover(std::size_t number, const ExactFrame& frame) const {
        const platform::Picture& picture = *frame.picture;
        fmt::print("   hover {:7.3f}: {:7.1f} ms (seek+decode {:6.1f}) frame {:.3f} {}x{} {} decoder '{}'\n",
                   position(number), frame.timing.frame_ms, frame.timing.seek_ms, frame.time,
                   picture.size.width, picture.size.height,
                   picture.format == platform::PixelFormat::rgb10a2 ? "PQ" : "SDR", frame.decoder);
        if (number >= dumped_hovers) return;
        const char* decoder = setup_.options.hwdec == "no" ? "sw" : "hw";
        dump_frame(fs::path(arguments_.paths().front()) /
                       fmt::format("f{}-{}-{:.2f}.png", index_, decoder, position(number)),
                   picture);
    }

    void burst() {
        const auto began = Clock::now();
        for (const double fraction : {0.2, 0.25, 0.3, 0.35, 0.4}) {
            core_->request_frame(fraction * duration_);
            sleep_for(15ms);
        }
        if (const auto frame = core_->frame_at(0.45 * duration_, timeout)) {
            fmt::print(
                "   six hovers 15 ms apart: the last answered {:.1f} ms after the first was asked (frame "
                "{:.3f})\n",
                ms_since(began), frame->time);
        } else {
            fmt::print("   six hovers 15 ms apart: {}\n", frame.error().message());
            passed_ = false;
        }
    }

    void open_more_cores(std::size_t count, double base) const {
        std::vector<std::unique_ptr<PreviewCore>> cores;
        for (std::size_t i = 0; i < count; ++i) {
            const std::size_t number = i + (playback_ ? 3 : 2);
            auto started = start(setup_.options);
            if (!started) {
                fmt::print("   session {:2}: {}\n", number, started.error().message());
                break;
            }
            PreviewCore& core = *cores.emplace_back(*std::move(started));
            const bool loaded = core.wait_for_first_frame(timeout).has_value();
            const double ms = hover_ms(core, position(i));
            fmt::print("   session {:2}: loaded {}, decoder '{}', hover {:.1f} ms\n", number, loaded,
                       decoder_of(core), ms);
        }
        fmt::print("   memory with {} more cores: {}\n", cores.size(), growth_text(private_mib() - base));
        if (!playback_) return;
        fmt::print("   playback stand-in's decoder now: '{}', {} frames dropped since the hovers began\n",
                   decoder_of(*playback_), dropped_frames() - dropped_before_);
    }

    void read_back() const {
        std::optional<double> first;
        Times later;
        platform::Picture last;
        for (int i = 0; i < read_backs; ++i) {
            sleep_for(60ms);
            const auto began = Clock::now();
            auto picture = playback_->renderer().read_back();
            if (!picture) {
                fmt::print("   read-back: {}\n", picture.error().message());
                continue;
            }
            if (first) {
                later.ms.push_back(ms_since(began));
            } else {
                first = ms_since(began);
            }
            last = *std::move(picture);
        }
        fmt::print(
            "   read-back of the 3840x2160 frame ({:.1f} MiB, {}, CopyResource to staging + Map + copy): "
            "median "
            "{:.2f} ms, worst {:.2f} ms over {} (the first, with the staging texture made: {:.2f} ms)\n",
            static_cast<double>(last.pixels.size()) / mebibyte,
            last.format == platform::PixelFormat::rgb10a2 ? "R10G10B10A2" : "R8G8B8A8", later.median(),
            later.worst(), later.ms.size(), first.value_or(-1));
    }

    void close_core(double base) {
        const auto began = Clock::now();
        core_.reset();
        const double ms = ms_since(began);
        sleep_for(700ms);
        fmt::print("   preview core closed in {:.1f} ms; left behind: {}\n", ms,
                   growth_text(private_mib() - base));
    }

    void make_storyboard(media::Storyboard& storyboard) const {
        const auto began = Clock::now();
        const auto started = storyboard.start(storyboard.request(path_), duration_);
        const std::size_t cells =
            media::storyboard_cell_count(duration_, media::storyboard_spacing(duration_));
        if (started)
            platform::poll_until(began + 900s, 50ms, [&] { return storyboard.cells_made() >= cells; });
        fmt::print("   before: the storyboard's {}/{} cells took {:.1f} s\n", storyboard.cells_made(), cells,
                   in_seconds(Clock::now() - began));
    }

    void compare_with_thumbnails() const {
        media::Storyboard& storyboard = setup_.media.storyboard();
        setup_.media.forget_cached_thumbs_and_fingerprints(path_);
        make_storyboard(storyboard);
        Times times;
        for (std::size_t i = 0; i < fractions.size(); ++i) {
            const auto began = Clock::now();
            if (const auto image = storyboard.get_thumb_image(storyboard.request(path_), position(i),
                                                              media::Precision::exact)) {
                times.ms.push_back(ms_since(began));
                fmt::print("   before {:7.3f}: {:7.1f} ms frame {:.3f}\n", position(i), times.ms.back(),
                           image->time);
            } else {
                fmt::print("   before {:7.3f}: {}\n", position(i), image.error().message());
            }
            sleep_for(between_hovers);
        }
        fmt::print("   BEFORE exact frame (thumbs, software, to a JPEG): {}\n", times.summary());
        storyboard.stop(path_);
        setup_.media.forget_cached_thumbs_and_fingerprints(path_);
    }

    void cycle(std::size_t count) const {
        const double base = private_mib();
        Times first_frames;
        std::string memory;
        for (std::size_t i = 0; i < count; ++i) {
            auto core = start(setup_.options);
            if (!core) break;
            if (const auto first = (*core)->wait_for_first_frame(timeout))
                first_frames.ms.push_back(in_ms(*first));
            hover_ms(**core, position(i));
            core->reset();
            sleep_for(300ms);
            memory += fmt::format("{}{:+.0f}/+0/+0", memory.empty() ? "" : " ", private_mib() - base);
        }
        fmt::print(
            "   {} open-hover-close cycles: first frame median {:.1f} ms, worst {:.1f}, best {:.1f}; "
            "private/GPU "
            "local/GPU non-local after each, MiB: {}\n",
            count, first_frames.median(), first_frames.worst(), first_frames.best(), memory);
    }

    const Setup& setup_;
    const Arguments& arguments_;
    const std::size_t index_;
    const std::string path_;
    std::unique_ptr<PreviewCore> playback_;
    std::unique_ptr<PreviewCore> core_;
    double duration_ = 0;
    std::int64_t dropped_before_ = 0;
    bool passed_ = true;
};

Result<Setup> make_setup(const fs::path& libmpv, media::MediaServices& media, const Arguments& arguments) {
    const LayerTarget usual;
    Setup setup{.arguments = arguments, .media = media, .adapter = "in memory"};
    PreviewCoreOptions& options = setup.options;
    options.hwdec = arguments.text("--hwdec=").value_or("auto-safe");
    options.width = arguments.count("--width=", 480);
    options.display = {arguments.text("--display=") == "hdr" ? LayerKind::hdr10 : LayerKind::sdr,
                       arguments.number("--white=", usual.sdr_white),
                       arguments.number("--peak=", usual.peak)};
    options.in_memory = !wants_device();
    if (!options.in_memory) {
        QV_TRY(auto device, platform::GraphicsDevice::create());
        setup.adapter = device->name();
        if (arguments.has("--shared")) options.device = std::move(device);
    }
    fmt::print("adapter 0: {} (dedicated -1 MiB, shared -1 MiB{}, vendor 0000)\n", setup.adapter,
               platform::SwapChain::prefers_memory() ? ", software" : "");
    fmt::print("display {} (DXGI says None)\n", display_text(options.display));
    QV_TRY(setup.lib, load_libmpv(libmpv));
    if (const auto adapter = arguments.count("--adapter="))
        return fail(fmt::format("there is no adapter {}", adapter));
    return setup;
}

}  // namespace

int run_preview_selftest(const fs::path& libmpv, media::MediaServices& media,
                         std::span<const std::string> arguments) {
    const Arguments given(arguments);
    if (given.paths().empty()) {
        log_line(
            "usage: quorvane --preview-selftest OUT_DIR [--hwdec=V] [--width=N] [--playback] [--shared] "
            "[--sessions=N] [--readback] [--before] [--cycles=N] [--tune] [--adapter=N] [--display=hdr|sdr] "
            "[--white=N] [--peak=N] FILE…");
        return 2;
    }
    static_cast<void>(platform::create_folders(given.paths().front()));  // measuring needs no pictures
    const auto setup = make_setup(libmpv, media, given);
    if (!setup) {
        log_line("{}", setup.error().message());
        return 1;
    }
    bool passed = true;
    for (std::size_t i = 1; i < given.paths().size(); ++i) {
        passed = FileTest(*setup, i - 1, platform::absolute_path(given.paths()[i])).run() && passed;
    }
    return passed ? 0 : 1;
}

}  // namespace qv::windows
