// nginx as the far end of a download, in a test that has a network of its own (network_namespace.h).
//
//     const Nginx nginx(folder / "releases", "max_ranges 0;");
//     … nginx.url("/file") …
//     EXPECT_EQ(nginx.requests(1), std::vector<std::string>{"/file bytes=100- 200"});
#pragma once

#include <fmt/core.h>
#include <gtest/gtest.h>

#include <fstream>
#include <string>
#include <vector>

#include "platform/files.h"
#include "platform/processes.h"
#include "tests/support/eventually.h"
#include "tests/support/temporary_folder.h"

namespace qv::test {

class Nginx {
public:
    // `directives` go into its server block.
    explicit Nginx(const std::filesystem::path& root, std::string_view directives = "")
        : process_(start(root, directives)) {
        EXPECT_TRUE(
            eventually([&] { return platform::is_file(folder_ / "pid"); }));  // written once it listens
    }
    ~Nginx() {
        process_.kill();
        process_.wait();
    }

    static std::string url(std::string_view path = "") { return fmt::format("http://{}{}", address, path); }

    // Path, Range header (or "-") and status of each, once so many have been answered.
    std::vector<std::string> requests(std::size_t count) const {
        std::vector<std::string> lines;
        EXPECT_TRUE(eventually([&] {
            lines.clear();
            std::ifstream log(folder_ / "requests");
            for (std::string line; std::getline(log, line);) lines.push_back(line);
            return lines.size() >= count;
        }));
        return lines;
    }

private:
    static constexpr std::string_view address = "127.0.0.1:8080";

    platform::Process start(const std::filesystem::path& root, std::string_view directives) const {
        std::ofstream(folder_ / "nginx.conf") << fmt::format(
            R"(daemon off; master_process off; user root; pid pid;
               events {{}}
               http {{
                   log_format short '$request_uri $http_range $status'; access_log requests short;
                   client_body_temp_path t; proxy_temp_path t; fastcgi_temp_path t; uwsgi_temp_path t;
                   scgi_temp_path t;
                   server {{ listen {}; root {}; {} }}
               }})",
            address, root.native(), directives);
        return platform::start_program(
                   {.program = "/usr/sbin/nginx",
                    .arguments = {"-p", folder_.path(), "-c", "nginx.conf", "-e", "stderr"},
                    .errors = platform::Stream::same})
            .value()
            .process;
    }

    const TemporaryFolder folder_;
    const platform::Process process_;
};

}  // namespace qv::test
