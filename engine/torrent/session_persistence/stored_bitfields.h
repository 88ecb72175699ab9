// Keeps each torrent's have-bitfield in a ".bitv" file of the session folder, for a fast resume.
#pragma once

#include <filesystem>

#include "engine/torrent/storage/have_bitfield.h"

namespace qv::engine {

class StoredBitfields final : public BitfieldFactory {
public:
    StoredBitfields(std::filesystem::path folder, net::Semaphore disk_permits)
        : folder_(std::move(folder)), disk_permits_(std::move(disk_permits)) {}

    net::Task<Result<std::optional<HaveBitfield>>> load_bitfield(Id160 info_hash) override;
    net::Task<Result<>> clear_bitfield(Id160 info_hash) override;
    // A failure leaves an earlier file as it was.
    net::Task<Result<HaveBitfield>> store_initial_bitfield(Id160 info_hash, Bitfield bits) override;

private:
    std::filesystem::path folder_;
    net::Semaphore disk_permits_;
};

}  // namespace qv::engine
