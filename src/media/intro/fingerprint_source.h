// Where the sound of an episode comes from. A local file is one kind; torrents and plugins bring their own.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>

#include "base/result.h"
#include "src/media/decode/media_input.h"
#include "src/media/disk_wait.h"
#include "src/media/intro/fingerprint.h"

namespace qv::media {

// For a local file or a part of a torrent, from the opening to the finished fingerprint.
inline constexpr std::chrono::seconds fingerprint_timeout{15};

// One fingerprinting of one window. It lives until that has ended, so it may hold a lock, and log when it
// goes. Its functions are called in their order, on one thread that may block; after `key` only if the caches
// have nothing.
class FingerprintReading {
public:
    virtual ~FingerprintReading() = default;

    virtual FingerprintKey key() const = 0;

    // The probed input. Its guard's limits end the reading, and it is destroyed before this object. Streams
    // that are expensive to read may be marked as discarded.
    virtual Result<MediaInput> open() = 0;

    // False throws the fingerprint away, as when bytes were missing.
    virtual bool was_complete() const { return true; }

    // Calls `write_file` unless the fingerprint must no longer be kept, as when its plugin was removed
    // meanwhile.
    virtual void keep(const std::function<void()>& write_file) { write_file(); }
};

struct FingerprintSource {
    // Equal for the same episode: a path, or a plugin film's stable name.
    std::string identity;
    std::function<Result<std::unique_ptr<FingerprintReading>>(SoundWindow)> begin_reading;
};

// `source` is the file's path or "file:" address. `disk` belongs to whoever waits for the search.
FingerprintSource local_file_source(const std::string& source,
                                    std::shared_ptr<DiskWatch> disk = std::make_shared<DiskWatch>());

}  // namespace qv::media
