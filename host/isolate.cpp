#include "host/isolate.h"

#include <fmt/core.h>

#include <algorithm>
#include <utility>

#include "base/json_size.h"
#include "base/text.h"
#include "host/isolate_process.h"
#include "host/script_engine.h"
#include "platform/thread_pool.h"
#include "platform/threads.h"

namespace qv::host {
namespace {

constexpr std::size_t max_line_size = 8 << 20;
// Two bytes of text can be a value of 40 bytes here and of 64 in the script.
constexpr std::size_t max_line_values = 100'000;
// What a line adds around a part of a message. It does not count toward the message's size.
constexpr std::size_t piece_frame_bytes = std::string_view(R"({"step":"extend","value":[]})").size();
constexpr std::size_t piece_frame_values = 3;
constexpr std::size_t max_unread_bytes = 32 << 20;
// A plugin asks for many answers at once and then computes for a while. Until each is on its way its call
// counts as running, so that it cannot ask for more than it reads.
constexpr std::chrono::seconds answer_patience{60};
constexpr int max_waiting_pieces = 64;
constexpr std::size_t max_call_bytes = 8 << 20;
// The same while answers wait for a plugin that makes thousands of calls in one go: it reads the first only
// when it has made the last.
constexpr std::size_t max_call_bytes_in_one_go = 64 << 20;
constexpr std::size_t max_waiting_calls = 1000;
constexpr std::size_t max_error_size = 2000;
constexpr std::chrono::seconds exit_patience{1};  // between the end of its output and its own
constexpr std::size_t read_size = 64 << 10;

platform::ThreadPool& call_threads() {
    static auto& threads = *new platform::ThreadPool("qv-plugin-calls");
    return threads;
}

std::unexpected<Error> broken_line() { return fail("its process sent a broken line"); }

// Of a line, and of all the lines of one message together.
Result<> check_size(std::size_t bytes, std::size_t values) {
    if (bytes > max_line_size) return fail("it sent more than 8 MiB at once");
    if (values > max_line_values) return fail("it sent more than 100,000 values at once");
    return {};
}

Json argument_counts(const ModuleTable& table) {
    JsonObject modules;
    for (const Module& module : table.modules()) {
        JsonObject commands;
        for (const Command& command : module.commands())
            commands.append(command.name, command.argument_count);
        modules.append(module.name(), std::move(commands));
    }
    return modules;
}

// Only what the table holds can be called, whatever the name.
Result<Command::Job> prepare_call(const ModuleTable& table, const Caller& caller, const std::string& name,
                                  JsonArray& arguments) {
    const auto argument = [&](int index) -> Result<Json> {
        const auto position = static_cast<std::size_t>(index);
        return position < arguments.size() ? std::move(arguments[position]) : Json();
    };
    for (std::size_t number = 0; const ModuleTable::Entry* entry = table.command(number); ++number) {
        if (entry->name() != name) continue;
        QV_TRY(auto work, with_context(entry->command->prepare(caller, argument), name));
        return [entry, work = std::move(work)]() mutable { return run_command(*entry, work); };
    }
    return fail(fmt::format("{} is the player's own", first_bytes(name.substr(0, name.find('.')), 100)));
}

}  // namespace

Result<std::shared_ptr<Isolate>> Isolate::start(Setup setup, std::string main) {
    std::shared_ptr<Isolate> isolate(new Isolate(std::move(setup)));
    JsonObject first{{"name", isolate->setup_.name}, {"modules", argument_counts(*isolate->setup_.modules)}};
    first.append("main", std::move(main));
    isolate->send(std::move(first));
    QV_TRY(platform::start_detached_thread("qv-isolate", [isolate] { isolate->supervise(); }));
    return isolate;
}

void Isolate::post(Json message) {
    JsonObject line;
    line.append("message", std::move(message));
    send(std::move(line));
}

void Isolate::piece_taken() {
    const std::scoped_lock lock(mutex_);
    --waiting_pieces_;
    capacity_changed_.notify_one();
}

// The first reason stands.
void Isolate::end(std::optional<std::string> error) {
    const std::scoped_lock lock(mutex_);
    if (std::exchange(ended_, true)) return;
    if (error && !error->starts_with(setup_.name)) error = setup_.name + ": " + *error;
    error_ = std::move(error);
    if (process_) process_->kill();
    capacity_changed_.notify_one();
    outbox_changed_.notify_one();
    outbox_shrunk_.notify_all();
}

void Isolate::supervise() {
    if (const Result<> ran = run(); !ran) end(ran.error().message());
    setup_.on_end(error_);  // no longer changes
    if (process_) process_->wait();
}

// Succeeds only when the isolate was ended from elsewhere.
Result<> Isolate::run() {
    if (setup_.installation_of) installation_ = setup_.installation_of(setup_.name);
    const platform::Command command{.program = setup_.program,
                                    .arguments = {std::string(isolate_argument)},
                                    .input = platform::Stream::pipe,
                                    .output = platform::Stream::pipe};
    QV_TRY(auto child, with_context(platform::start_program(command), "its process does not start"));
    {
        const std::scoped_lock lock(mutex_);
        if (ended_) return {};
        process_ = child.process;
    }
    QV_TRY(platform::start_detached_thread(
        "qv-isolate-pipe", [self = shared_from_this(), pipe = std::move(child.input)]() mutable {
            self->write_lines(std::move(pipe));
        }));
    return read_lines(child.output);
}

Result<> Isolate::read_lines(platform::PipeReader& pipe) {
    Bytes buffer(read_size);
    std::string line;
    for (;;) {
        const auto count = pipe.read(buffer);
        if (!count || *count == 0) {
            const bool took_too_much = process_->wait_before(exit_patience) == isolate_took_too_much;
            return fail(took_too_much ? "it took more than 2 GiB of memory" : "its process ended");
        }
        for (std::string_view rest = ByteView(buffer.data(), *count).text(); !rest.empty();) {
            const std::size_t line_end = rest.find('\n');
            line += rest.substr(0, line_end);
            QV_TRY(check_size(line.size(), 0));
            if (line_end == std::string_view::npos) break;
            rest.remove_prefix(line_end + 1);
            QV_TRY(handle_line(std::exchange(line, {})));
            if (!wait_for_capacity()) return {};
        }
    }
}

// False when the isolate has ended.
bool Isolate::wait_for_capacity() {
    std::unique_lock lock(mutex_);
    capacity_changed_.wait(lock, [this] {
        // Requests may wait for a dead server, and messages behind them must not.
        const bool takes_calls = blocked_answers_ > 0 || (call_bytes_ < max_call_bytes &&
                                                          other_calls_.waiting.size() < max_waiting_calls);
        return ended_ || (takes_calls && waiting_pieces_ < max_waiting_pieces);
    });
    return !ended_;
}

Result<> Isolate::handle_line(std::string text) {
    const std::size_t bytes = text.size();
    const std::size_t values = count_json_values(text);
    QV_TRY(check_size(bytes, values));
    auto line = parse_json(std::exchange(text, {}));
    if (!line || !line->is_object()) return broken_line();
    JsonObject& members = line->object();
    if (const Json* step = members.find("step")) {
        Json* value = members.find("value");
        if (!step->is_text() || !value) return broken_line();
        message_.bytes += bytes - std::min(bytes, piece_frame_bytes);
        // At least one, so that no message has endless pieces.
        message_.values += std::max(values, piece_frame_values + 1) - piece_frame_values;
        return hand_over(step->text(), std::move(*value));
    }
    if (const Json* error = members.find("error"); error && error->is_text()) {
        return fail(std::string(first_bytes(error->text(), max_error_size)));
    }
    const Json* call = members.find("call");
    const Json* command = members.find("command");
    Json* arguments = members.find("arguments");
    if (!call || !call->as_u64() || !command || !command->is_text() || !arguments || !arguments->is_array()) {
        return broken_line();
    }
    const std::size_t size = bytes + values * sizeof(JsonMember);
    return start_call(call->as_u64().value(), command->text(), std::move(arguments->array()), size);
}

Result<> Isolate::hand_over(std::string_view step, Json value) {
    QV_TRY(check_size(message_.bytes, message_.values));
    if (!message_.pieces.accept(step, value)) return broken_line();
    if (message_.pieces.is_between_messages()) message_ = {};
    {
        const std::scoped_lock lock(mutex_);
        if (ended_) return {};
        ++waiting_pieces_;
    }
    setup_.on_piece(step, std::move(value));
    return {};
}

// Never waits, so that slow calls hold up no message behind them.
Result<> Isolate::start_call(std::uint64_t number, const std::string& name, JsonArray arguments,
                             std::size_t size) {
    Call call{number, prepare_call(*setup_.modules, Caller{setup_.name, installation_}, name, arguments),
              size};
    Lane& lane = name == "native:isolate.fetch" ? requests_ : other_calls_;
    {
        const std::scoped_lock lock(mutex_);
        call_bytes_ += size;
        if (blocked_answers_ > 0 && call_bytes_ > max_call_bytes_in_one_go)
            return fail("it made thousands of calls without reading an answer");
        if (lane.running == lane.most) {
            lane.waiting.push_back(std::move(call));
            return {};
        }
        ++lane.running;
    }
    return call_threads().run([self = shared_from_this(), &lane, call = std::move(call)]() mutable {
        self->work_on_calls(lane, std::move(call));
    });
}

// This one, and then those that wait.
void Isolate::work_on_calls(Lane& lane, Call call) {
    for (;;) {
        Result<Json> answer = call.work ? (*call.work)() : fail(call.work.error());
        JsonObject line{{"answer", call.number}};
        line.append(answer ? "value" : "error", answer ? *std::move(answer) : Json(answer.error().message()));
        send(std::move(line), answer_patience);

        const std::scoped_lock lock(mutex_);
        call_bytes_ -= call.size;
        capacity_changed_.notify_one();
        if (ended_ || lane.waiting.empty()) {
            --lane.running;
            return;
        }
        call = std::move(lane.waiting.front());
        lane.waiting.pop_front();
    }
}

void Isolate::send(const Json& line, std::chrono::seconds patience) {
    std::string text = write_json(line) + '\n';
    {
        std::unique_lock lock(mutex_);
        ++blocked_answers_;
        capacity_changed_.notify_one();
        const bool may_go_on = outbox_shrunk_.wait_for(
            lock, patience, [&] { return ended_ || unread_bytes_ + text.size() <= max_unread_bytes; });
        --blocked_answers_;
        if (ended_) return;
        if (may_go_on) {
            unread_bytes_ += text.size();
            outbox_.push_back(std::move(text));
            outbox_changed_.notify_one();
            return;
        }
    }
    end("it left 32 MiB unread");
}

void Isolate::write_lines(platform::PipeWriter pipe) {
    std::unique_lock lock(mutex_);
    for (;;) {
        outbox_changed_.wait(lock, [this] { return ended_ || !outbox_.empty(); });
        if (ended_) return;
        const std::string text = std::move(outbox_.front());
        outbox_.pop_front();
        lock.unlock();
        if (!pipe.write(text)) return;  // the reader meets the end too, behind the child's last words
        lock.lock();
        unread_bytes_ -= text.size();
        outbox_shrunk_.notify_all();
    }
}

}  // namespace qv::host
