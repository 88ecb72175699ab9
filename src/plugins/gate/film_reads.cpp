#include "src/plugins/gate/film_reads.h"

#include <fmt/core.h>

#include <algorithm>
#include <utility>

#include "base/digest.h"
#include "base/numbers.h"
#include "base/text.h"
#include "platform/log.h"

namespace qv::plugins {
namespace {

constexpr std::uint64_t read_budget = std::uint64_t{512} << 20;
constexpr std::chrono::seconds read_timeout{120};

std::unexpected<Error> no_parts() { return fail("the server stopped giving parts"); }

net::HttpRequest range_request(const Film& film, const Url& url, const PartRequest& part) {
    net::HttpRequest request(url);
    for (const auto& [name, value] : film.headers) request.headers.add(name, value);
    request.headers = end_to_end_headers(request.headers);
    request.headers.remove("range");
    request.headers.add("Range", fmt::format("bytes={}-{}", part.offset, part.offset + part.length - 1));
    request.body_limit = part.most;
    return request;
}

// All of the part but its bytes.
Result<FilmPart> read_head(const net::HttpResponse& response, std::uint64_t offset) {
    const net::HttpHeaders& headers = response.headers;
    FilmPart part{
        .address = response.url.text(),
        .validator = std::string(headers.text("etag").value_or(headers.text("last-modified").value_or("")))};
    if (response.status == 200) {
        if (offset != 0) return no_parts();
        return part;
    }
    if (response.status != 206 && response.status != 416) {
        return fail(fmt::format("the server answered {}", response.status));
    }
    const std::string_view range = headers.text("content-range").value_or("");  // "bytes 0-99/1000"
    if (response.status == 206 && !starts_with_ignoring_ascii_case(range, fmt::format("bytes {}-", offset))) {
        return no_parts();
    }
    part.has_ranges = true;
    part.length = parse_number<std::uint64_t>(range.substr(range.rfind('/') + 1));
    return part;
}

class RemoteStream final : public media::InputStream {
public:
    RemoteStream(RemoteFilmReader reader, std::string address)
        : film_(std::move(reader.film)), first_(std::move(reader.first)), address_(std::move(address)) {}

    Result<std::size_t> read_at(std::uint64_t offset, std::span<std::uint8_t> buffer) override {
        if (offset < first_.bytes.size()) return copy(first_.bytes, offset, buffer);
        if (first_.length && offset >= *first_.length) return 0;
        if (offset < latest_offset_ || offset - latest_offset_ >= latest_.size()) {
            QV_TRY(FilmPart part, read_remote_range_blocking(*film_, address_, offset));
            if (has_changed(part)) return give_up("the film changed while it was read");
            latest_ = std::move(part.bytes);
            latest_offset_ = offset;
        }
        return copy(latest_, offset - latest_offset_, buffer);
    }

    std::optional<std::uint64_t> size() override { return first_.length; }

    Result<std::unique_ptr<InputStream>> open_nested(std::string_view address) override {
        if (!address.starts_with("http://") && !address.starts_with("https://")) {
            return give_up("the film names something that is not an address on the web");
        }
        QV_TRY(auto reader, open_remote_film_reader(film_, std::string(address)));
        return open_remote_stream(std::move(reader), std::string(address));
    }

private:
    static std::size_t copy(const Bytes& bytes, std::uint64_t from, std::span<std::uint8_t> buffer) {
        const std::size_t count = std::min<std::uint64_t>(buffer.size(), bytes.size() - from);
        std::ranges::copy(std::span(bytes).subspan(from, count), buffer.begin());
        return count;
    }

    bool has_changed(const FilmPart& part) const {
        if (part.bytes.empty()) return first_.length.has_value();  // it ends sooner than it said
        return part.length != first_.length || part.validator != first_.validator;
    }

    std::unexpected<Error> give_up(std::string reason) {
        const Error error(std::move(reason));
        film_->record_failure(error);
        return fail(error);
    }

    const std::shared_ptr<RemoteFilmState> film_;
    const FilmPart first_;
    const std::string address_;  // as the film has it: where it redirects to must not get the film's headers
    Bytes latest_;
    std::uint64_t latest_offset_ = 0;
};

class PluginFilmReading final : public media::FingerprintReading {
public:
    PluginFilmReading(std::shared_ptr<Gate> gate, Film film, media::SoundWindow window)
        : gate_(std::move(gate)), turn_(gate_->fingerprinting), film_(std::move(film)), window_(window) {
        const std::scoped_lock lock(gate_->removals.mutex);
        removals_before_ = gate_->removals.count;
    }

    ~PluginFilmReading() override {
        if (!reader_) return;
        platform::log_line("[skip] a plugin's film read for its {} in {} KiB",
                           window_ == media::SoundWindow::opening ? "opening" : "ending",
                           state_->used / 1024);
    }

    // The film's beginning says which film it is now.
    Result<> begin() {
        if (film_.address.contains('\0')) return fail("an address with a zero byte");
        state_ = std::make_shared<RemoteFilmState>(std::bind_front(read_remote_film, gate_, film_),
                                                   net::time_after(read_timeout), read_budget);
        QV_TRY(reader_, open_remote_film_reader(state_, film_.address));
        const FilmPart& first = reader_->first;
        key_ = {film_.reference, first.has_ranges ? first.length.value_or(0) : 0,
                first.validator.empty() ? 0 : fnv1a_64(first.validator)};
        return {};
    }

    media::FingerprintKey key() const override { return key_; }

    Result<media::MediaInput> open() override {
        const auto guard = std::make_shared<media::ReadGuard>(
            media::ReadLimits{.cancelled = [this] { return is_over_limits(); }});
        auto input = media::open_media_input(open_remote_stream(std::move(reader_.value()), film_.address),
                                             film_.address, guard);
        if (!input) return fail(state_->failure.get().value_or(input.error()));
        const AVStream* audio = input->best_stream(AVMEDIA_TYPE_AUDIO);
        for (AVStream* stream : input->streams()) {
            if (stream != audio) stream->discard = AVDISCARD_ALL;
        }
        return input;
    }

    bool was_complete() const override { return !state_->failure.get() && !is_over_limits(); }

    void keep(const std::function<void()>& write_file) override {
        const std::scoped_lock lock(gate_->removals.mutex);
        if (gate_->removals.count == removals_before_) write_file();
    }

private:
    bool is_over_limits() const { return net::now() >= state_->deadline || state_->used > state_->budget; }

    const std::shared_ptr<Gate> gate_;
    const std::scoped_lock<std::mutex> turn_;
    const Film film_;
    const media::SoundWindow window_;
    std::uint64_t removals_before_ = 0;
    std::shared_ptr<RemoteFilmState> state_;
    std::optional<RemoteFilmReader> reader_;
    media::FingerprintKey key_;
};

}  // namespace

net::Task<Result<FilmPart>> read_remote_film(std::shared_ptr<Gate> gate, Film film, PartRequest request) {
    QV_CO_TRY(const Url url, parse_address(request.address));
    QV_CO_TRY(auto response, co_await get_through_gate(gate, film.plugin, range_request(film, url, request)));
    QV_CO_TRY(FilmPart part, read_head(response, request.offset));
    if (response.status == 416) co_return part;
    auto bytes = co_await response.body.read_all();
    if (!bytes && bytes.error().kind() == ErrorKind::too_large) co_return no_parts();
    QV_CO_TRY(part.bytes, std::move(bytes));
    if (!part.has_ranges) part.length = part.bytes.size();
    co_return part;
}

std::unique_ptr<media::InputStream> open_remote_stream(RemoteFilmReader reader, std::string address) {
    return std::make_unique<RemoteStream>(std::move(reader), std::move(address));
}

media::FingerprintSource plugin_film_source(std::shared_ptr<Gate> gate, Film film) {
    media::FingerprintSource source{.identity = film.reference};
    source.begin_reading =
        [gate = std::move(gate), film = std::move(film)](
            media::SoundWindow window) -> Result<std::unique_ptr<media::FingerprintReading>> {
        auto reading = std::make_unique<PluginFilmReading>(gate, film, window);
        QV_TRY(reading->begin());
        return reading;
    };
    return source;
}

}  // namespace qv::plugins
