// Fingerprints, which cost seconds to make: a few in memory, and those of what is not private in a folder of
// at most 16 MiB, from which the least recently used go. Any thread; blocks on the disk.
#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "platform/locked.h"
#include "src/media/cache/cache_files.h"
#include "src/media/cache/cache_store.h"
#include "src/media/intro/fingerprint.h"

namespace qv::media {

using SharedFingerprint = std::shared_ptr<const AudioFingerprint>;

class FingerprintCache {
public:
    explicit FingerprintCache(CacheStore& store) : store_(store) {}

    // Null when it is neither in memory nor on the disk.
    SharedFingerprint find(const FingerprintKey& key, SoundWindow window);

    void keep_in_memory(const FingerprintKey& key, SoundWindow window, SharedFingerprint fingerprint);
    // Does nothing when the source is private or was forgotten after the job began. A failure is logged.
    void write_file(const FingerprintKey& key, SoundWindow window, const AudioFingerprint& fingerprint,
                    const CacheJob& job);

    // Deletes the files of a source, also those made while it was a part of a torrent.
    void remove(const CacheStore::Lock& lock, const std::string& source);
    // Damaged files go as well.
    void remove_where(const CacheStore::Lock& lock, const SourceFilter& filter);

    // For a plugin that is removed: drops from memory and disk whatever has a key text with this beginning.
    void forget_keys_with_prefix(std::string_view prefix);

private:
    std::filesystem::path path_of(std::string_view key_text, SoundWindow window) const;
    SharedFingerprint read_file(const FingerprintKey& key, SoundWindow window);

    CacheStore& store_;
    platform::Locked<std::map<std::pair<FingerprintKey, SoundWindow>, SharedFingerprint>> memory_;
};

}  // namespace qv::media
