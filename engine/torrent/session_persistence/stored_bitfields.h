// Keeps each torrent's have-bitfield in a ".bitv" file of the session folder, for a fast resume.
#pragma once

#include <filesystem>

#include "engine/torrent/storage/have_bitfield.h"

namespace qv::engine {

class StoredBitfields final : public BitfieldFactory {
public:
    explicit StoredBitfields(std::filesystem::path folder) : folder_(std::move(folder)) {}

    net::Task<Result<std::optional<HaveBitfield>>> load_bitfield(Id160 info_hash,
                                                                 net::Semaphore disk_permits) override;
    net::Task<Result<>> clear_bitfield(Id160 info_hash) override;
    // A failure leaves an earlier file as it was.
    net::Task<Result<HaveBitfield>> store_initial_bitfield(Id160 info_hash, Bitfield bits,
                                                           net::Semaphore disk_permits) override;

private:
    const std::filesystem::path folder_;
};

}  // namespace qv::engine
