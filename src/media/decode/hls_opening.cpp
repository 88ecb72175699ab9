#include "src/media/decode/hls_opening.h"

#include <fmt/core.h>

#include <string_view>
#include <utility>

#include "platform/library.h"

namespace qv::media {

namespace {

thread_local const AVFormatContext* opening = nullptr;

constexpr AVInputFormat nothing_to_read = [] {
    AVInputFormat format{};
    format.name = "nothing";
    format.extensions = "ALL";  // FFmpeg compares them with the segments' names when it loads a list anew
    format.read_packet = [](AVFormatContext*, AVPacket*) { return AVERROR_EOF; };
    return format;
}();

using SetDefaults = decltype(::av_opt_set_defaults);

SetDefaults* find_set_defaults(unsigned major_version) {
    const auto library = platform::Library::load(fmt::format("libavutil.so.{}", major_version));
    return library ? library->function<SetDefaults>("av_opt_set_defaults").value_or(nullptr) : nullptr;
}

// An own libmpv may have brought another version of FFmpeg along.
SetDefaults* set_defaults_for(const AVClass& type) {
    static SetDefaults* const usual = find_set_defaults(LIBAVUTIL_VERSION_MAJOR);
    const unsigned major_version = AV_VERSION_MAJOR(static_cast<unsigned>(type.version));
    SetDefaults* other = nullptr;
    if (major_version != LIBAVUTIL_VERSION_MAJOR) other = find_set_defaults(major_version);
    return other ? other : usual;
}

}  // namespace

int open_input(AVFormatContext** context, const char* address, const AVInputFormat* format,
               AVDictionary** options) {
    const auto* const outer = std::exchange(opening, *context);
    const int code = libav().avformat_open_input(context, address, format, options);
    opening = outer;
    return code;
}

}  // namespace qv::media

extern "C" void av_opt_set_defaults(void* object) {
    using namespace qv::media;
    const AVClass& type = **static_cast<const AVClass**>(object);
    set_defaults_for(type)(object);
    if (opening && opening->iformat && std::string_view(opening->iformat->name) == "hls" &&
        &type == opening->av_class)
        static_cast<AVFormatContext*>(object)->iformat = &nothing_to_read;
}
