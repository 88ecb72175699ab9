#include "src/plugins/index/catalog_card.h"

#include "base/digest.h"
#include "base/json_record.h"
#include "base/text.h"
#include "net/race.h"
#include "src/plugins/package/value_rules.h"

namespace qv::plugins {
namespace {

constexpr std::uint64_t max_avatar_bytes = 64 * 1024;

struct PictureRule {
    std::uint64_t max_bytes;
    std::string_view (*media_type)(std::string_view bytes);  // empty: refused
};

std::string_view icon_type(std::string_view bytes) { return check_icon_png(bytes) ? "image/png" : ""; }

std::string_view avatar_type(std::string_view bytes) {
    if (bytes.starts_with(png_signature)) return "image/png";
    return bytes.size() > 12 && bytes.starts_with("RIFF") && bytes.substr(8, 4) == "WEBP" ? "image/webp" : "";
}

constexpr PictureRule icon_rule{max_icon_bytes, icon_type};
constexpr PictureRule avatar_rule{max_avatar_bytes, avatar_type};

Json picture_value(ByteView bytes, std::string_view media_type) {
    if (media_type.empty()) return {};
    return JsonObject{{"mime", media_type}, {"data", base64(bytes)}};
}

net::Task<Json> load_picture(std::shared_ptr<PluginCatalog> catalog, std::optional<Picture> picture,
                             PictureRule rule, net::Clock::time_point deadline) {
    if (!picture) co_return Json();
    const auto fetched =
        co_await net::with_deadline(deadline, catalog->fetch_index_picture(*picture, rule.max_bytes));
    if (!fetched || !*fetched) co_return Json();
    const ByteView bytes(**fetched);
    co_return picture_value(bytes, rule.media_type(bytes.text()));
}

Json make_card(const IndexEntry& entry, Json icon, Json avatar) {
    const bool has_accent = entry.accent && is_valid_accent(*entry.accent);
    return JsonObject{
        {"id", entry.id},
        {"version", entry.version},
        {"package", entry.package},
        {"hash", entry.hash},
        {"name", entry.name},
        {"names", to_json(entry.names)},
        {"description", to_json(entry.description)},
        {"author", to_json(entry.author)},
        {"glyph", to_json(entry.glyph)},
        {"icon", std::move(icon)},
        {"accent", has_accent ? Json(ascii_lower(*entry.accent)) : Json()},
        {"category", to_json(entry.category)},
        {"hosts", to_json(entry.hosts)},
        {"userHosts", entry.user_hosts},
        {"mediaHosts", to_json(entry.media_hosts)},
        {"avatar", std::move(avatar)},
    };
}

}  // namespace

net::Task<FetchResult<Json>> build_catalog_card(std::shared_ptr<PluginCatalog> catalog, std::string id) {
    const auto deadline = net::time_after(fetch_timeout);
    auto found = co_await net::with_deadline(deadline, catalog->find_catalog_entry(id));
    if (!found)
        co_return fail_fetch(FailureKind::catalog_unavailable, "the plugin catalog took too long to answer");
    QV_CO_TRY(const IndexEntry entry, *std::move(found));
    auto [icon, avatar] = co_await net::join(load_picture(catalog, entry.icon, icon_rule, deadline),
                                             load_picture(catalog, entry.avatar, avatar_rule, deadline));
    co_return make_card(entry, std::move(icon), std::move(avatar));
}

}  // namespace qv::plugins
