// The folder in which announcements are kept, locked against other threads and processes for as long as the
// object lives:
//
//     feed.json, feed.json.sig    the last feed that verified
//     state.json                  {"serials": {ADDRESS: 7}, "draw": 37.2, "cached_from": ADDRESS}
//     lock
//
// The two feed files count only while "cached_from" names their address, and it is null while they are
// replaced: a crash leaves a whole pair or none. A damaged state reads as a new one. Blocks on the disk.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>

#include "base/json_record.h"
#include "platform/file_lock.h"

namespace qv::update {

struct SignedFeedFiles {
    std::string feed;
    std::string signature;
};

struct AnnounceState {
    std::map<std::string, std::uint64_t> serials;  // the last accepted one, by feed address
    std::optional<double> draw;
    std::optional<std::string> cached_from;

    static constexpr JsonField json[] = {
        json_field<&AnnounceState::serials>("serials", json_may_miss),
        json_field<&AnnounceState::draw>("draw"),
        json_field<&AnnounceState::cached_from>("cached_from"),
    };
};

class AnnounceFolder {
public:
    // Makes the folder when it is missing, and waits for its lock as long as it takes.
    static std::optional<AnnounceFolder> lock(std::filesystem::path path);

    // 0 before the first.
    std::uint64_t accepted_serial(const std::string& address) const;

    // As they lie on the disk: not verified.
    std::optional<SignedFeedFiles> read_cached_feed(const std::string& address) const;

    // Fails when the serial could not be kept. Files that cannot be written only leave the cache empty.
    Result<> store_feed(const std::string& address, std::uint64_t serial, const SignedFeedFiles& files);

    // The serials and the draw stay.
    void remove_cached_feed();

    // This installation's place in every rollout, 0 <= draw < 100. Drawn at the first call, then kept.
    double announce_draw();

private:
    AnnounceFolder(std::filesystem::path path, platform::FileLock lock);

    Result<> write_state() const;
    void write_state_or_log() const;

    std::filesystem::path path_;
    platform::FileLock lock_;
    AnnounceState state_;
};

}  // namespace qv::update
