#include "host/launches.h"

#include <chrono>
#include <future>
#include <system_error>
#include <thread>

#include "base/digest.h"
#include "base/json_record.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/request_channel.h"
#include "platform/threads.h"
#include "platform/window.h"

namespace qv::host {
namespace {

using namespace std::chrono_literals;
using platform::RequestChannel;
using platform::RequestServer;

constexpr auto claim_timeout = 2s;  // the viewer waits for a window
// While mpv hangs, the interface waits 2 s for its first answer, and then a moment for each further one.
constexpr auto turn_timeout = 4s;
constexpr auto retry_pause = 50ms;
constexpr auto message_timeout = 5s;

// A player that has the film opens it once it gets on, however slow the machine is, or hangs up as it ends. A
// launch that gave up sooner would open the film twice.
constexpr auto answer_timeout = 30s;

// Whoever closes the window this soon after a film came to it meant the last one: the film takes up to 0.2 s
// to be seen, and mpv 0.1 s to quit. The player's own interface has the same figure.
constexpr auto reaction_time = 500ms;

// The running player says this when it has time for a launch, and hears the arguments only then. So a launch
// that gave up was never handed over, and its film cannot open twice.
constexpr std::string_view invitation = "ready";

struct Launch {
    std::vector<std::string> arguments;
    std::string display;  // where its viewer sits; "" when it has none that answers
    static constexpr JsonField json[] = {json_field<&Launch::arguments>("arguments"),
                                         json_field<&Launch::display>("display")};
};
struct Answer {
    int exit_code = 0;
    bool is_elsewhere = false;  // the viewer of the launch would see nothing of it: it was not taken
    static constexpr JsonField json[] = {json_field<&Answer::exit_code>("exitCode"),
                                         json_field<&Answer::is_elsewhere>("isElsewhere")};
};

std::string channel_name(const std::filesystem::path& data_folder) {
    std::error_code unknown;  // on a read-only disk it may not be there
    const auto real = std::filesystem::weakly_canonical(data_folder, unknown);
    return "quorvane2-launch-" + hex(sha256((unknown ? data_folder : real).native())).substr(0, 16);
}

// Waits for the reaction time, in steps: if the whole player stands still meanwhile, only one of them passes.
// What the viewer did in that time, such as closing the window, arrives during the others.
bool ends_soon(const std::future<void>& ended) {
    constexpr int steps = 10;
    for (int step = 0; step < steps; ++step) {
        if (ended.wait_for(reaction_time / steps) == std::future_status::ready) return true;
    }
    return false;
}

Result<HandedOver> hand_over(const std::string& channel_name, const std::vector<std::string>& arguments,
                             platform::Deadline deadline) {
    QV_TRY(auto channel, RequestChannel::open(channel_name, deadline));
    QV_TRY(const auto invited, channel.receive(turn_timeout));
    if (invited != invitation) return fail("it has hung up", ErrorKind::closed);
    // A terminal may still name the display of an earlier session.
    const bool has_display = platform::WindowSystem::open().has_value();
    const Launch launch{arguments, has_display ? platform::WindowSystem::display_name() : ""};
    QV_TRY(channel.send(write_json(to_json(launch)), message_timeout));
    QV_TRY(auto text, channel.receive(answer_timeout));
    if (text.empty()) return fail("no answer", ErrorKind::closed);
    QV_TRY(auto answer, read_json<Answer>(text));
    if (answer.is_elsewhere) return fail("its window is on another display");
    return HandedOver{answer.exit_code};
}

}  // namespace

// Where later launches come to. The threads that serve them share it with the instance.
struct Launches::Desk {
    explicit Desk(RequestServer name) : server(std::move(name)) {}

    RequestServer server;
    WaitForTurn wait_for_turn;  // these two are set once, before the first thread looks at them
    Take take;
    std::promise<void> end;
    const std::future<void> ended = end.get_future();
};

Result<std::variant<Launches, HandedOver, Unanswered>> Launches::claim(
    const std::filesystem::path& data_folder, const std::vector<std::string>& arguments) {
    const std::string name = channel_name(data_folder);
    const platform::Deadline deadline = claim_timeout;
    while (true) {
        auto server = RequestServer::serve(name);
        if (server) return Launches(std::make_shared<Desk>(*std::move(server)));
        if (server.error().kind() != ErrorKind::busy) return fail(server.error());
        const auto handed_over = hand_over(name, arguments, deadline);
        if (handed_over) return *handed_over;
        // Whoever holds the right is ending, or does not listen yet.
        const ErrorKind kind = handed_over.error().kind();
        if ((kind != ErrorKind::not_found && kind != ErrorKind::closed) || deadline.passed()) {
            platform::log_warn("host", "the running player does not open it: {}",
                               handed_over.error().message());
            return Unanswered();
        }
        std::this_thread::sleep_for(retry_pause);
    }
}

Result<> Launches::serve(WaitForTurn wait_for_turn, Take take) {
    desk_->wait_for_turn = std::move(wait_for_turn);
    desk_->take = std::move(take);
    return platform::start_detached_thread("qv-launches", [desk = desk_] { accept_all(desk); });
}

void Launches::accept_all(const std::shared_ptr<Desk>& desk) {
    while (true) {
        auto accepted = desk->server.accept();
        if (!accepted && accepted.error().kind() == ErrorKind::closed) return;
        if (auto heard = answer_aside(std::move(accepted), desk); !heard) {
            platform::log_warn("host", "a later launch was not heard: {}", heard.error().message());
            std::this_thread::sleep_for(retry_pause);
        }
    }
}

Result<> Launches::answer_aside(Result<RequestChannel> accepted, std::shared_ptr<const Desk> desk) {
    QV_TRY(auto channel, std::move(accepted));
    return platform::start_detached_thread("qv-launch", [desk, channel = std::move(channel)]() mutable {
        if (auto done = answer(channel, *desk); !done) {
            platform::log_warn("host", "a later launch was not answered: {}", done.error().message());
        }
    });
}

Result<> Launches::answer(RequestChannel& channel, const Desk& desk) {
    // The other one has given up by then.
    if (!desk.wait_for_turn(turn_timeout)) return fail("the interface is busy");
    QV_TRY(channel.send(invitation, message_timeout));
    QV_TRY(auto text, channel.receive(message_timeout));
    if (text.empty() || channel.has_hung_up()) return fail("it did not wait");
    QV_TRY(auto launch, read_json<Launch>(text));
    Answer answer;
    answer.is_elsewhere = !launch.display.empty() && launch.display != platform::WindowSystem::display_name();
    if (!answer.is_elsewhere) {
        answer.exit_code = desk.take(std::move(launch.arguments));
        if (ends_soon(desk.ended)) return fail("this player is ending");
    }
    QV_TRY(channel.send(write_json(to_json(answer)), message_timeout));
    channel.wait_for_hang_up(message_timeout);
    return {};
}

void Launches::stop() {
    desk_->end.set_value();
    desk_->server.stop();
}

}  // namespace qv::host
