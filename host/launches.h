// One running interface for each data folder: a later launch hands its command line to the one that runs.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "base/result.h"
#include "host/host.h"
#include "platform/request_channel.h"

namespace qv::host {

// The right to run for a data folder. The next instance starts only when it is destroyed.
class Launches {
public:
    // First come, first served: returns the right, or what the running instance answered to the arguments.
    // One that is starting or ending is waited for, 2 seconds at most.
    static Result<std::variant<Launches, HandedOver, Unanswered>> claim(
        const std::filesystem::path& data_folder, const std::vector<std::string>& arguments);

    // Handles later launches from now on; until then they wait. `take` runs on threads of its own and returns
    // the exit code of the launch.
    using Take = std::function<int(std::vector<std::string> arguments)>;
    Result<> serve(Take take);

    // Later launches wait again, for the right to run. So does one that `take` has not answered yet: this
    // instance may have had no time left for it.
    void stop();

    Launches(Launches&&) = default;
    Launches& operator=(Launches&&) = default;

private:
    struct Desk;
    explicit Launches(std::shared_ptr<Desk> desk) : desk_(std::move(desk)) {}
    static Result<> answer(platform::RequestChannel& channel, const Desk& desk);
    static Result<> answer_aside(Result<platform::RequestChannel> accepted, std::shared_ptr<const Desk> desk);
    static void accept_all(const std::shared_ptr<Desk>& desk);

    std::shared_ptr<Desk> desk_;
};

}  // namespace qv::host
