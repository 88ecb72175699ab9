// The file that keeps one fingerprint (".qv").
//
//     "QVIF"   u8 1   u32 length, key text   u64 size   u64 version   f64 start   u32 count, u32 items
//     u32 FNV-1a of all that
#pragma once

#include <optional>

#include "base/bytes.h"
#include "src/media/intro/fingerprint.h"

namespace qv::media {

struct FingerprintFile {
    FingerprintKey key;
    AudioFingerprint fingerprint;
};

Bytes build_fingerprint_file(const FingerprintKey& key, const AudioFingerprint& fingerprint);
std::optional<FingerprintFile> parse_fingerprint_file(ByteView bytes);

}  // namespace qv::media
