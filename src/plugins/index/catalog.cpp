#include "src/plugins/index/catalog.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/digest.h"
#include "base/text.h"
#include "net/on_pool.h"
#include "platform/environment.h"

namespace qv::plugins {
namespace {

constexpr std::chrono::seconds max_index_age{600};
constexpr std::uint64_t max_index_bytes = 1024 * 1024;
constexpr std::uint64_t max_signature_bytes = 1024;

std::string setting(std::string_view variable, std::string built_in) {
    std::string value = platform::environment_text(variable).value_or("");
    return trim(value).empty() ? std::move(built_in) : std::move(value);
}

AddressCheck stay_on_site(const Url& index_url) {
    return [index_url](const Url& url) -> FetchResult<> {
        if (url.same_origin(index_url)) return {};
        return fail_fetch(
            FailureKind::bad_redirect,
            fmt::format("a request to the catalog would go to {}, away from the catalog's site", url.host()),
            {{"host", url.host()}});
    };
}

FetchResult<Url> signature_address(const Url& index_url) {
    std::string text = index_url.text();
    text.insert(std::min(text.find_first_of("?#"), text.size()), ".sig");
    return parse_download_address(text);
}

std::unexpected<FetchFailure> fail_unreadable(std::string_view reason, bool is_suspect) {
    return fail_fetch(is_suspect ? FailureKind::catalog_unverified : FailureKind::catalog_unavailable,
                      fmt::format("the plugin catalog cannot be read: {}", reason));
}

std::optional<Url> picture_address(const Url& index_url, std::string_view path) {
    if (path.empty() || path.starts_with('/') || path.contains("..") ||
        path.find_first_of(":?#\\") != std::string_view::npos) {
        return std::nullopt;
    }
    auto url = index_url.join(path);
    const auto folder = index_url.join(".");
    if (!url || !folder || !url->same_origin(index_url) || !url->path().starts_with(folder->path())) {
        return std::nullopt;
    }
    return *std::move(url);
}

}  // namespace

net::Task<FetchResult<IndexEntry>> PluginCatalog::find_catalog_entry(std::string id) {
    const auto cached = co_await net::on_pool(&PluginCatalog::cached_index_if_current, shared_from_this());
    SharedIndex index = cached.value_or(nullptr);
    if (!index) {
        QV_CO_TRY(index, co_await fetch_index());
    }
    const auto entry = std::ranges::find(index->plugins, id, &IndexEntry::id);
    if (entry != index->plugins.end()) co_return *entry;
    const JsonObject fields{{"id", id}};
    co_return fail_fetch(FailureKind::not_listed, fmt::format("the plugin catalog does not list {}", id),
                         fields);
}

net::Task<std::optional<Bytes>> PluginCatalog::fetch_index_picture(Picture picture, std::uint64_t max_bytes) {
    const auto index_url = plugin_index_url();
    if (!index_url) co_return std::nullopt;
    const auto url = picture_address(*index_url, picture.path);
    if (!url) co_return std::nullopt;
    auto bytes = co_await fetcher_->fetch_with_deadline(*url, stay_on_site(*index_url), max_bytes);
    if (!bytes || "sha256:" + hex(sha256(*bytes)) != picture.hash) co_return std::nullopt;
    co_return *std::move(bytes);
}

FetchResult<Url> PluginCatalog::plugin_index_url() const {
    const std::string address = setting("QVUI_PLUGIN_INDEX_URL", fetcher_->services().plugin_index_url);
    if (address.empty()) return fail_unreadable("this build has no catalog address", false);
    auto url = Url::parse(address);
    if (!url)
        return fail_fetch(FailureKind::catalog_unavailable,
                          "the catalog's address: " + url.error().message());
    return *std::move(url);
}

FetchResult<std::vector<Ed25519Key>> PluginCatalog::load_index_keys() const {
    std::string built_in;
    for (const std::string& key : fetcher_->services().plugin_index_keys) built_in += key + '\n';
    auto keys = parse_ed25519_key_lines(setting("QVUI_PLUGIN_INDEX_KEY", std::move(built_in)));
    if (!keys)
        return fail_fetch(FailureKind::catalog_unverified, "the catalog's keys: " + keys.error().message());
    return *std::move(keys);
}

net::Task<FetchResult<PluginCatalog::SharedIndex>> PluginCatalog::fetch_index() {
    QV_CO_TRY(const Url url, plugin_index_url());
    auto document = co_await fetcher_->fetch_with_deadline(url, stay_on_site(url), max_index_bytes);
    if (!document) {
        co_return fail_unreadable(document.error().message, document.error().kind == FailureKind::too_large);
    }

    QV_CO_TRY(const Url signature_url, signature_address(url));
    auto signature =
        co_await fetcher_->fetch_with_deadline(signature_url, stay_on_site(url), max_signature_bytes);
    if (!signature) {
        const FetchFailure& failure = signature.error();
        co_return fail_unreadable(failure.message, failure.kind == FailureKind::too_large ||
                                                       failure.has_status(404) || failure.has_status(410));
    }

    auto verified = co_await net::on_pool(&PluginCatalog::verify_and_cache, shared_from_this(),
                                          *std::move(document), *std::move(signature));
    if (verified) co_return *std::move(verified);
    co_return fail_fetch(FailureKind::catalog_unavailable,
                         "the plugin catalog's sequence: " + verified.error().message());
}

PluginCatalog::SharedIndex PluginCatalog::cached_index_if_current() const {
    const VerifiedIndex cached = cache_.get();
    if (!cached.index || now_() - cached.at >= max_index_age) return nullptr;
    const auto keys = load_index_keys();
    if (!keys) return nullptr;
    // Another player may have accepted a newer index since.
    const auto floor = read_sequence_floor(sequence_file_, *keys);
    return floor && *floor <= cached.index->sequence ? cached.index : nullptr;
}

FetchResult<PluginCatalog::SharedIndex> PluginCatalog::verify_and_cache(const Bytes& document,
                                                                        const Bytes& signature) {
    QV_TRY(const auto keys, load_index_keys());
    const std::scoped_lock turn(verifying_);
    QV_TRY(Index index,
           verify_plugin_index(sequence_file_, ByteView(document).text(), ByteView(signature).text(), keys));
    auto shared = std::make_shared<const Index>(std::move(index));
    cache_.set({shared, now_()});
    return shared;
}

}  // namespace qv::plugins
