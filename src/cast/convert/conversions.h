// The one live conversion to H.264, for films whose picture a receiver cannot decode.
//
//     auto turn = conversions.supersede();                                         // when it is asked for
//     QV_TRY(auto status, conversions.run_conversion_job(args, std::move(turn)));  // on the blocking pool
//
// Any thread.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "platform/locked.h"
#include "src/cast/cache/cast_cache.h"
#include "src/cast/convert/conversion_plan.h"
#include "src/media/ffmpeg/conversion_job.h"

namespace qv::cast {

struct Conversion {
    std::shared_ptr<media::ConversionJob> job;
    ConversionStatus status;
    CastCache::SharedClaim folder;
};

class Conversions {
public:
    struct Turn {
        std::uint64_t generation = 0;
        std::optional<Conversion> superseded;

        // Blocks until that one's ffmpeg has ended and its output is deleted.
        void clean_up();
    };

    explicit Conversions(std::shared_ptr<CastCache> cache) : cache_(std::move(cache)) {}

    // Cancels the conversion that runs or is starting, without blocking.
    Turn supersede();
    // At exit: the same, and none starts any more.
    Turn close();

    // Blocks until the first output is there; an encoder that fails at once is followed by the next. Fails
    // with "unreadable", "no_video", "no_ffmpeg", "no_encoder", "encoder_failed", "no_space", "canceled",
    // "the disk does not answer", or the words of plan_conversion or of the system.
    Result<ConversionStatus> run_conversion_job(const ConvertArgs& args, Turn turn);

    // One that has ended stays here until the next start or stop.
    std::optional<Conversion> current() const { return slot_.get().conversion; }

    // The name of the best encoder that works here. Blocks.
    std::optional<std::string> probe_encoder();

private:
    struct Slot {
        std::uint64_t generation = 0;
        std::optional<Conversion> conversion;
        bool closed = false;
    };

    Result<ConversionStatus> start(const ConvertArgs& args, std::uint64_t generation);
    Result<Conversion> set_up(ConversionPlan plan, media::H264Encoder encoder);
    Result<> run_until_first_output(const Conversion& conversion, std::uint64_t first_segment,
                                    std::uint64_t generation);

    const std::shared_ptr<CastCache> cache_;
    media::EncoderProbe encoders_;
    platform::Locked<Slot> slot_;
};

}  // namespace qv::cast
