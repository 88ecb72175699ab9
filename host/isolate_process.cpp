#include "host/isolate_process.h"

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "host/message_pieces.h"
#include "host/script_engine.h"
#include "platform/worker_process.h"

namespace qv::host {
namespace {

struct Start {
    std::string name;
    std::string main;
    std::map<std::string, std::map<std::string, int>> modules;

    static constexpr JsonField json[] = {json_field<&Start::name>("name"), json_field<&Start::main>("main"),
                                         json_field<&Start::modules>("modules")};
};

using Send = std::function<void(Json line)>;

// Stands for a command of the player. Its work only returns the arguments, to be sent there.
Command remote_command(const std::string& name, int count) {
    const auto prepare = [count](const Caller&, const auto& argument) -> Result<Command::Job> {
        JsonArray values;
        for (int index = 0; index < count; ++index) {
            QV_TRY(values.emplace_back(), argument(index));
        }
        return [values = std::move(values)]() mutable -> Result<Json> { return Json(std::move(values)); };
    };
    const auto size = static_cast<std::size_t>(count);
    return {name, std::vector<std::string>(size), CommandKind::by_promise, size, prepare};
}

std::vector<Module> modules_of(const Start& start, const Send& send) {
    std::vector<Module> modules;
    for (const auto& [name, commands] : start.modules) {
        Module& module = modules.emplace_back(name);
        for (const auto& [command, count] : commands) module.add(remote_command(command, count));
        if (name != "isolate") continue;
        module.at_once("post", {"value"}, [send](Json value) {
            cut_into_pieces(std::move(value), [&](std::string_view step, Json part) {
                JsonObject line{{"step", step}};
                line.append("value", std::move(part));
                send(std::move(line));
            });
        });
        module.at_once("fail", {"text"}, [send](std::string text) {
            send(JsonObject{{"error", std::move(text)}});
        });
        module.event("message");
    }
    return modules;
}

Result<> serve(platform::PipeReader& input, const Send& send) {
    QV_TRY(const auto start, read_json<Start>(input.next_line().value_or("")));
    QV_TRY(const auto modules, ModuleTable::make(modules_of(start, send)));
    const auto call_player = [&](const ModuleTable::Entry& command, Command::Job arguments,
                                 std::uint64_t call) {
        send(JsonObject{{"call", call}, {"command", command.name()}, {"arguments", arguments().value()}});
    };
    QV_TRY(platform::limit_memory(max_isolate_memory, isolate_took_too_much));
    QV_TRY(ScriptEngine::check_system());
    ScriptEngine engine(modules, call_player, Caller{start.name});
    QV_TRY(engine.run(start.main, start.name));

    const std::size_t message_event = modules->event("isolate", "message").value();
    while (const auto text = input.next_line()) {
        QV_TRY(Json line, parse_json(*text));
        JsonObject& members = line.object();
        if (Json* message = members.find("message")) {
            engine.deliver(message_event, std::move(*message));
        } else if (const std::uint64_t call = members.find("answer")->as_u64().value();
                   members.find("error")) {
            engine.settle(call, fail(members.find("error")->text()));
        } else {
            engine.settle(call, std::move(*members.find("value")));
        }
    }
    return {};
}

}  // namespace

int run_isolate_process() {
    platform::make_process_expendable();
    auto input = platform::take_standard_input();
    auto output = platform::take_standard_output();
    const Send send = [&output](const Json& line) {
        // When the player reads no longer, it is about to end this process.
        static_cast<void>(output.write(write_json(line) + '\n'));
    };
    const Result<> served = serve(input, send);
    if (!served) send(JsonObject{{"error", served.error().message()}});
    return served ? 0 : 1;
}

}  // namespace qv::host
