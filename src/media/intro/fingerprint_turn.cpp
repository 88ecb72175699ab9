#include "src/media/intro/fingerprint_turn.h"

#include <condition_variable>
#include <mutex>

#include "platform/clock.h"
#include "src/media/intro/fingerprint_source.h"

namespace qv::media {
namespace {

struct Turns {
    std::mutex mutex;
    std::condition_variable ended;
    std::uint64_t latest = 0;
    platform::Clock::time_point end;  // of the latest; past when nobody has a turn
};

Turns& turns() {
    static auto& turns = *new Turns;
    return turns;
}

}  // namespace

FingerprintTurn::FingerprintTurn() {
    Turns& all = turns();
    std::unique_lock lock(all.mutex);
    while (platform::Clock::now() < all.end) {
        const auto end = all.end;  // a copy, since it changes while this waits
        all.ended.wait_until(lock, end);
    }
    all.end = platform::Clock::now() + fingerprint_timeout;
    number_ = ++all.latest;
}

FingerprintTurn::~FingerprintTurn() {
    Turns& all = turns();
    const std::scoped_lock lock(all.mutex);
    if (number_ != all.latest) return;  // it was too long
    all.end = {};
    all.ended.notify_one();
}

}  // namespace qv::media
