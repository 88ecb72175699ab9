#include "src/plugins/commands/gate_commands.h"

#include <fmt/core.h>

#include <algorithm>
#include <utility>

#include "net/on_pool.h"
#include "platform/environment.h"
#include "src/home/logs/mpv_log.h"
#include "src/media/intro/shared_intro.h"
#include "src/media/services/media_services.h"
#include "src/plugins/commands/change_order.h"
#include "src/plugins/disk/lookup.h"
#include "src/plugins/gate/film_cookies.h"
#include "src/plugins/gate/film_reads.h"
#include "src/plugins/gate/origin_grants.h"

namespace qv::plugins {
namespace {

using Texts = std::vector<std::string>;

Result<std::string> film_proxy(Gate& gate, const std::string& id) {
    QV_TRY(home::begin_private_log());
    // FFmpeg would go past the proxy to the hosts that it names.
    for (const char* variable : {"no_proxy", "NO_PROXY"}) {
        if (platform::environment_bytes(variable).value_or("").empty()) continue;
        return fail(
            "the player was started with NO_PROXY set: a plugin's film cannot be held to its addresses");
    }
    QV_TRY(PluginReach reach, require_net_or_media_hosts(gate.folders, id));
    QV_TRY(const auto port, gate.open_gate_listener());
    return fmt::format("http://film:{}@127.0.0.1:{}", gate.registry.add_film(id, std::move(reach)), port);
}

Result<std::string> picture_address(Gate& gate, const std::string& id) {
    QV_TRY(require_net_or_media_hosts(gate.folders, id));
    QV_TRY(const auto port, gate.open_gate_listener());
    return fmt::format("http://127.0.0.1:{}/p/{}/", port, gate.registry.picture_token(id));
}

Result<> blank_log(Texts values, std::string url) {
    values.push_back(std::move(url));
    const auto folder = home::mpv_log_folder();
    if (home::current_mpv_log_file().get() != folder / "mpv.log") return {};
    QV_TRY(with_context(home::blank_mpv_log(folder, values), "mpv's log"));
    return {};
}

Result<> check_comparable(const Film& film, const std::vector<Film>& others) {
    if (std::ranges::any_of(others, [&](const Film& other) { return other.plugin != film.plugin; })) {
        return fail("a film is compared only with another of its own plugin");
    }
    const auto is_own = [prefix = fmt::format("plugin://{}/", film.plugin)](const Film& each) {
        return each.reference.starts_with(prefix);
    };
    if (!is_own(film) || !std::ranges::all_of(others, is_own)) {
        return fail("a film is kept under its own plugin's reference");
    }
    return {};
}

// Checks at once, and returns the search.
Result<net::Task<Result<Json>>> skip_find(const std::shared_ptr<Gate>& gate,
                                          const std::shared_ptr<media::MediaServices>& media,
                                          const std::string& kind, const Json& given_film,
                                          const Json& given_others) {
    QV_TRY(const Film film, with_context(deserialize_film(given_film), "film"));
    QV_TRY(const auto others, with_context(from_json<std::vector<Film>>(given_others), "others"));
    QV_TRY(check_comparable(film, others));
    if (kind != "intro" && kind != "credits") return fail("no search called " + kind);

    const auto window = kind == "intro" ? media::SoundWindow::opening : media::SoundWindow::ending;
    std::vector<media::FingerprintSource> neighbours;
    for (const Film& other : others) neighbours.push_back(plugin_film_source(gate, other));
    if (window == media::SoundWindow::opening && !neighbours.empty()) neighbours.resize(1);
    return net::on_pool([media, episode = plugin_film_source(gate, film), neighbours, window,
                         began = media->store.generation()]() -> Result<Json> {
        QV_TRY(const auto range,
               media::find_skip_range(media->fingerprints, episode, neighbours, window, began));
        return media::serialize_time_range(range);
    });
}

void add_origin_commands(commands::Commands& commands, const PluginFolders& folders) {
    const auto order = std::make_shared<ChangeOrder>();
    implement_change(commands, order, "grantOrigin",
                     [folders](const std::string& id, const std::string& address, const Texts& addresses) {
                         return grant_origin(folders, id, address, addresses);
                     });
    implement_change(commands, order, "revokeOrigin",
                     [folders](const std::string& id, const std::string& origin) {
                         return revoke_origin(folders, id, origin);
                     });
    implement_change(
        commands, order, "pinOrigin",
        [folders](const std::string& id, const std::string& origin, const std::string& fingerprint) {
            return pin_origin(folders, id, origin, fingerprint);
        });
    commands.implement("plugins", "privateAddresses", resolve_private_addresses);
}

}  // namespace

void add_gate_commands(commands::Commands& commands, const std::shared_ptr<Gate>& gate,
                       const std::shared_ptr<media::MediaServices>& media) {
    add_origin_commands(commands, gate->folders);
    commands.implement("plugins", "filmProxy", [gate](std::string id) { return film_proxy(*gate, id); });
    commands.implement("plugins", "pictures", [gate](std::string id) { return picture_address(*gate, id); });
    commands.implement("plugins", "filmCookies", [gate](std::string id, std::string url, Texts others) {
        return film_cookies(*gate, id, url, others);
    });
    commands.implement("plugins", "blankLog", blank_log);
    commands.implement("plugins", "refusals",
                       [gate](std::string id) { return gate->registry.take_refusals(id); });
    commands.implement_in_call_order("plugins", "skipFind",
                                     [gate, media](std::string kind, Json film, Json others) {
                                         return skip_find(gate, media, kind, film, others);
                                     });
}

}  // namespace qv::plugins
