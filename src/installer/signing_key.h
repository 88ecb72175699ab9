// The maker's secret Ed25519 key (RFC 8032). Its file holds 64 hexadecimal digits.
#pragma once

#include <filesystem>
#include <string>

#include "base/bytes.h"
#include "base/result.h"
#include "base/signature.h"

namespace qv::installer {

class SigningKey {
public:
    // Makes a new key in a new file that only this user can read.
    static Result<SigningKey> create(const std::filesystem::path& file);
    static Result<SigningKey> load(const std::filesystem::path& file);

    // Both in hexadecimal.
    Result<std::string> public_key() const;
    Result<std::string> sign(ByteView message) const;

private:
    explicit SigningKey(const Ed25519Key& secret) : secret_(secret) {}
    Ed25519Key secret_;
};

}  // namespace qv::installer
