#include "src/plugins/commands/plugin_commands.h"

#include <set>

#include "base/text.h"
#include "src/home/logs/mpv_log.h"
#include "src/media/decode/libav.h"
#include "src/media/file_json.h"
#include "src/plugins/commands/change_order.h"
#include "src/plugins/commands/plugin_module.h"
#include "src/plugins/disk/developer_folders.h"
#include "src/plugins/disk/removal.h"
#include "src/plugins/index/catalog_card.h"

namespace qv::plugins {
namespace {

using Module = std::shared_ptr<PluginModule>;
using Names = std::vector<std::string>;
using Entry = Result<PluginListEntry>;
using std::string;

Result<PermissionChoices> parse_permission_lists(const Names& give, const Names& refuse) {
    PermissionChoices choices;
    QV_TRY(choices.give, from_json<std::vector<Permission>>(to_json(give)));
    QV_TRY(choices.refuse, from_json<std::vector<Permission>>(to_json(refuse)));
    return choices;
}

Result<Json> list_decoders() {
    QV_TRY(media::init_media_libraries());
    const media::LibAv& av = media::libav();
    std::map<AVMediaType, std::set<string>> names;
    void* position = nullptr;
    while (const AVCodec* codec = av.av_codec_iterate(&position)) {
        if (av.av_codec_is_decoder(codec) != 0) names[codec->type].insert(av.avcodec_get_name(codec->id));
    }
    const auto of_type = [&](AVMediaType type) { return JsonArray(names[type].begin(), names[type].end()); };
    return JsonObject{{"video", of_type(AVMEDIA_TYPE_VIDEO)},
                      {"audio", of_type(AVMEDIA_TYPE_AUDIO)},
                      {"subtitle", of_type(AVMEDIA_TYPE_SUBTITLE)}};
}

net::Task<Result<Json>> fetch(Module module, FetchRequest request) {
    QV_CO_TRY(const DownloadResult fetched,
              co_await module->downloads->download_plugin_package(std::move(request)));
    co_return fetched.json();
}

net::Task<Result<Json>> catalog_card(Module module, string id) {
    auto card = co_await build_catalog_card(module->catalog, std::move(id));
    if (!card) co_return fail(describe_fetch_failure(card.error()));
    co_return *std::move(card);
}

void add_listing(commands::Commands& commands, const Module& module, const ForgetPlugin& forget) {
    commands.implement("plugins", "list", [module, forget] {
        const platform::Deadline deadline = std::chrono::seconds(1);  // the viewer waits for the list
        std::call_once(module->swept, [&] {
            home::settle_private_mpv_log();
            startup_plugin_sweep(module->folders, forget, deadline);
        });
        return list_plugins(module->folders, deadline);
    });
    commands.implement("plugins", "inspect", [module](const std::filesystem::path& package) -> Result<Json> {
        QV_TRY(const PackageReview review, review_package(module->folders, package));
        return JsonObject{{"plugin", to_json(review.plugin)},
                          {"installed", to_json(review.installed)},
                          {"incumbent", review.incumbent}};
    });
    commands.implement("plugins", "source", [module](const string& id) -> Result<Json> {
        QV_TRY(const PluginPackage package, read_approved_package(module->folders, id));
        return JsonObject{{"main", package.script()},
                          {"locales", to_json(package_locales(package.files))},
                          {"hash", files_digest_hex(package.files)}};
    });
    commands.implement("plugins", "capabilities", list_decoders);
}

void add_fetching(commands::Commands& commands, const Module& module) {
    commands.implement("plugins", "fetchLink", [module](const string& url, const string& hash) {
        return fetch(module, LinkRequest{url, hash});
    });
    commands.implement("plugins", "fetchGithub", [module](const string& repository) {
        return fetch(module, GitHubRequest{repository});
    });
    commands.implement("plugins", "fetchCatalog",
                       [module](const string& id, const string& hash, const string& package) {
                           return fetch(module, CatalogRequest{id, hash, package});
                       });
    commands.implement("plugins", "catalogCard",
                       [module](const string& id) { return catalog_card(module, id); });
    commands.implement("plugins", "forgetFetched",
                       [module](const string& ticket) { module->downloads->forget(ticket); });
}

void add_installing(commands::Commands& commands, const Module& module) {
    commands.implement(
        "plugins", "install",
        [module](const std::filesystem::path& package, const string& hash, const string& incumbent,
                 const Names& give, const Names& refuse, bool on) -> Entry {
            QV_TRY(const PermissionChoices choices, parse_permission_lists(give, refuse));
            const FileSource source{path_text(package.filename())};
            return install_package(module->folders, package, source, {hash, incumbent, choices, on});
        });
    commands.implement("plugins", "installFetched",
                       [module](const string& ticket, const string& hash, const Names& give,
                                const Names& refuse, bool on) -> Entry {
                           QV_TRY(const PermissionChoices choices, parse_permission_lists(give, refuse));
                           return module->downloads->install(
                               ticket, {.digest = hash, .permissions = choices, .enable = on});
                       });
    commands.implement("plugins", "devFolder",
                       [module](const string& path) { return link_developer_folder(module->folders, path); });
    commands.implement("plugins", "devLinks", [module] { return list_developer_links(module->folders); });
    commands.implement("plugins", "devLink", [module](const string& id, const string& path, bool reload) {
        return link_developer_folder(module->folders, path, LinkExpectation{id, reload});
    });
}

void add_changes(commands::Commands& commands, const Module& module, ForgetPlugin forget) {
    const auto order = std::make_shared<ChangeOrder>();
    implement_change(commands, order, "setEnabled",
                     [module](const string& id, bool on, const string& hash, const Names& give,
                              const Names& refuse) -> Entry {
                         QV_TRY(const PermissionChoices choices, parse_permission_lists(give, refuse));
                         return on ? enable_plugin(module->folders, id, hash, choices)
                                   : disable_plugin(module->folders, id);
                     });
    implement_change(commands, order, "setLevel", [module](const string& id, const string& name) -> Result<> {
        QV_TRY(const PluginLevel level, from_json<PluginLevel>(Json(name)));
        return set_plugin_level(module->folders, id, level);
    });
    implement_change(commands, order, "setPermission",
                     [module](const string& id, const string& name, bool on) -> Result<> {
                         QV_TRY(const Permission permission, from_json<Permission>(Json(name)));
                         return set_optional_permission(module->folders, id, permission, on);
                     });
    implement_change(commands, order, "remove", [module, forget = std::move(forget)](const string& id) {
        return remove_plugin(module->folders, id, forget);
    });
}

}  // namespace

void add_plugin_commands(commands::Commands& commands, const Module& module, ForgetPlugin forget) {
    add_listing(commands, module, forget);
    add_fetching(commands, module);
    add_installing(commands, module);
    add_changes(commands, module, std::move(forget));
}

}  // namespace qv::plugins
