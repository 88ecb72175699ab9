#include "host/launches.h"

#include <chrono>
#include <thread>

#include <fmt/format.h>

#include "base/digest.h"
#include "base/json_record.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/request_channel.h"
#include "platform/threads.h"

namespace qv::host {
namespace {

using namespace std::chrono_literals;
using platform::RequestChannel;
using platform::RequestServer;

constexpr auto claim_patience = 15s;  // an ending instance is gone before that
constexpr auto retry_pause = 50ms;
constexpr auto message_patience = 5s;
constexpr auto answer_patience = 60s;

struct Launch {
    std::vector<std::string> arguments;
    static constexpr JsonField json[] = {json_field<&Launch::arguments>("arguments")};
};
struct Answer {
    int exit_code = 0;
    static constexpr JsonField json[] = {json_field<&Answer::exit_code>("exitCode")};
};

std::string channel_name(const std::filesystem::path& data_folder) {
    const auto folder = platform::canonical_path(data_folder).value_or(data_folder);
    return "quorvane2-launch-" + hex(sha256(folder.native())).substr(0, 16);
}

Result<HandedOver> hand_over(const std::string& channel_name, const std::vector<std::string>& arguments) {
    QV_TRY(auto channel, RequestChannel::open(channel_name, message_patience));
    QV_TRY(channel.send(write_json(to_json(Launch{arguments})), message_patience));
    QV_TRY(auto text, channel.receive(answer_patience));
    if (text.empty()) return fail("no answer", ErrorKind::closed);
    QV_TRY(auto answer, read_json<Answer>(text));
    return HandedOver{answer.exit_code};
}

Result<> answer(RequestChannel& channel, const Launches::Take& take) {
    QV_TRY(auto text, channel.receive(message_patience));
    QV_TRY(auto launch, read_json<Launch>(text));
    const int exit_code = take(std::move(launch.arguments));
    QV_TRY(channel.send(write_json(to_json(Answer{exit_code})), message_patience));
    channel.wait_for_hang_up(message_patience);
    return {};
}

Result<> answer_aside(Result<RequestChannel> accepted, std::shared_ptr<const Launches::Take> take) {
    QV_TRY(auto channel, std::move(accepted));
    return platform::start_detached_thread("qv-launch", [take, channel = std::move(channel)]() mutable {
        if (auto done = answer(channel, *take); !done) {
            platform::log_warn("host", "a later launch was not answered: {}", done.error().message());
        }
    });
}

void accept_all(RequestServer& server, const std::shared_ptr<const Launches::Take>& take) {
    while (true) {
        auto accepted = server.accept();
        if (!accepted && accepted.error().kind() == ErrorKind::closed) return;
        if (auto heard = answer_aside(std::move(accepted), take); !heard) {
            platform::log_warn("host", "a later launch was not heard: {}", heard.error().message());
            std::this_thread::sleep_for(retry_pause);
        }
    }
}

}  // namespace

Launches::Launches(RequestServer server) : server_(std::make_shared<RequestServer>(std::move(server))) {}

Result<std::variant<Launches, HandedOver>> Launches::claim(const std::filesystem::path& data_folder,
                                                           const std::vector<std::string>& arguments) {
    const std::string name = channel_name(data_folder);
    const platform::Deadline deadline = claim_patience;
    while (true) {
        auto server = RequestServer::serve(name);
        if (server) return Launches(*std::move(server));
        if (server.error().kind() != ErrorKind::busy) return fail(server.error());
        auto handed_over = hand_over(name, arguments);
        if (handed_over) return *handed_over;
        // Whoever holds the right is ending, or does not listen yet.
        const ErrorKind kind = handed_over.error().kind();
        if ((kind != ErrorKind::not_found && kind != ErrorKind::closed) || deadline.passed()) {
            return fail(handed_over.error().with_context("the running player does not answer"));
        }
        std::this_thread::sleep_for(retry_pause);
    }
}

Result<> Launches::serve(Take take) {
    return platform::start_detached_thread(
        "qv-launches", [server = server_, take = std::make_shared<const Take>(std::move(take))] {
            accept_all(*server, take);
        });
}

void Launches::stop() { server_->stop(); }

}  // namespace qv::host
