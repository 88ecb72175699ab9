#include "src/commands/registry/request.h"

#include <cmath>

#include "net/runtime.h"
#include "platform/log.h"

namespace qv::commands {
namespace {

net::Task<> answer_request(std::string module, double id, net::JoinHandle<Result<Json>> work) {
    auto outcome = co_await work;

    JsonObject reply;
    reply.append("id", std::isfinite(id) ? Json(id) : Json());
    reply.append("ok", outcome && *outcome);
    if (!outcome) {
        const std::string end = outcome.error().text();
        platform::log_line("[{}] a call panicked: {}", module == "torrents" ? "torrent" : module, end);
        reply.append("error", "internal error: " + end);
    } else if (!*outcome) {
        reply.append("error", outcome->error().message());
    } else {
        reply.append("value", std::move(**outcome));
    }
    host::emit_module_event(module, "done", std::move(reply));
}

}  // namespace

void start_request(std::string_view module, double id, net::Task<Result<Json>> work) {
    net::spawn(answer_request(std::string(module), id, net::spawn(std::move(work))));
}

}  // namespace qv::commands
