#include "engine/torrent/ip_ranges/load_blocklist.h"

#include <fmt/core.h>

#include <array>
#include <memory>

#include "base/url.h"
#include "engine/torrent/ip_ranges/ip_list_reader.h"
#include "net/http_client.h"
#include "net/runtime.h"
#include "platform/open_file.h"

namespace qv::engine {
namespace {

Result<IpRangeSet> read_list_file(const std::filesystem::path& path) {
    QV_TRY(const auto file, platform::File::open(path, platform::OpenFor::reading));
    IpListReader reader;
    std::array<std::uint8_t, 8192> buffer;
    for (std::uint64_t offset = 0;;) {
        QV_TRY(const std::size_t count, file.read_at(offset, buffer));
        if (count == 0) return reader.finish();
        QV_TRY(reader.feed(ByteView(buffer).first(count)));
        offset += count;
    }
}

// Decompressing, parsing and sorting take too long for a worker of the runtime.
net::Task<Result<IpRangeSet>> read_list_body(net::HttpBody body) {
    const auto reader = std::make_shared<IpListReader>();
    for (;;) {
        QV_CO_TRY(Bytes part, Result<Bytes>(co_await body.read()));
        if (part.empty()) break;
        auto feeding = net::spawn_blocking([reader, bytes = std::move(part)] { return reader->feed(bytes); });
        QV_CO_TRY(const Result<> fed, co_await feeding);
        QV_CO_TRY(fed);
    }
    auto finishing = net::spawn_blocking([reader] { return reader->finish(); });
    QV_CO_TRY(auto ranges, co_await finishing);
    co_return ranges;
}

net::Task<Result<IpRangeSet>> download_list(Url url) {
    QV_CO_TRY(const auto client, net::HttpClient::create({}));
    auto response = co_await client.send(net::HttpRequest(std::move(url)));
    if (!response) co_return fail(response.error().with_context("error fetching list"));
    if (response->status / 100 != 2) {
        co_return fail(fmt::format("error fetching list: HTTP {} {}", response->status,
                                   net::http_reason(response->status)));
    }
    co_return co_await read_list_body(std::move(response->body));
}

}  // namespace

net::Task<Result<IpRangeSet>> load_blocklist(std::string url) {
    QV_CO_TRY(Url parsed, with_context(Url::parse(url), "failed to parse URL"));
    if (parsed.scheme() != "file") co_return co_await download_list(std::move(parsed));

    QV_CO_TRY(const auto path, with_context(parsed.file_path(), "failed to convert file URL to path"));
    auto reading = net::spawn_blocking([path] { return read_list_file(path); });
    QV_CO_TRY(auto ranges, co_await reading);
    co_return ranges;
}

}  // namespace qv::engine
