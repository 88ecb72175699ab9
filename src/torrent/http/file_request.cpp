#include "src/torrent/http/file_request.h"

#include <algorithm>

#include "base/text.h"
#include "engine/torrent/torrent_state/torrent_handle.h"
#include "net/media_answer.h"
#include "net/on_pool.h"
#include "net/shared_file.h"
#include "platform/log.h"
#include "src/torrent/state/file_progress.h"

namespace qv::torrent {
namespace {

net::HttpAnswer unavailable(std::string_view step, const TorrentFileRequest& request, const Error& error) {
    platform::log_line("[torrent] {} {}/{} failed: {}", step, request.torrent, request.index,
                       error.root().text());  // the film's name stands around it
    return {.status = 503};
}

net::Task<Result<std::size_t>> read_into(engine::TorrentFileStream* stream, std::uint64_t end,
                                         std::span<std::uint8_t> buffer) {
    const std::size_t size = std::min<std::uint64_t>(buffer.size(), end - stream->position());
    if (size == 0) co_return 0;
    QV_CO_TRY(const Bytes bytes, co_await stream->read(size));
    std::ranges::copy(bytes, buffer.begin());
    co_return bytes.size();
}

net::Task<Result<net::HttpStream>> open_stream_body(TorrentPtr torrent, std::uint64_t index,
                                                    std::uint64_t first, std::uint64_t length) {
    QV_CO_TRY(auto opened, co_await torrent->open_torrent_file_stream(index));
    QV_CO_TRY(opened.seek(static_cast<std::int64_t>(first)));
    net::HttpStream body;
    body.length = length;
    body.read = [stream = std::move(opened), end = first + length](std::span<std::uint8_t> buffer) mutable {
        return read_into(&stream, end, buffer);
    };
    co_return body;
}

Result<net::SharedFile> open_on_disk(const std::filesystem::path& path) {
    QV_TRY(auto file, platform::File::open(path, platform::OpenFor::reading));
    return net::share_file(std::move(file));
}

}  // namespace

net::Task<net::HttpAnswer> serve_torrent_file_request(std::shared_ptr<OpenTorrents> torrents,
                                                      TorrentFileRequest request) {
    const auto selected = co_await torrents->select_file_and_resume(request.torrent, request.index);
    if (!selected) co_return unavailable("select", request, selected.error());
    const TorrentPtr& torrent = *selected;
    const engine::TorrentFile& file = torrent->info().files[request.index];

    const net::RangeChoice part = net::choose_range(request.range, file.length);
    net::HttpAnswer answer = net::media_range_answer(part, torrent_stream_mime_type(request.name));
    if (request.head || part.length == 0) co_return answer;

    // A complete file goes out by sendfile, and takes none of the session's few streams.
    if (!file.attributes.padding && is_torrent_file_complete(*torrent, request.index)) {
        const auto on_disk = co_await net::on_pool(open_on_disk, torrent_file_path(*torrent, request.index));
        if (!on_disk) co_return unavailable("stream", request, on_disk.error());
        answer.body = net::HttpFile{*on_disk, part.first, part.length};
    } else {
        auto body = co_await open_stream_body(torrent, request.index, part.first, part.length);
        if (!body) co_return unavailable("stream", request, body.error());
        answer.body = *std::move(body);
    }
    co_return answer;
}

std::string_view torrent_stream_mime_type(std::string_view name) {
    const std::string extension = ascii_lower(name.substr(name.rfind('.') + 1));
    if (is_one_of(extension, "mp4", "m4v")) return "video/mp4";
    if (extension == "mkv") return "video/x-matroska";
    if (extension == "webm") return "video/webm";
    if (extension == "avi") return "video/x-msvideo";
    if (extension == "mov") return "video/quicktime";
    if (is_one_of(extension, "ts", "m2ts", "mts")) return "video/mp2t";
    if (extension == "mp3") return "audio/mpeg";
    if (is_one_of(extension, "m4a", "aac")) return "audio/mp4";
    if (extension == "flac") return "audio/flac";
    return "application/octet-stream";
}

}  // namespace qv::torrent
