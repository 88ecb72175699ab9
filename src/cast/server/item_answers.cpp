#include "src/cast/server/item_answers.h"

#include <utility>

#include "base/text.h"
#include "net/media_answer.h"
#include "net/on_pool.h"
#include "net/shared_file.h"
#include "net/timer.h"
#include "platform/files.h"
#include "platform/paths.h"

namespace qv::cast {

namespace fs = std::filesystem;
using media::ConversionJob;
using net::HttpAnswer;
using net::SharedFile;
using net::Task;

namespace {

HttpAnswer not_found() { return {.status = 404}; }
HttpAnswer unavailable() { return {.status = 503}; }

Result<SharedFile> open_plain_file(const fs::path& path) {
    if (!platform::is_file(path, platform::Links::keep)) return fail("no such file", ErrorKind::not_found);
    QV_TRY(auto file, platform::File::open(path, platform::OpenFor::reading));
    return net::share_file(std::move(file));
}

Result<HttpAnswer> range_answer(const SharedFile& file, const std::string& content_type,
                                const ItemRequest& request) {
    QV_TRY(const auto info, file->info());
    const net::RangeChoice part = net::choose_range(request.range, info.size);
    HttpAnswer answer = net::media_range_answer(part, content_type);
    if (part.length > 0) answer.body = net::HttpFile{file, part.first, part.length};
    return answer;
}

Task<HttpAnswer> answer_from_file(SharedFile file, std::string content_type, ItemRequest request) {
    auto answer =
        co_await net::on_pool(range_answer, std::move(file), std::move(content_type), std::move(request));
    if (!answer) co_return unavailable();
    co_return *std::move(answer);
}

Task<HttpAnswer> answer_from_folder(fs::path folder, ItemRequest request) {
    const fs::path path = folder / request.name;
    const bool is_hls_file = platform::is_plain_name(request.name) &&
                             is_one_of(path.extension().native(), ".m3u8", ".ts", ".m4s", ".mp4", ".vtt");
    if (!is_hls_file) co_return not_found();
    std::string content_type(media_mime_for_extension(request.name));
    co_return co_await answer_from_path(path, std::move(content_type), std::move(request));
}

Task<HttpAnswer> answer_from_segments(std::shared_ptr<ConversionJob> job, ItemRequest request) {
    if (request.name != "index.m3u8") {
        const auto segment = media::segment_number(request.name);
        if (!segment) co_return not_found();
        const auto restart = request.head ? media::Restart::forbidden : media::Restart::allowed;
        const auto waited = co_await job->wait_for_segment(*segment, restart);
        if (waited == media::SegmentWait::never) co_return not_found();
        if (waited == media::SegmentWait::not_yet) co_return unavailable();
    }
    co_return co_await answer_from_folder(job->settings().output_dir, std::move(request));
}

// Reads "stream.ts" behind the ffmpeg that writes it.
class GrowingFile {
public:
    GrowingFile(std::shared_ptr<ConversionJob> job, SharedFile file)
        : job_(std::move(job)), file_(std::move(file)) {}

    Task<Result<std::size_t>> operator()(std::span<std::uint8_t> buffer) {
        for (;;) {
            // Asked first: what a finished run has written is all there.
            const media::JobProgress progress = job_->progress();
            QV_CO_TRY(const Bytes bytes, co_await net::on_pool(read, file_, offset_, buffer.size()));
            if (bytes.empty() && progress.failure) co_return fail(*progress.failure);
            if (!bytes.empty() || !progress.running) {
                std::ranges::copy(bytes, buffer.begin());
                offset_ += bytes.size();
                co_return bytes.size();
            }
            co_await net::sleep_for(media::output_poll_interval);
        }
    }

private:
    // Into bytes of its own: the connection, and its buffer, may be gone before this returns.
    static Result<Bytes> read(const SharedFile& file, std::uint64_t offset, std::size_t size) {
        Bytes bytes(size);
        QV_TRY(const std::size_t count, file->read_at(offset, bytes));
        bytes.resize(count);
        return bytes;
    }

    std::shared_ptr<ConversionJob> job_;
    SharedFile file_;
    std::uint64_t offset_ = 0;
};

Task<HttpAnswer> answer_from_stream(std::shared_ptr<ConversionJob> job, std::string content_type) {
    const auto file =
        co_await net::on_pool(open_plain_file, job->settings().output_dir / media::stream_file_name);
    if (!file && job->progress().running) co_return unavailable();
    if (!file) co_return not_found();
    HttpAnswer answer;
    answer.headers = {{"accept-ranges", "none"},
                      {"content-type", std::move(content_type)},
                      {"transfermode.dlna.org", "Streaming"},
                      {"contentfeatures.dlna.org", std::string(dlna_converted_features)}};
    answer.body = net::HttpStream{GrowingFile(std::move(job), *file)};
    co_return answer;
}

Task<HttpAnswer> answer_from_torrent(TorrentAnswerer torrents, ServedTorrent torrent,
                                     std::string content_type, ItemRequest request) {
    HttpAnswer answer = co_await torrents(std::move(torrent), std::move(request));
    if (answer.headers.find("content-type")) {
        answer.headers.remove("content-type");
        answer.headers.add("content-type", std::move(content_type));
    }
    co_return answer;
}

}  // namespace

Task<HttpAnswer> answer_from_path(fs::path path, std::string content_type, ItemRequest request) {
    const auto file = co_await net::on_pool(open_plain_file, std::move(path));
    if (!file && file.error().kind() == ErrorKind::not_found) co_return not_found();
    if (!file) co_return unavailable();
    co_return co_await answer_from_file(*file, std::move(content_type), std::move(request));
}

Task<HttpAnswer> answer_from_item(ServedItem item, ItemRequest request, TorrentAnswerer torrents) {
    if (const auto* served = std::get_if<ServedFile>(&item.source)) {
        return answer_from_file(served->file, std::move(item.content_type), std::move(request));
    }
    if (const auto* torrent = std::get_if<ServedTorrent>(&item.source)) {
        return answer_from_torrent(std::move(torrents), *torrent, std::move(item.content_type),
                                   std::move(request));
    }
    if (const auto* package = std::get_if<ServedPackage>(&item.source)) {
        return answer_from_folder(package->folder, std::move(request));
    }
    const auto& job = std::get<ServedConversion>(item.source).job;
    if (job->settings().single_file) return answer_from_stream(job, std::move(item.content_type));
    return answer_from_segments(job, std::move(request));
}

}  // namespace qv::cast
