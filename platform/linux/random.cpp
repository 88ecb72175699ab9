#include "platform/random.h"

#include <sys/random.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "base/digest.h"

namespace qv::platform {

void fill_random(std::span<std::uint8_t> bytes) {
    while (!bytes.empty()) {
        const ssize_t count = ::getrandom(bytes.data(), bytes.size(), 0);
        if (count > 0) {
            bytes = bytes.subspan(static_cast<std::size_t>(count));
        } else if (errno != EINTR) {
            std::abort();  // a kernel without random numbers; going on would make guessable keys
        }
    }
}

double random_fraction() {
    constexpr int bits = std::numeric_limits<double>::digits;
    return std::ldexp(static_cast<double>(random_number<std::uint64_t>() >> (64 - bits)), -bits);
}

std::string random_hex(std::size_t byte_count) {
    Bytes bytes(byte_count);
    fill_random(bytes);
    return hex(bytes);
}

}  // namespace qv::platform
