#include "src/catalog/ytdlp/ytdlp_installer.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/digest.h"
#include "base/text.h"
#include "net/on_pool.h"
#include "platform/files.h"
#include "src/catalog/ytdlp/ytdlp_program.h"

namespace qv::catalog {

namespace {

using namespace std::chrono_literals;

constexpr std::uint64_t max_program_size = std::uint64_t{512} << 20;
constexpr std::uint64_t max_reserved_size = std::uint64_t{256} << 20;

// In the lines that sha256sum writes: "DIGEST  NAME" or "DIGEST *NAME".
Result<Sha256Sum> find_checksum(const Bytes& list, const std::string& name) {
    constexpr std::size_t digits = 64;
    for (std::string_view rest = ByteView(list).text(); !rest.empty();) {
        const std::size_t end = std::min(rest.find('\n'), rest.size() - 1) + 1;
        const std::string_view line = trim(rest.substr(0, end));
        rest.remove_prefix(end);
        const auto digest = parse_hex<digits / 2>(line.substr(0, digits));
        if (!digest) continue;
        std::string_view listed = trim_start(line.substr(digits));
        if (digits + listed.size() == line.size()) continue;  // no white space behind the digest
        while (listed.starts_with('*')) listed.remove_prefix(1);
        if (listed == name) return *digest;
    }
    return fail(fmt::format("no checksum for {} in the release", name));
}

net::Task<Result<net::HttpResponse>> request_file(ServiceClient client, std::string address,
                                                  std::uint64_t max_size) {
    QV_CO_TRY(Url url, Url::parse(address));
    net::HttpRequest request(std::move(url));
    request.body_limit = max_size;
    QV_CO_TRY(auto response, co_await client.send(std::move(request)));
    if (is_error_status(response.status)) {
        co_return fail(fmt::format("HTTP status {} {}", response.status, net::http_reason(response.status)));
    }
    co_return response;
}

net::Task<Result<Bytes>> receive_program(net::HttpResponse response, Sha256Sum expected,
                                         YtdlpInstaller::Progress progress) {
    const std::uint64_t total = response.length.value_or(0);
    Bytes program;
    program.reserve(std::min(total, max_reserved_size));
    Sha256 digest;
    for (int reported = -1;;) {
        const auto chunk = co_await response.body.read();
        if (!chunk) co_return fail_without_cause(chunk.error());
        if (chunk->empty()) break;
        digest.update(*chunk);
        program.insert(program.end(), chunk->begin(), chunk->end());
        if (total == 0) continue;
        const int percent = static_cast<int>(std::min<std::uint64_t>(program.size() * 100 / total, 100));
        if (std::exchange(reported, percent) != percent) progress(percent);
    }
    if (digest.finish() != expected) co_return fail("the download does not match the release's checksum");
    co_return program;
}

}  // namespace

YtdlpInstaller::YtdlpInstaller(const home::Services& services, std::filesystem::path managed_copy)
    : client_settings_(default_client_settings(services, std::nullopt)),
      release_base_(services.ytdlp_release_base),
      asset_(services.ytdlp_asset),
      managed_copy_(std::move(managed_copy)) {
    client_settings_.connect_timeout = 15s;
    client_settings_.idle_timeout = 30s;
}

net::Task<Result<std::string>> YtdlpInstaller::install_ytdlp(Progress progress) {
    const auto held = busy_.try_lock();
    if (!held) co_return fail("busy", ErrorKind::busy);
    QV_CO_TRY(check_release_base());
    QV_CO_TRY(const auto windows, co_await net::on_pool(lock_managed_copy, managed_copy_));
    co_return co_await download_ytdlp_release(std::move(progress));
}

net::Task<Result<std::string>> YtdlpInstaller::update_ytdlp(Progress progress) {
    const auto held = busy_.try_lock();
    if (!held) co_return fail("busy", ErrorKind::busy);
    QV_CO_TRY(const bool there,
              co_await net::on_pool(platform::is_file, managed_copy_, platform::Links::follow));
    if (!there) co_return fail("not our copy");
    QV_CO_TRY(const auto windows, co_await net::on_pool(lock_managed_copy, managed_copy_));
    const std::uint64_t number = stage_counter_++;
    QV_CO_TRY(const auto version, co_await net::on_pool(self_update_ytdlp, managed_copy_, number));
    if (version) co_return *version;
    QV_CO_TRY(check_release_base());
    co_return co_await download_ytdlp_release(std::move(progress));
}

Result<> YtdlpInstaller::check_release_base() const {
    if (release_base_.empty()) return fail("this build has no address for yt-dlp");
    return {};
}

net::Task<Result<std::string>> YtdlpInstaller::download_ytdlp_release(Progress progress) {
    const ServiceClient client(client_settings_);  // its connections close with the download

    QV_CO_TRY(auto list, co_await request_file(client, release_base_ + "/SHA2-256SUMS", max_text_body_size));
    QV_CO_TRY(Bytes checksums, co_await read_body(std::move(list)));
    QV_CO_TRY(const Sha256Sum expected, co_await net::on_pool(find_checksum, std::move(checksums), asset_));

    QV_CO_TRY(auto asset, co_await request_file(client, release_base_ + "/" + asset_, max_program_size));
    QV_CO_TRY(Bytes program, co_await receive_program(std::move(asset), expected, std::move(progress)));
    const std::uint64_t number = stage_counter_++;
    co_return co_await net::on_pool(stage_ytdlp_download, managed_copy_, std::move(program), number);
}

}  // namespace qv::catalog
