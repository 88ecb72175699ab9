#include "host/isolates.h"

#include <utility>

#include "host/isolate.h"

namespace qv::host {

Result<std::shared_ptr<Isolates>> Isolates::make(const std::vector<Module>& modules, PluginFetch fetch,
                                                 PluginInstallation installation_of,
                                                 std::filesystem::path program) {
    std::vector<Module> for_plugins;
    for (const Module& module : modules) {
        if (module.name() == "pluginapi") for_plugins.push_back(module);
    }
    for_plugins.emplace_back("isolate").by_promise(
        "fetch", {"url", "options"},
        [fetch = std::move(fetch)](const Caller& caller, std::string url, Json options) -> Result<Json> {
            if (!fetch) return fail("this player gives plugins no network");
            return fetch(caller, url, std::move(options));
        });
    std::shared_ptr<Isolates> isolates(new Isolates);
    isolates->program_ = std::move(program);
    isolates->installation_of_ = std::move(installation_of);
    QV_TRY(isolates->for_plugins_, ModuleTable::make(std::move(for_plugins)));
    return isolates;
}

// The prelude numbers the isolates, and says when it has taken a message's piece or an end. The numbers come
// last, so that errors count the arguments as the script has written them.
Module Isolates::module() {
    const auto self = shared_from_this();
    Module module("isolates");
    module.at_once("start", {"name", "main", "number"},
                   [self](std::string name, std::string main, std::uint64_t number) {
                       return self->start(number, std::move(name), std::move(main));
                   });
    module.at_once("post", {"value", "number"}, [self](Json value, std::uint64_t number) {
        if (const auto isolate = self->find(number)) isolate->post(std::move(value));
    });
    module.at_once("stop", {"number"}, [self](std::uint64_t number) {
        if (const auto isolate = self->find(number)) isolate->stop();
    });
    module.at_once("pieceTaken", {"number"}, [self](std::uint64_t number) {
        if (const auto isolate = self->find(number)) isolate->piece_taken();
    });
    module.at_once("endTaken", {"number"}, [self](std::uint64_t number) {
        self->running_.with([&](auto& running) { running.erase(number); });
    });
    module.event("piece");
    module.event("end");
    return module;
}

Result<> Isolates::start(std::uint64_t number, std::string name, std::string main) {
    if (name.empty()) return fail("an isolate needs a name");
    const auto emit_piece = [number](std::string_view step, Json value) {
        JsonArray payload{number, step};
        payload.push_back(std::move(value));
        emit_module_event("isolates", "piece", std::move(payload));
    };
    const auto emit_end = [number](const std::optional<std::string>& error) {
        emit_module_event("isolates", "end", JsonArray{number, to_json(error)});
    };
    Isolate::Setup setup{.program = program_,
                         .name = std::move(name),
                         .modules = for_plugins_,
                         .installation_of = installation_of_,
                         .on_piece = emit_piece,
                         .on_end = emit_end};
    QV_TRY(auto isolate, Isolate::start(std::move(setup), std::move(main)));
    running_.with([&](auto& running) { running[number] = std::move(isolate); });
    return {};
}

std::shared_ptr<Isolate> Isolates::find(std::uint64_t number) {
    return running_.with([&](const auto& running) {
        const auto found = running.find(number);
        return found == running.end() ? nullptr : found->second;
    });
}

void Isolates::stop_all() {
    for (const auto& [number, isolate] : running_.get()) isolate->stop();
}

}  // namespace qv::host
