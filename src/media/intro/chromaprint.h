// Chromaprint's default algorithm, by libchromaprint. It links FFmpeg, so it too is loaded at first use.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "base/result.h"

struct ChromaprintContextPrivate;

namespace qv::media {

class Fingerprinter {
public:
    // For mono sound at fingerprint_sample_rate.
    static Result<Fingerprinter> start();

    Result<> feed(std::span<const std::int16_t> samples);
    // The raw items; none for less than three seconds of sound.
    Result<std::vector<std::uint32_t>> finish();

private:
    struct Free {
        void operator()(ChromaprintContextPrivate* context) const;
    };
    Fingerprinter() = default;

    std::unique_ptr<ChromaprintContextPrivate, Free> context_;
};

}  // namespace qv::media
