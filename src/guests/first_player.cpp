#include "src/guests/first_player.h"

#include <fmt/core.h>

#include <chrono>

#include "base/digest.h"
#include "base/json.h"
#include "platform/log.h"
#include "platform/request_channel.h"

namespace qv::guests {

namespace {

using namespace std::chrono_literals;
using platform::Deadline;
using platform::log_line;

Result<AskOutcome> judge(std::string_view answer) {
    const auto json = parse_json(answer);
    const Json* ok = json ? json->find("ok") : nullptr;
    if (!ok || !ok->is_bool()) return fail("the first player went before it answered", ErrorKind::closed);
    if (ok->boolean()) return AskOutcome::done;
    const Json* error = json->find("error");
    return fail(error && error->is_text() ? error->text() : "the first player refused");
}

// Why nobody could be asked, unless somebody is there and only out of reach.
Result<AskOutcome> unreachable(const Error& error) {
    if (error.kind() == ErrorKind::not_found) return AskOutcome::not_asked;
    if (error.kind() != ErrorKind::access_denied) {
        return fail(error.with_context("the first player could not be reached"));
    }
    if (error.system_code() != 0) {
        log_line("[guest] the first player's pipe: {}", error.message());
    } else {
        log_line("[guest] the pipe of the first player is served by somebody else: nothing is sent to it");
    }
    return AskOutcome::not_asked;
}

}  // namespace

std::string guest_pipe_name(const std::filesystem::path& data_folder, std::string_view user) {
    const std::string text = fmt::format("{}{}{}", user, '\0', data_folder.native());
    return fmt::format("quorvane2-window-{:016x}", fnv1a_64(text));
}

Result<AskOutcome> ask_first_player(std::string_view channel, std::string_view request) {
    auto player = platform::RequestChannel::open(channel, 10s);
    if (!player) return unreachable(player.error());
    QV_TRY(
        with_context(player->send(request, Deadline::never()), "the first player went before it was asked"));
    // Whatever goes wrong from here on: nobody knows whether the request was heard.
    return judge(player->receive(Deadline::never()).value_or(""));
}

}  // namespace qv::guests
