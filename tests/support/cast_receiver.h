// cast_receiver.py on a host of its own, at 192.168.NETWORK.2 on its interface "v1". For a test that runs in
// its own network.
#pragma once

#include <fmt/core.h>

#include <filesystem>
#include <optional>
#include <sstream>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "platform/files.h"
#include "tests/support/network_namespace.h"
#include "tests/support/temporary_folder.h"

namespace qv::test {

class CastReceiver {
public:
    // Only one with a name answers the sweep.
    explicit CastReceiver(const std::string& name = "", int network = 77) {
        const auto address = [&](int last) { return fmt::format("192.168.{}.{}", network, last); };
        connect_to(host, {fmt::format("v{}", network), address(1) + "/29"}, {"v1", address(2) + "/29"});
        std::vector<std::string> arguments{QV_SOURCE_FOLDER "/tests/support/cast_receiver.py", address(2),
                                           folder_.path()};
        if (!name.empty()) arguments.push_back(name);
        program_ = platform::start_program(host.command({.program = "/usr/bin/python3",
                                                         .arguments = std::move(arguments),
                                                         .output = platform::Stream::pipe,
                                                         .errors = platform::Stream::same}))
                       .value();
        if (program_->output.next_line() != "ready") throw std::runtime_error("the receiver did not start");
    }

    // The entries of its diary that are of a type.
    std::vector<std::string> diary(const std::string& type) const {
        std::vector<std::string> entries;
        std::istringstream lines(platform::read_file(folder_.path() / "receiver.log").value_or(""));
        for (std::string line; std::getline(lines, line);) {
            if (line.starts_with(R"({"type":")" + type + '"')) entries.push_back(line);
        }
        return entries;
    }
    // The entry for a film that it has decoded to its end.
    static std::string played(int seconds, int frames) {
        return fmt::format(R"({{"type":"played","seconds":{},"frames":{}}})", seconds, frames);
    }

    const NetworkHost host;

private:
    const TemporaryFolder folder_;
    std::optional<platform::Started> program_;
};

}  // namespace qv::test
