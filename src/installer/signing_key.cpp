#include "src/installer/signing_key.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <memory>

#include "base/digest.h"
#include "base/text.h"
#include "platform/files.h"

namespace qv::installer {

namespace {

std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key_pair_of(const Ed25519Key& secret) {
    return {EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, secret.data(), secret.size()),
            EVP_PKEY_free};
}

}  // namespace

Result<SigningKey> SigningKey::create(const std::filesystem::path& file) {
    Ed25519Key secret;
    if (RAND_priv_bytes(secret.data(), sizeof secret) != 1) return fail("no random numbers for a key");
    QV_TRY(with_context(platform::create_file(file, hex(secret) + "\n", platform::Access::owner_only),
                        path_text(file)));
    return SigningKey(secret);
}

Result<SigningKey> SigningKey::load(const std::filesystem::path& file) {
    QV_TRY(const auto text, with_context(platform::read_file(file), path_text(file)));
    const auto secret = parse_hex<sizeof(Ed25519Key)>(trim(text));
    if (!secret) return fail(path_text(file) + " does not hold 64 hexadecimal digits");
    return SigningKey(*secret);
}

Result<std::string> SigningKey::public_key() const {
    const auto pair = key_pair_of(secret_);
    Ed25519Key key;
    std::size_t size = key.size();
    if (!pair || EVP_PKEY_get_raw_public_key(pair.get(), key.data(), &size) != 1)
        return fail("the key is not usable");
    return hex(key);
}

Result<std::string> SigningKey::sign(ByteView message) const {
    const auto pair = key_pair_of(secret_);
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    std::array<std::uint8_t, 64> signature;
    std::size_t size = signature.size();
    if (!pair || !context || EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, pair.get()) != 1 ||
        EVP_DigestSign(context.get(), signature.data(), &size, message.data(), message.size()) != 1) {
        return fail("signing failed");
    }
    return hex(signature);
}

}  // namespace qv::installer
