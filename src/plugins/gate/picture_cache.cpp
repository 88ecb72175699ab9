#include "src/plugins/gate/picture_cache.h"

#include <algorithm>
#include <utility>

namespace qv::plugins {
namespace {

constexpr std::size_t max_bytes = 32 << 20;
constexpr std::size_t max_entries = 4096;  // keeps a search short, however small they are

}  // namespace

PictureCache::Picture PictureCache::find(const std::string& plugin, const std::string& address) {
    const std::scoped_lock lock(mutex_);
    const auto found = std::ranges::find_if(
        entries_, [&](const Entry& entry) { return entry.address == address && entry.plugin == plugin; });
    if (found == entries_.end()) return nullptr;
    entries_.splice(entries_.begin(), entries_, found);
    return found->picture;
}

std::uint64_t PictureCache::generation(const std::string& plugin) {
    const std::scoped_lock lock(mutex_);
    return generations_[plugin];
}

void PictureCache::keep(const std::string& plugin, const std::string& address, Picture picture,
                        std::uint64_t began) {
    const std::scoped_lock lock(mutex_);
    if (generations_[plugin] != began) return;
    entries_.remove_if(
        [&](const Entry& entry) { return entry.address == address && entry.plugin == plugin; });
    entries_.push_front({plugin, address, std::move(picture)});
    std::size_t bytes = 0;
    for (const Entry& entry : entries_) bytes += entry.size();
    for (; bytes > max_bytes || entries_.size() > max_entries; entries_.pop_back())
        bytes -= entries_.back().size();
}

void PictureCache::forget_plugin(const std::string& plugin) {
    const std::scoped_lock lock(mutex_);
    ++generations_[plugin];
    entries_.remove_if([&](const Entry& entry) { return entry.plugin == plugin; });
}

}  // namespace qv::plugins
