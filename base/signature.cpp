#include "base/signature.h"

#include <algorithm>
#include <memory>

#include "base/digest.h"
#include "base/text.h"

#include <fmt/core.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>

#include "base/text_parsing.h"

namespace qv {

bool verify_ed25519(ByteView public_key, ByteView message, ByteView signature) {
    if (public_key.size() != 32 || signature.size() != 64) return false;
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(
        EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, public_key.data(), public_key.size()),
        EVP_PKEY_free);
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    return key && context && EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
           EVP_DigestVerify(context.get(), signature.data(), signature.size(), message.data(),
                            message.size()) == 1;
}

std::optional<Ed25519Key> find_ed25519_signer(std::span<const Ed25519Key> keys, ByteView message,
                                              ByteView signature) {
    for (const Ed25519Key& key : keys) {
        if (verify_ed25519(key, message, signature)) return key;
    }
    return std::nullopt;
}

Result<std::vector<Ed25519Key>> parse_ed25519_key_lines(std::string_view text) {
    std::vector<Ed25519Key> keys;
    while (!text.empty()) {
        const std::string_view line = trim(take_line(text));
        if (line.empty() || line.starts_with('#')) continue;
        const auto bytes = parse_hex(line);
        if (!bytes) return fail(fmt::format("not a key: {}", line));
        if (bytes->size() != sizeof(Ed25519Key)) {
            return fail(fmt::format("a key is 32 bytes, not {}: {}", bytes->size(), line));
        }
        std::ranges::copy(*bytes, keys.emplace_back().begin());
    }
    return keys;
}

bool equals_in_constant_time(ByteView a, ByteView b) {
    return a.size() == b.size() && ::CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

}  // namespace qv
