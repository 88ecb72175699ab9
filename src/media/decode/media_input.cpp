#include "src/media/decode/media_input.h"

#include <cerrno>
#include <cmath>
#include <cstring>
#include <limits>
#include <new>
#include <numbers>
#include <utility>
#include <vector>

#include "base/numbers.h"
#include "platform/heap.h"
#include "src/media/decode/hls_opening.h"
#include "src/media/decode/hls_seeking.h"
#include "src/media/decode/keyframe_seeking.h"
#include "src/media/decode/local_playlist.h"
#include "src/media/decode/stream_io.h"
#include "src/media/media_source.h"

namespace qv::media {
namespace {

constexpr const char* network_protocols =
    "http,https,httpproxy,tcp,tls,udp,rtp,srt,rtmp,rtmps,mmsh,mmst,ftp,sftp,crypto,data";
constexpr const char* no_protocol = "none";

class Options {
public:
    explicit Options(const char* protocols) { set("protocol_whitelist", protocols); }
    ~Options() { libav().av_dict_free(&dictionary_); }
    Options(const Options&) = delete;
    Options& operator=(const Options&) = delete;

    void set(const char* name, const char* value) {
        if (libav().av_dict_set(&dictionary_, name, value, 0) < 0) throw std::bad_alloc();
    }
    AVDictionary** get() { return &dictionary_; }

private:
    AVDictionary* dictionary_ = nullptr;
};

}  // namespace

// The I/O context is ours and not the container's, so that the guard can read its byte count at any moment,
// also while FFmpeg takes apart a container that failed to open.
struct MediaInput::State {
    explicit State(std::shared_ptr<ReadGuard> read_guard) : guard(std::move(read_guard)) {
        keep_ffmpeg_from_mpv_log();
    }
    ~State() {
        close_input(&container);
        io = nullptr;
        libav().avio_closep(&network_io);
        platform::release_free_memory_soon();
    }
    State(const State&) = delete;
    State& operator=(const State&) = delete;

    Result<> open_stream(std::unique_ptr<InputStream> stream, const std::string& name);
    Result<> open_address(const std::string& address, const AddressRules& rules);
    Result<> open_container(const std::string& name, Options& options);
    void count_bytes() const {
        if (!io) return;
        std::int64_t total = io->bytes_read + bytes_of_closed_nested;
        for (const auto& nested_io : nested) total += nested_io->context()->bytes_read;
        guard->note_bytes_read(static_cast<std::uint64_t>(total));
    }
    void note_packet() const {
        count_bytes();
        guard->note_packet();
    }

    // FFmpeg's callbacks.
    static int interrupt_read(void* opaque);
    static int interrupt_wait(void* opaque);
    static int open_nested(AVFormatContext* context, AVIOContext** opened, const char* address, int flags,
                           AVDictionary** options);
    static int close_nested(AVFormatContext* context, AVIOContext* opened);

    std::shared_ptr<ReadGuard> guard;
    std::unique_ptr<StreamIo> stream_io;
    std::vector<std::unique_ptr<StreamIo>> nested;
    std::int64_t bytes_of_closed_nested = 0;
    bool nested_open_failed = false;
    AVIOContext* network_io = nullptr;
    AVIOContext* io = nullptr;  // one of the two; null for a format that does its own networking (RTSP)
    AVFormatContext* container = nullptr;
    AvPtr<AVPacket> packet = make_packet();
};

int MediaInput::State::interrupt_read(void* opaque) {
    const auto& state = *static_cast<State*>(opaque);
    state.count_bytes();
    return state.guard->should_stop() ? 1 : 0;
}

// A live playlist whose segments are refused would wait for new ones for as long as it likes.
int MediaInput::State::interrupt_wait(void* opaque) {
    return static_cast<State*>(opaque)->nested_open_failed ? 1 : interrupt_read(opaque);
}

int MediaInput::State::open_nested(AVFormatContext* context, AVIOContext** opened, const char* address,
                                   int flags, AVDictionary** /*options*/) {
    auto& state = *static_cast<State*>(context->opaque);
    const auto open = [&]() -> Result<std::unique_ptr<StreamIo>> {
        if ((flags & AVIO_FLAG_WRITE) != 0) return fail("not for writing");
        QV_TRY(auto stream, state.stream_io->stream().open_nested(address));
        return StreamIo::make(std::move(stream), {interrupt_read, &state});
    };
    auto nested_io = open();
    if (!nested_io) {
        state.nested_open_failed = true;
        return AVERROR(EPERM);
    }
    *opened = state.nested.emplace_back(*std::move(nested_io))->context();
    return 0;
}

int MediaInput::State::close_nested(AVFormatContext* context, AVIOContext* opened) {
    auto& state = *static_cast<State*>(context->opaque);
    if (opened) state.bytes_of_closed_nested += opened->bytes_read;
    std::erase_if(state.nested, [opened](const auto& nested_io) { return nested_io->context() == opened; });
    return 0;
}

Result<> MediaInput::State::open_container(const std::string& name, Options& options) {
    container = libav().avformat_alloc_context();
    if (!container) return fail("FFmpeg's context could not be made");
    container->pb = io;
    container->interrupt_callback = {interrupt_wait, this};
    if (stream_io) {
        container->opaque = this;
        container->io_open = open_nested;
        container->io_close2 = close_nested;
    }
    return check_av(open_input(&container, name.c_str(), nullptr, options.get()), "open");
}

Result<> MediaInput::State::open_stream(std::unique_ptr<InputStream> stream, const std::string& name) {
    QV_TRY(stream_io, StreamIo::make(std::move(stream), {interrupt_read, this}));
    io = stream_io->context();
    Options options(no_protocol);  // for the demuxers that go round io_open
    // Otherwise the HLS demuxer takes nested streams for HTTP connections of its own.
    options.set("http_persistent", "0");
    options.set("http_multiple", "0");
    options.set("pattern_type", "none");  // a picture's name is no pattern for further files
    return open_container(name, options);
}

Result<> MediaInput::State::open_address(const std::string& address, const AddressRules& rules) {
    const char* protocols = rules.protocols ? rules.protocols : network_protocols;
    const AVIOInterruptCB interrupt{interrupt_read, this};
    Options io_options(protocols);
    // No proxy that the environment names can reach the player's own server.
    if (classify_media_source(address) == MediaSourceKind::torrent) io_options.set("http_proxy", "");
    const int code =
        libav().avio_open2(&network_io, address.c_str(), AVIO_FLAG_READ, &interrupt, io_options.get());
    if (code != AVERROR_PROTOCOL_NOT_FOUND) QV_TRY(check_av(code, "open"));
    io = network_io;
    Options options(protocols);
    if (rules.formats) options.set("format_whitelist", rules.formats);
    return open_container(address, options);
}

MediaInput::MediaInput(std::unique_ptr<State> state) : state_(std::move(state)) {}
MediaInput::MediaInput(MediaInput&&) noexcept = default;
MediaInput& MediaInput::operator=(MediaInput&&) noexcept = default;
MediaInput::~MediaInput() = default;

AVFormatContext& MediaInput::context() const { return *state_->container; }

std::span<AVStream* const> MediaInput::streams() const { return {context().streams, context().nb_streams}; }

AVStream* MediaInput::best_stream(AVMediaType type) const {
    const int index = libav().av_find_best_stream(&context(), type, -1, -1, nullptr, 0);
    return index < 0 ? nullptr : context().streams[index];
}

double MediaInput::duration() const {
    return context().duration > 0 ? static_cast<double>(context().duration) / AV_TIME_BASE : 0;
}

double MediaInput::start_time() const {
    return context().start_time == AV_NOPTS_VALUE ? 0
                                                  : static_cast<double>(context().start_time) / AV_TIME_BASE;
}

double MediaInput::clock_start() const {
    // mpv does not look for where MP4 films begin.
    return std::string_view(context().iformat->name).starts_with("mov,mp4") ? 0 : start_time();
}

double MediaInput::read_clock_start() {
    if (!std::string_view(context().iformat->name).starts_with("matroska")) return clock_start();
    // mpv has a demuxer of its own here. It counts from the packet that is first in the file, and does not
    // put that of Opus before 0.
    const auto is_cover = [this](const AVPacket& packet) {
        return (streams()[packet.stream_index]->disposition & AV_DISPOSITION_ATTACHED_PIC) != 0;
    };
    const AVPacket* first = read_packet().value_or(nullptr);
    while (first && is_cover(*first)) first = read_packet().value_or(nullptr);  // FFmpeg puts them in front
    const auto time = first ? packet_time(*streams()[first->stream_index], *first) : std::nullopt;
    return std::fmax(time.value_or(start_time()), 0);
}

bool MediaInput::is_from_network() const { return state_->stream_io == nullptr; }

ReadGuard& MediaInput::guard() const { return *state_->guard; }

Result<> MediaInput::probe_streams() {
    if (const int code = libav().avformat_find_stream_info(&context(), nullptr); code < 0) {
        return fail(av_error(code));
    }
    state_->note_packet();
    return {};
}

Result<> MediaInput::seek(double time, SeekTo target) {
    keep_ffmpeg_from_mpv_log();  // another thread may have opened the film
    // Some containers refuse a time before their first packet. That one lies before 0 only in MPEG-TS films
    // whose clock starts anew.
    if (start_time() >= 0) time = std::fmax(time, 0);
    if (state_->io) state_->io->error = 0;
    const std::string_view format = context().iformat->name;
    // The demuxer of still pictures expects to open its file anew, and refuses every time but 0.
    if (state_->io && format == "image2") {
        libav().avio_seek(state_->io, 0, SEEK_SET);
        time = 0;
    }
    constexpr auto earliest = std::numeric_limits<std::int64_t>::min();
    const auto timestamp = to_integer<std::int64_t>(time * AV_TIME_BASE);
    int code = 0;
    if (format == "mpegts" && target == SeekTo::keyframe)
        code = seek_keyframe(&context(), -1, timestamp, AVSEEK_FLAG_BACKWARD);
    else if (format == "hls" && is_from_network())  // a list on disk may not be opened by address
        code = seek_frame(&context(), -1, timestamp, AVSEEK_FLAG_BACKWARD);
    else
        code = libav().avformat_seek_file(&context(), -1, earliest, timestamp, timestamp, 0);
    return check_av(code, "seek");
}

Result<const AVPacket*> MediaInput::read_packet() {
    keep_ffmpeg_from_mpv_log();
    AVPacket* packet = state_->packet.get();
    libav().av_packet_unref(packet);
    const int code = read_frame(&context(), packet);
    if (code == AVERROR_EOF) return nullptr;
    if (code < 0) return fail(av_error(code));
    state_->note_packet();
    return packet;
}

Result<> MediaInput::check_reads() const {
    const int code = state_->io ? state_->io->error : 0;
    return code == AVERROR_EXIT ? Result<>() : check_av(code, "read");
}

Result<MediaInput> open_media_header(const std::string& source, std::shared_ptr<ReadGuard> guard,
                                     const AddressRules& rules) {
    QV_TRY(with_context(init_media_libraries(), "open"));
    if (source.contains('\0')) QV_TRY(check_av(AVERROR_INVALIDDATA, "open"));
    auto state = std::make_unique<MediaInput::State>(std::move(guard));
    const auto path = path_of_source(source);
    if (!path) {
        QV_TRY(state->open_address(source, rules));
        return MediaInput(std::move(state));
    }
    auto file = open_file_or_playlist(*path);
    if (!file) {
        const int system_code = file.error().system_code();
        return fail(
            av_error(system_code != 0 ? AVERROR(system_code) : AVERROR_INVALIDDATA).with_context("open"));
    }
    QV_TRY(state->open_stream(*std::move(file), "file:" + path->native()));
    return MediaInput(std::move(state));
}

Result<MediaInput> open_media_input(const std::string& source, std::shared_ptr<ReadGuard> guard,
                                    const AddressRules& rules) {
    QV_TRY(auto input, open_media_header(source, std::move(guard), rules));
    QV_TRY(with_context(input.probe_streams(), "open"));
    return input;
}

Result<MediaInput> open_media_input(std::unique_ptr<InputStream> stream, const std::string& name,
                                    std::shared_ptr<ReadGuard> guard) {
    QV_TRY(with_context(init_media_libraries(), "open"));
    auto state = std::make_unique<MediaInput::State>(std::move(guard));
    QV_TRY(state->open_stream(std::move(stream), name));
    MediaInput input(std::move(state));
    QV_TRY(with_context(input.probe_streams(), "probe"));
    return input;
}

std::optional<double> stream_time(const AVStream& stream, std::int64_t timestamp) {
    if (timestamp == AV_NOPTS_VALUE) return std::nullopt;
    return static_cast<double>(timestamp) * av_q2d(stream.time_base);
}

double stream_start_time(const AVStream& stream) {
    return stream_time(stream, stream.start_time).value_or(0);
}

std::optional<std::array<std::int32_t, 9>> display_matrix(const AVStream& stream) {
    std::array<std::int32_t, 9> matrix{};
    std::size_t size = 0;
    const std::uint8_t* data = libav().av_stream_get_side_data(&stream, AV_PKT_DATA_DISPLAYMATRIX, &size);
    if (!data || size < sizeof(matrix)) return std::nullopt;
    std::memcpy(matrix.data(), data, sizeof(matrix));
    return matrix;
}

std::optional<double> packet_time(const AVStream& stream, const AVPacket& packet) {
    return stream_time(stream, packet.pts != AV_NOPTS_VALUE ? packet.pts : packet.dts);
}

int quarter_turns(const AVStream& stream) {
    const auto found = display_matrix(stream);
    if (!found) return 0;
    const auto& matrix = *found;
    const double x_scale = std::hypot(matrix[0], matrix[3]);
    const double y_scale = std::hypot(matrix[1], matrix[4]);
    if (x_scale == 0 || y_scale == 0) return 0;
    const double angle = std::atan2(matrix[1] / y_scale, matrix[0] / x_scale);
    return (round_to_integer<int>(angle / (std::numbers::pi / 2)) + 4) % 4;
}

Result<AvPtr<AVCodecContext>> open_decoder(const AVStream& stream, int threads, std::string parameters_step) {
    AvPtr<AVCodecContext> decoder(libav().avcodec_alloc_context3(nullptr));
    const int copied =
        decoder ? libav().avcodec_parameters_to_context(decoder.get(), stream.codecpar) : AVERROR(ENOMEM);
    QV_TRY(check_av(copied, std::move(parameters_step)));
    decoder->thread_count = threads;
    decoder->thread_type = FF_THREAD_FRAME;
    const AVCodec* codec = libav().avcodec_find_decoder(decoder->codec_id);
    QV_TRY(check_av(codec ? libav().avcodec_open2(decoder.get(), codec, nullptr) : AVERROR_DECODER_NOT_FOUND,
                    "decoder"));
    return decoder;
}

}  // namespace qv::media
