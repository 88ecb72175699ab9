#include "net/resolve.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>

#include <atomic>

#include "net/runtime.h"
#include "tests/support/eventually.h"
#include "tests/support/results.h"

namespace {
constexpr std::string_view slow_host = "slow.invalid";
constinit std::atomic<int> slow_lookups = 0;
constinit std::atomic<bool> released = false;
}  // namespace

// Replaces the C library's, so that the look-up of one name lasts until the test releases it.
extern "C" int getaddrinfo(const char* host, const char* service, const addrinfo* hints, addrinfo** found) {
    if (host == nullptr || host != slow_host) {
        const auto original = reinterpret_cast<decltype(&getaddrinfo)>(::dlsym(RTLD_NEXT, "getaddrinfo"));
        return original(host, service, hints, found);
    }
    ++slow_lookups;
    released.wait(false);
    return EAI_NONAME;
}

namespace qv::net {
namespace {

using namespace std::chrono_literals;

TEST(Resolve, LookUpsAreBoundedAlsoWhenTheirCallersHaveGone) {
    constexpr int bound = 64;
    slow_lookups = 0;
    released = false;
    for (int i = 0; i < 2 * bound; ++i)
        EXPECT_FALSE(block_on(with_timeout(1ms, resolve(std::string(slow_host), 80))));
    EXPECT_TRUE(test::eventually([] { return slow_lookups >= bound; }));
    EXPECT_OK(block_on(resolve("127.0.0.1", 80))) << "an address needs no look-up";
    const auto waiting = spawn(resolve("localhost", 80));
    EXPECT_FALSE(block_on(with_timeout(50ms, waiting.ended())));

    released = true;
    released.notify_all();
    EXPECT_OK(block_on(waiting.result()).value());
    EXPECT_EQ(slow_lookups, bound);
}

}  // namespace
}  // namespace qv::net
