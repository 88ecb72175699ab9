#include "src/update/download/file_download.h"

#include <fmt/core.h>

#include <algorithm>
#include <thread>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"
#include "net/runtime.h"
#include "platform/files.h"
#include "platform/open_file.h"
#include "src/update/feed/web_requests.h"

namespace qv::update {

namespace {

namespace fs = std::filesystem;

constexpr std::uint32_t max_restarts = 3;
constexpr std::uint32_t max_pause_doublings = 4;
constexpr std::uint64_t max_marker_bytes = 1024;

fs::path update_resume_file(fs::path file) { return file += ".resume"; }

std::string resume_marker_text(const platform::UpdatePackage& package) {
    return fmt::format("{} {}", ascii_upper(package.sha256), package.size);
}

bool is_retryable_status(int status) { return status == 408 || status == 429 || status / 100 == 5; }

std::unexpected<DownloadFailure> give_up(std::string message) {
    return std::unexpected(DownloadFailure{.message = std::move(message)});
}

std::unexpected<DownloadFailure> give_up_for_now(std::string message) {
    return std::unexpected(DownloadFailure{.message = std::move(message), .resumable = true});
}

// How one request ended.
struct Attempt {
    enum class Outcome { complete, retryable, fatal };
    Outcome outcome = Outcome::complete;
    std::string failure;
};

class Transfer {
public:
    Transfer(const FileDownload& download, const std::string& address, Url url,
             const DownloadOptions& options)
        : download_(download),
          address_(without_login(address)),
          url_(std::move(url)),
          options_(options),
          deadline_(options.deadline ? net::time_after(*options.deadline) : net::Clock::time_point::max()) {}

    DownloadResult run() {
        const auto done = download_and_verify(resumable_length());
        if (!done && mismatch_after_resume_) return download_and_verify(0);
        return done;
    }

private:
    using Outcome = Attempt::Outcome;

    std::uint64_t expected_size() const { return download_.package.size; }  // 0: unknown
    bool has_all_bytes() const { return expected_size() != 0 && offset_ >= expected_size(); }

    void set_offset(std::uint64_t offset) {
        offset_ = offset;
        download_.progress(offset);
    }

    // How much of the file an earlier download of the same entry has left.
    std::uint64_t resumable_length() const {
        const auto marker = platform::read_file(update_resume_file(download_.file), max_marker_bytes);
        const auto info = platform::file_info(download_.file);
        if (!marker || !info || trim(*marker) != resume_marker_text(download_.package)) return 0;
        return expected_size() != 0 && info->size > expected_size() ? 0 : info->size;
    }

    DownloadResult download_and_verify(std::uint64_t offset) {
        if (offset == 0) {
            remove_partial_download(download_.file);
            const auto marker = update_resume_file(download_.file);
            const auto marked = platform::create_file(marker, resume_marker_text(download_.package));
            if (!marked) return give_up(marked.error().with_context(path_text(marker)).message());
        }
        set_offset(offset);
        if (auto fetched = attempt_until_complete(); !fetched) return fetched;
        return verify();
    }

    DownloadResult attempt_until_complete() {
        for (;;) {
            offset_at_start_ = offset_;
            const Attempt attempt = has_all_bytes() ? Attempt() : request_rest();
            if (restarts_ > max_restarts) {
                remove_partial_download(download_.file);
                return give_up(
                    fmt::format("{}: the server made the download start over {} times", address_, restarts_));
            }
            if (attempt.outcome == Outcome::complete) return {};
            if (attempt.outcome == Outcome::fatal) return give_up(attempt.failure);
            if (auto paused = pause_after(attempt.failure); !paused) return paused;
        }
    }

    // Fails when the options allow no further attempt.
    DownloadResult pause_after(const std::string& failure) {
        if (auto in_time = check_deadline(); !in_time) return in_time;
        attempts_ = offset_ > offset_at_start_ ? 1 : attempts_ + 1;
        ++failures_;
        if (attempts_ >= options_.max_attempts)
            return give_up_for_now(fmt::format("{} (after {} attempts)", failure, attempts_));
        if (failures_ >= options_.max_failures)
            return give_up_for_now(fmt::format("{} ({} failed requests in all)", failure, failures_));
        const auto pause = options_.retry_pause * (1 << std::min(attempts_ - 1, max_pause_doublings));
        std::this_thread::sleep_until(std::min(net::time_after(pause), deadline_));
        return check_deadline();
    }

    DownloadResult check_deadline() const {
        if (!options_.deadline || net::now() < deadline_) return {};
        return give_up_for_now(fmt::format("{}: not done in {} s", address_,
                                           to_integer<std::uint64_t>(options_.deadline->count())));
    }

    DownloadResult verify() {
        const auto verified = platform::verify_package_file(download_.package, download_.file);
        if (verified) {
            // A marker that stays is harmless: it fits this very file.
            static_cast<void>(platform::remove_file(update_resume_file(download_.file)));
            return {};
        }
        if (verified.error().kind() != ErrorKind::invalid_input) return give_up(verified.error().message());
        remove_partial_download(download_.file);
        mismatch_after_resume_ = offset_at_start_ > 0;
        return give_up(address_ + ": the file does not match the feed");
    }

    Attempt request_rest() {
        net::HttpRequest request(url_);
        if (offset_ > 0) request.headers.add("Range", fmt::format("bytes={}-", offset_));
        auto response = wait_for(download_.client.send(std::move(request)));
        if (!response) return retryable(response.error().message());
        switch (response->status) {
            case 200:
                if (offset_ > 0) ++restarts_;
                set_offset(0);
                return receive(response->body, platform::OpenFor::emptying);
            case 206: {
                const auto start = content_range_start(response->headers.text("content-range").value_or(""));
                if (start == offset_) return receive(response->body, platform::OpenFor::creating);
                return restart(
                    fmt::format("answered a range from {}, not {}", optional_text(start), offset_));
            }
            case 416: return restart("416");
            default:
                return {is_retryable_status(response->status) ? Outcome::retryable : Outcome::fatal,
                        fmt::format("{}: {}", address_, status_text(response->status))};
        }
    }

    Attempt receive(net::HttpBody& body, platform::OpenFor purpose) {
        const auto file = platform::File::open(download_.file, purpose);
        if (!file) return disk_failure(file.error());
        for (;;) {
            const auto chunk = wait_for(body.read());
            if (!chunk) return retryable(chunk.error().message());
            if (chunk->empty()) break;
            if (expected_size() != 0 && chunk->size() > expected_size() - offset_)
                return restart("longer than the feed says");
            if (auto written = file->write_at(offset_, *chunk); !written)
                return disk_failure(written.error());
            set_offset(offset_ + chunk->size());
        }
        if (expected_size() == 0 || has_all_bytes()) return {};
        return retryable(fmt::format("the connection ended at {} of {} bytes", offset_, expected_size()));
    }

    // Gives up what the file holds.
    Attempt restart(std::string_view reason) {
        ++restarts_;
        set_offset(0);
        const auto emptied = platform::File::open(download_.file, platform::OpenFor::emptying);
        return emptied ? retryable(reason) : disk_failure(emptied.error());
    }

    Attempt retryable(std::string_view reason) const {
        return {Outcome::retryable, fmt::format("{}: {}", address_, reason)};
    }
    // The last bytes of a full disk are the viewer's: settings must still find room.
    Attempt disk_failure(const Error& error) const {
        if (error.kind() == ErrorKind::no_space) remove_partial_download(download_.file);
        return {Outcome::fatal, error.with_context(path_text(download_.file)).message()};
    }

    template <class T>
    Result<T> wait_for(net::Task<net::HttpResult<T>> operation) const {
        QV_TRY(auto outcome, net::block_on(net::with_deadline(deadline_, std::move(operation))));
        return outcome;
    }

    const FileDownload& download_;
    const std::string address_;  // for messages
    const Url url_;
    const DownloadOptions& options_;
    const net::Clock::time_point deadline_;

    std::uint64_t offset_ = 0;           // the bytes in the file
    std::uint64_t offset_at_start_ = 0;  // of the latest attempt
    std::uint32_t attempts_ = 0;
    std::uint32_t failures_ = 0;
    std::uint32_t restarts_ = 0;
    // The bytes from before may be at fault, so the file deserves one more download from its beginning.
    bool mismatch_after_resume_ = false;
};

}  // namespace

DownloadResult download_update_asset(const FileDownload& download, const std::string& address,
                                     const DownloadOptions& options) {
    auto url = Url::parse(address);
    if (!url) return give_up(url.error().with_context(without_login(address)).message());
    return Transfer(download, address, *std::move(url), options).run();
}

void remove_partial_download(const fs::path& file) {
    // Mostly there is none. What cannot be deleted fails the next write, or the check of the digest.
    for (const fs::path& path : {file, update_resume_file(file)})
        static_cast<void>(platform::remove_file(path));
}

std::optional<std::uint64_t> content_range_start(std::string_view header) {
    constexpr std::string_view unit = "bytes ";
    if (!header.starts_with(unit)) return std::nullopt;
    header.remove_prefix(unit.size());
    return parse_number<std::uint64_t>(trim(header.substr(0, header.find('-'))));
}

}  // namespace qv::update
