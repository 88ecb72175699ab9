// One running interface for each data folder: a later launch hands its command line to the one that runs.
#pragma once

#include <chrono>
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
    // This waits 2 seconds for one that is ending, and 4 for one that is starting or busy.
    static Result<std::variant<Launches, HandedOver, Unanswered>> claim(
        const std::filesystem::path& data_folder, const std::vector<std::string>& arguments);

    // Handles later launches from now on; until then they wait. Each has a thread of its own, on which
    // `wait_for_turn` says whether the interface has time for it, and `take` returns its exit code.
    using WaitForTurn = std::function<bool(std::chrono::milliseconds timeout)>;
    using Take = std::function<int(std::vector<std::string> arguments)>;
    Result<> serve(WaitForTurn wait_for_turn, Take take);

    // To be called once. Later launches wait again, for the right to run. So does one that came only just
    // before: nobody has seen what it opened here.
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
