#include "host/host.h"

#include <future>
#include <utility>

#include "base/text.h"
#include "host/isolates.h"
#include "host/launches.h"
#include "host/main_window.h"
#include "host/script_thread.h"
#include "host/storage.h"
#include "platform/files.h"
#include "platform/locked.h"
#include "platform/log.h"
#include "platform/program.h"

namespace qv::host {
namespace {

// What reaches the interface from the rest of the program.
class Receiver final : public EventSink {
public:
    Receiver(std::shared_ptr<ScriptThread> script, std::shared_ptr<Storage> storage)
        : script_(std::move(script)), storage_(std::move(storage)) {}

    void emit(std::string_view module, std::string_view event, Json payload) override {
        script_->emit(module, event, std::move(payload));
    }
    void when_heard(std::move_only_function<void()> heard) override { script_->run_behind(std::move(heard)); }
    void when_saved(std::move_only_function<void()> saved) override {
        script_->run_behind([storage = storage_, saved = std::move(saved)]() mutable {
            storage->when_saved(std::move(saved));
        });
    }
    void record_with_turn(std::string name, Json record) override {
        storage_->begin_transaction();
        script_->after_turn(
            [storage = storage_, name = std::move(name), record = std::move(record)]() mutable {
                storage->commit_transaction(name, std::move(record));
            });
    }
    std::stop_token closing_token() override { return script_->closing_token(); }

private:
    const std::shared_ptr<ScriptThread> script_;
    const std::shared_ptr<Storage> storage_;
};

// Ends the script and whatever it has running. False when something had to be left behind.
bool end_script(ScriptThread& script, std::chrono::milliseconds timeout) {
    script.close();
    const bool ended = script.wait(timeout);
    set_event_sink(nullptr);
    return ended;
}

// False when the script is still busy with something older at the end of the time.
bool wait_for_turn(ScriptThread& script, std::chrono::milliseconds timeout) {
    std::promise<void> turn;
    const auto has_come = turn.get_future();  // also when the script has ended
    script.run_behind([turn = std::move(turn)]() mutable { turn.set_value(); });
    return has_come.wait_for(timeout) == std::future_status::ready;
}

}  // namespace

Result<End> run(Setup setup) {
    std::optional<Launches> launches;
    if (setup.single_instance) {
        QV_TRY(auto claim, Launches::claim(setup.data_folder, setup.arguments));
        if (const auto* handed_over = std::get_if<HandedOver>(&claim)) return *handed_over;
        if (std::holds_alternative<Unanswered>(claim)) return Unanswered();
        launches = std::get<Launches>(std::move(claim));
    }

    const std::string file = path_text(setup.package);
    QV_TRY(auto text,
           with_context(platform::read_file(setup.package), "the interface cannot be read: " + file));
    const auto storage = Storage::open(setup.data_folder);

    MainWindow& window = MainWindow::make();
    std::vector<Module> modules = std::move(setup.modules);
    QV_TRY(const auto isolates,
           Isolates::make(modules, std::move(setup.plugin_fetch), std::move(setup.plugin_installation),
                          platform::program_path().value_or("")));
    modules.push_back(isolates->module());
    modules.push_back(window.module());
    modules.push_back(storage->module());
    const auto fault = std::make_shared<platform::Locked<Result<>>>();  // why the interface did not start
    // The engine gets ready while the window opens.
    QV_TRY(auto script, ScriptThread::start(
                            std::move(modules),
                            [fault, &window](Result<> outcome) {
                                if (outcome) return;
                                fault->set(std::move(outcome));
                                window.end();
                            },
                            setup.mask_printed));
    if (auto opened = window.open(setup); !opened) {
        end_script(*script, setup.close_timeout);
        return fail(opened.error());
    }
    set_event_sink(std::make_shared<Receiver>(script, storage));
    if (setup.on_window_ready) setup.on_window_ready(window);
    script->run(std::move(text), file);
    if (setup.visible) window.window().show();
    if (launches) {
        const auto open = [&window, visible = setup.visible,
                           take = setup.on_later_launch](std::vector<std::string> arguments) {
            if (visible) window.window().raise();
            return take ? take(std::move(arguments)) : 0;
        };
        auto served = launches->serve(
            [script](std::chrono::milliseconds timeout) { return wait_for_turn(*script, timeout); }, open);
        if (!served) platform::log_error("host", "later launches wait: {}", served.error().message());
    }

    const Result<> served = window.run();
    if (launches) launches->stop();
    bool clean = end_script(*script, setup.close_timeout);
    isolates->stop_all();
    if (setup.on_script_end) setup.on_script_end();
    if (!storage->close()) clean = false;
    if (!served) {
        platform::log_error("host", "the interface had to end: {}", served.error().message());
        clean = false;
    }
    QV_TRY(with_context(fault->get(), "the interface does not start"));
    return Closed{clean};
}

}  // namespace qv::host
