#include "src/plugins/gate/gate_registry.h"

#include <utility>

#include "base/signature.h"
#include "platform/random.h"

namespace qv::plugins {
namespace {

constexpr std::size_t max_films = 64;
constexpr std::size_t max_refusals = 20;

}  // namespace

std::string GateRegistry::add_film(std::string plugin, PluginReach reach) {
    const auto grant = std::make_shared<const FilmGrant>(
        FilmGrant{platform::random_token(), std::move(plugin), std::move(reach)});
    const std::scoped_lock lock(mutex_);
    if (films_.size() == max_films) films_.pop_front();
    films_.push_back(grant);
    return grant->token;
}

std::shared_ptr<const FilmGrant> GateRegistry::find_film(std::string_view token) const {
    const std::scoped_lock lock(mutex_);
    for (const auto& grant : films_) {
        if (equals_in_constant_time(grant->token, token)) return grant;
    }
    return nullptr;
}

std::string GateRegistry::picture_token(const std::string& plugin) {
    const std::scoped_lock lock(mutex_);
    return picture_tokens_.try_emplace(plugin, platform::random_token()).first->second;
}

std::optional<std::string> GateRegistry::plugin_of_picture_token(std::string_view token) const {
    const std::scoped_lock lock(mutex_);
    for (const auto& [plugin, own] : picture_tokens_) {
        if (equals_in_constant_time(own, token)) return plugin;
    }
    return std::nullopt;
}

void GateRegistry::record_refusal(const std::string& plugin, std::string text) {
    const std::scoped_lock lock(mutex_);
    auto& texts = refusals_[plugin];
    if (!texts.empty() && texts.back() == text) return;
    if (texts.size() == max_refusals) texts.erase(texts.begin());
    texts.push_back(std::move(text));
}

std::vector<std::string> GateRegistry::take_refusals(const std::string& plugin) {
    const std::scoped_lock lock(mutex_);
    auto taken = refusals_.extract(plugin);
    return taken ? std::move(taken.mapped()) : std::vector<std::string>();
}

void GateRegistry::forget_plugin(const std::string& plugin) {
    const std::scoped_lock lock(mutex_);
    std::erase_if(films_, [&](const auto& grant) { return grant->plugin == plugin; });
    picture_tokens_.erase(plugin);
    refusals_.erase(plugin);
}

}  // namespace qv::plugins
