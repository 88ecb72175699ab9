// The tokens that the gate has handed out, and what it has refused. Any thread; nothing here waits.
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "src/plugins/disk/reach.h"

namespace qv::plugins {

// What one film may reach: no more than its plugin could when the film was opened.
struct FilmGrant {
    std::string token;
    std::string plugin;
    PluginReach reach;
};

// Tokens are 32 hex digits, and are compared in constant time.
class GateRegistry {
public:
    // Returns the film's token. The newest 64 grants are kept.
    std::string add_film(std::string plugin, PluginReach reach);
    // Null for an unknown token.
    std::shared_ptr<const FilmGrant> find_film(std::string_view token) const;

    // The same for a plugin until it is forgotten.
    std::string picture_token(const std::string& plugin);
    std::optional<std::string> plugin_of_picture_token(std::string_view token) const;

    // The newest 20 are kept; a text that equals the last is not added.
    void record_refusal(const std::string& plugin, std::string text);
    std::vector<std::string> take_refusals(const std::string& plugin);

    void forget_plugin(const std::string& plugin);

private:
    mutable std::mutex mutex_;  // guards what follows
    std::deque<std::shared_ptr<const FilmGrant>> films_;
    std::map<std::string, std::string> picture_tokens_;  // by plugin
    std::map<std::string, std::vector<std::string>> refusals_;
};

}  // namespace qv::plugins
