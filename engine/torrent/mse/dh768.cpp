#include "engine/torrent/mse/dh768.h"

#include <openssl/bn.h>

#include <memory>

#include "base/digest.h"
#include "platform/random.h"

namespace qv::engine {
namespace {

using BigNumber = std::unique_ptr<BIGNUM, decltype(&BN_clear_free)>;

BigNumber big_number(ByteView bytes) {
    return {BN_bin2bn(bytes.data(), static_cast<int>(bytes.size()), nullptr), BN_clear_free};
}

Result<DhNumber> power_mod_prime(const DhNumber& base, ByteView exponent) {
    const std::unique_ptr<BN_CTX, decltype(&BN_CTX_free)> scratch(BN_CTX_new(), BN_CTX_free);
    const BigNumber a = big_number(base);
    const BigNumber x = big_number(exponent);
    const BigNumber p = big_number(dh_prime());
    const BigNumber power(BN_new(), BN_clear_free);
    DhNumber bytes{};
    if (!scratch || !a || !x || !p || !power ||
        BN_mod_exp_mont_consttime(power.get(), a.get(), x.get(), p.get(), scratch.get(), nullptr) != 1 ||
        BN_bn2binpad(power.get(), bytes.data(), static_cast<int>(bytes.size())) < 0) {
        return fail("MSE key agreement ran out of memory");
    }
    return bytes;
}

constexpr DhNumber two() {
    DhNumber number{};
    number.back() = 2;
    return number;
}

}  // namespace

const DhNumber& dh_prime() {
    static const DhNumber prime = *parse_hex<sizeof(DhNumber)>(
        "FFFFFFFFFFFFFFFFC90FDAA22168C234C4C6628B80DC1CD129024E088A67CC74020BBEA63B139B22514A08798E3404DD"
        "EF9519B3CD3A431B302B0A6DF25F14374FE1356D6D51C245E485B576625E7EC6F44C42E9A63A36210000000000090563");
    return prime;
}

Result<DhKeyPair> generate_dh_keypair() {
    DhKeyPair pair{};
    while (pair.private_exponent == decltype(pair.private_exponent){})
        platform::fill_random(pair.private_exponent);
    QV_TRY(pair.public_value, power_mod_prime(two(), pair.private_exponent));
    return pair;
}

Result<DhNumber> compute_shared_secret(const DhKeyPair& ours, const DhNumber& remote) {
    // Both sides of these comparisons are public, so their timing gives nothing away.
    DhNumber highest = dh_prime();
    highest.back() -= 2;
    if (remote < two() || remote > highest)
        return fail("MSE degenerate remote DH key", ErrorKind::invalid_input);
    return power_mod_prime(remote, ours.private_exponent);
}

}  // namespace qv::engine
