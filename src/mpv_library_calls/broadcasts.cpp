// A radio station or television channel goes on when its server has been away for a moment, as for a restart.
// mpv takes that for its end. (Of live HLS, src/windows/mpv/ffmpeg_calls.cpp does the same.)
//
// A link may be one if nobody knows its length, its server allows no seeking, and it is MPEG-TS or has the
// headers of radio stations. Films and songs are sent like this, too. But of those the server sends the
// beginning once more, and then the link has ended.
#include "src/mpv_library_calls/broadcasts.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "platform/clock.h"
#include "platform/locked.h"
#include "src/mpv_library_calls/library_function.h"

namespace {

using namespace std::chrono_literals;
using namespace qv;

constexpr auto patience = 20s;
constexpr auto shortest_broadcast = 3s;      // else a server that hangs up each time is asked without end
constexpr std::size_t compared_size = 4096;  // the tables at the beginning of MPEG-TS are always the same

struct Broadcast {
    AVIOInterruptCB mpvs_stop;
    platform::Deadline limit = platform::Deadline::never();
    platform::Clock::time_point connected = platform::Clock::now();
    std::string beginning;
    bool has_ended = false;
};
platform::Locked<std::map<AVIOContext*, std::unique_ptr<Broadcast>>>& broadcasts() {
    static auto& links = *new platform::Locked<std::map<AVIOContext*, std::unique_ptr<Broadcast>>>;
    return links;
}

int read(AVIOContext* link, unsigned char* buffer, int size) {
    static const auto read = library_function<decltype(::avio_read_partial)>("avio_read_partial");
    return read(link, buffer, size);
}

int must_stop(void* waiting) {
    const auto& broadcast = *static_cast<const Broadcast*>(waiting);
    return broadcast.limit.passed() || broadcast.mpvs_stop.callback(broadcast.mpvs_stop.opaque) ? 1 : 0;
}

bool has_station_headers(AVIOContext* link) {
    static const auto get = library_function<decltype(::av_opt_get)>("av_opt_get");
    static const auto free = library_function<decltype(::av_free)>("av_free");
    std::uint8_t* headers = nullptr;
    get(link, "icy_metadata_headers", AV_OPT_SEARCH_CHILDREN, &headers);
    const bool has_some = headers && *headers != 0;
    free(headers);
    return has_some;
}

// Ogg begins with a random number, so nobody could tell a song that begins anew.
bool may_be_broadcast(AVIOContext* link, std::string_view beginning) {
    return beginning.starts_with('G') || (has_station_headers(link) && !beginning.starts_with("OggS"));
}

// Has FFmpeg wait for a server that does not answer, or has yet to find the station again. False if it is
// none for HTTP.
bool set_patience(AVIOContext* link) {
    static const auto set = library_function<decltype(::av_opt_set)>("av_opt_set");
    return set(link, "reconnect_on_network_error", "1", AV_OPT_SEARCH_CHILDREN) >= 0 &&
           set(link, "reconnect_on_http_error", "404,5xx", AV_OPT_SEARCH_CHILDREN) >= 0;
}

bool connect_anew(AVIOContext* link, Broadcast& broadcast) {
    // The look-up of the server's name can't be interrupted, so it must not begin when mpv has left the link.
    const auto connects = [&] {
        return !must_stop(&broadcast) && link->seek(link->opaque, 0, SEEK_SET) == 0;
    };
    if (!connects() && !connects()) return false;  // FFmpeg gives up after 11 s
    broadcast.connected = platform::Clock::now();
    link->eof_reached = link->error = 0;
    return true;
}

// Whether the server sends something else than what it began with last. That is then to be read next.
bool sends_more(AVIOContext* link, std::string_view last_beginning) {
    link->buf_ptr = link->buf_end = link->buffer;
    for (std::size_t size = 0; size < last_beginning.size();) {
        const int count =
            link->read_packet(link->opaque, link->buf_end, static_cast<int>(last_beginning.size() - size));
        if (count <= 0) return false;
        link->buf_end += count;
        size += count;
        if (std::memcmp(link->buffer, last_beginning.data(), size) != 0) return true;
    }
    return false;
}

}  // namespace

extern "C" int avio_open2(AVIOContext** link, const char* address, int flags, const AVIOInterruptCB* stop,
                          AVDictionary** options) {
    static const auto open = library_function<decltype(::avio_open2)>("avio_open2");
    if (!stop) return open(link, address, flags, stop, options);  // mpv records what plays
    auto broadcast = std::make_unique<Broadcast>(*stop);
    const AVIOInterruptCB own_stop{must_stop, broadcast.get()};
    const int code = open(link, address, flags, &own_stop, options);
    if (code >= 0) broadcasts().with([&](auto& links) { links[*link] = std::move(broadcast); });
    return code;
}

namespace qv {

int read_link(AVIOContext* link, unsigned char* buffer, int size) {
    Broadcast& broadcast = *broadcasts().with([&](auto& links) { return links.at(link).get(); });
    if (broadcast.has_ended) return AVERROR_EOF;  // first, as the server may tell the length the second time
    if (link->seekable != 0 || link->seek(link->opaque, 0, AVSEEK_SIZE) >= 0) return read(link, buffer, size);
    const int count = read(link, buffer, size);
    std::string& beginning = broadcast.beginning;
    if (count > 0) {
        const auto missing = std::min<std::size_t>(count, compared_size - beginning.size());
        beginning.append(reinterpret_cast<const char*>(buffer), missing);
        return count;
    }
    const bool is_short = platform::Clock::now() - broadcast.connected < shortest_broadcast;
    if (is_short || !may_be_broadcast(link, beginning) || !set_patience(link)) return count;
    broadcast.limit = patience;
    broadcast.has_ended = !connect_anew(link, broadcast) || !sends_more(link, beginning);
    broadcast.limit = platform::Deadline::never();
    beginning.clear();
    return read_link(link, buffer, size);
}

int close_link(AVIOContext* link) {
    static const auto close = library_function<decltype(::avio_close)>("avio_close");
    // Until it is closed FFmpeg may ask whether to stop; after that another link may have its address.
    const auto broadcast = broadcasts().with([&](auto& links) { return links.extract(link); });
    return close(link);
}

}  // namespace qv
