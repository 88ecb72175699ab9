// Tests that dial, sweep or multicast run in namespaces of their own, from where no packet can leave. They
// need no root.
//
//     TEST(Discovery, FindsTheReceiver) {
//         RUN_IN_OWN_NETWORK();  // the first line; here there is only "lo"
//         const NetworkHost far;
//         connect_to(far, {"v0", "192.168.77.1/24"}, {"v1", "192.168.77.2/24"});
//         const auto receiver = platform::start_program(far.command({.program = "/usr/bin/receiver"}));
//         …
//     }
//
// The test's program starts once more, for this test alone, as root of new user, network, mount and process
// namespaces; whatever it starts there ends with it. A fixture's constructor and SetUp also run outside, so
// they must not touch the network. Where the machine allows no namespaces the test is skipped, which
// QV_TEST_NO_SKIP (set by .ci/run) makes a failure.
//
// Build networks from veth pairs, bridges and tbf: not every kernel has dummy, tun or netem.
#pragma once

#include <fcntl.h>
#include <fmt/core.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <unistd.h>

#include <future>
#include <stdexcept>
#include <string>
#include <utility>

#include "platform/descriptor.h"
#include "platform/environment.h"
#include "platform/processes.h"
#include "platform/program.h"
#include "tests/support/temporary_folder.h"

namespace qv::test {

inline bool in_own_network() { return platform::environment_text("QV_TEST_OWN_NETWORK").has_value(); }

// The same command, run in new namespaces. For benchmarks; a test has RUN_IN_OWN_NETWORK.
inline platform::Command with_own_network(platform::Command command) {
    // Displays are numbered by what is free in the network, so their socket files and compiled keymaps must
    // be apart as well. The shell stays as the first process, which ignores signals and collects orphans.
    std::vector<std::string> arguments{"--map-root-user",
                                       "--net",
                                       "--mount",
                                       "--pid",
                                       "--fork",
                                       "--kill-child",
                                       "--mount-proc",
                                       "--",
                                       "/bin/sh",
                                       "-ec",
                                       R"(export PATH=$PATH:/usr/sbin:/sbin
                                          ip link set lo up
                                          mount -t sysfs sysfs /sys 2>/dev/null || true
                                          mkdir -p -m 1777 /tmp/.X11-unix
                                          mount -t tmpfs tmpfs /tmp/.X11-unix
                                          mount -t tmpfs tmpfs /var/lib/xkb
                                          "$0" "$@" || exit)",
                                       command.program.native()};
    command.arguments.insert(command.arguments.begin(), arguments.begin(), arguments.end());
    command.program = "/usr/bin/unshare";
    command.environment.push_back({"QV_TEST_OWN_NETWORK", "1"});
    return command;
}

inline void rerun_test_in_own_network() {
    const auto probe = platform::run_program(with_own_network({.program = "/bin/true"}));
    if (!probe || probe->exit_code != 0) {
        const std::string reason = probe ? probe->errors : probe.error().message();
        if (platform::environment_text("QV_TEST_NO_SKIP")) FAIL() << "no network namespace: " << reason;
        GTEST_SKIP() << "no network namespace: " << reason;
    }
    const auto* test = testing::UnitTest::GetInstance()->current_test_info();
    const TemporaryFolder temporary;  // what is mounted in there, the test itself cannot clear away
    const auto rerun = platform::start_program(with_own_network(
        {.program = platform::program_path().value(),
         .arguments = {fmt::format("--gtest_filter={}.{}", test->test_suite_name(), test->name())},
         .environment = {{"TMPDIR", temporary.path().native()}},
         .output = platform::Stream::same,
         .errors = platform::Stream::same}));
    EXPECT_EQ(rerun.value().process.wait(), 0) << "the test failed in its own network; see above";
}

namespace detail {
inline void run_setup(platform::Command command) {
    if (!in_own_network()) throw std::logic_error("this would change the machine's own network");
    const auto finished = platform::run_program(command).value();
    if (finished.exit_code != 0) throw std::runtime_error(command.arguments.back() + ": " + finished.errors);
}
inline platform::Command shell(const std::string& script) {
    return {.program = "/bin/sh", .arguments = {"-ec", script}};
}
}  // namespace detail

// Runs lines of `ip`, `tc` and their like in the test's own network. Throws when one fails.
inline void configure_network(const std::string& script) { detail::run_setup(detail::shell(script)); }

// A further machine: a network namespace with its own "lo", which shares the files with the test.
class NetworkHost {
public:
    NetworkHost() : namespace_(std::async(std::launch::async, new_namespace).get()) {
        configure("ip link set lo up");
    }

    // Names it to `ip link set … netns`.
    std::string path() const { return fmt::format("/proc/{}/fd/{}", ::getpid(), namespace_.get()); }

    // The same command, run on this host.
    platform::Command command(platform::Command command) const {
        command.arguments.insert(command.arguments.begin(),
                                 {"--net=" + path(), "--", command.program.native()});
        command.program = "/usr/bin/nsenter";
        return command;
    }

    // As configure_network, on this host.
    void configure(const std::string& script) const { detail::run_setup(command(detail::shell(script))); }

    // Returns what `work` returns on a thread of this host. Sockets opened there stay on this host, whichever
    // thread uses them later. Let it start no lasting thread: that would stay here, too.
    template <class Work>
    auto run(Work work) const {
        const auto entered = [&] {
            if (::setns(namespace_.get(), CLONE_NEWNET) != 0) throw std::runtime_error("setns failed");
            return work();
        };
        return std::async(std::launch::async, entered).get();
    }

private:
    static platform::Descriptor new_namespace() {
        if (::unshare(CLONE_NEWNET) != 0) throw std::runtime_error("unshare failed");
        return platform::Descriptor(::open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC));
    }

    platform::Descriptor namespace_;
};

struct LinkEnd {
    std::string interface;  // "v0"
    std::string address;    // "192.168.77.1/24"
};

// Joins the test's own network to a host by a veth pair, and waits until the link carries packets.
inline void connect_to(const NetworkHost& host, const LinkEnd& here, const LinkEnd& there) {
    const auto bring_up = [](const LinkEnd& end) {
        return fmt::format("ip addr add {1} dev {0}; ip link set {0} up", end.interface, end.address);
    };
    const auto wait_for_carrier = [](const LinkEnd& end) {
        return fmt::format("until ip link show {} | grep -q 'state UP'; do sleep 0.02; done", end.interface);
    };
    configure_network(fmt::format("ip link add {} type veth peer name {} netns {}; {}", here.interface,
                                  there.interface, host.path(), bring_up(here)));
    host.configure(bring_up(there) + "; " + wait_for_carrier(there));
    configure_network(wait_for_carrier(here));
}

}  // namespace qv::test

#define RUN_IN_OWN_NETWORK() \
    if (!::qv::test::in_own_network()) return ::qv::test::rerun_test_in_own_network()
