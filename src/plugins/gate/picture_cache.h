// The pictures that plugins have shown, in memory: 32 MiB, from which the least recently used go. Any thread.
#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>

namespace qv::plugins {

class PictureCache {
public:
    using Picture = std::shared_ptr<const std::string>;

    // Null when it is not there.
    Picture find(const std::string& plugin, const std::string& address);

    // To be read before a fetch. `keep` does nothing when the plugin was forgotten since.
    std::uint64_t generation(const std::string& plugin);
    void keep(const std::string& plugin, const std::string& address, Picture picture, std::uint64_t began);

    void forget_plugin(const std::string& plugin);

private:
    struct Entry {
        std::string plugin;
        std::string address;
        Picture picture;

        std::size_t size() const { return address.size() + picture->size(); }
    };

    std::mutex mutex_;          // guards what follows
    std::list<Entry> entries_;  // the most recently used first
    std::map<std::string, std::uint64_t> generations_;
};

}  // namespace qv::plugins
