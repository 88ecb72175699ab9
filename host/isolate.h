// One running plugin, as the player sees it: a child process (isolate_process.h) of which nothing is trusted.
//
// A plugin that sends faster than the player takes is held back, because its pipe is not read. One that
// breaks the protocol or does not read its own pipe is ended. Any thread may call; nothing here waits for the
// child.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"
#include "host/host.h"
#include "host/message_pieces.h"
#include "host/module_table.h"
#include "platform/processes.h"

namespace qv::host {

class Isolate : public std::enable_shared_from_this<Isolate> {
public:
    struct Setup {
        std::filesystem::path program;
        std::string name;                            // what its calls carry as their Caller
        std::shared_ptr<const ModuleTable> modules;  // all that it may call
        PluginInstallation installation_of;          // if any: what they carry besides
        // Both are called on the isolate's own thread. Messages come in pieces (message_pieces.h), each to be
        // answered with `piece_taken`. The end comes once and last, with the reason unless it was `stop`.
        std::function<void(std::string_view step, Json value)> on_piece;
        std::function<void(std::optional<std::string> error)> on_end;
    };

    // Fails only when there is no thread for it; all else is reported as its end.
    static Result<std::shared_ptr<Isolate>> start(Setup setup, std::string main);

    void post(Json message);
    void piece_taken();
    void stop() { end(std::nullopt); }

private:
    struct Call {
        std::uint64_t number = 0;
        Result<Command::Job> work;
        std::size_t size = 0;
    };
    // No more than `most` of its calls run at a time. The others wait here, in their order.
    struct Lane {
        int most;
        int running = 0;
        std::deque<Call> waiting;
    };

    explicit Isolate(Setup setup) : setup_(std::move(setup)) {}

    void supervise();
    Result<> run();
    Result<> read_lines(platform::PipeReader& pipe);
    Result<> handle_line(std::string text);
    Result<> hand_over(std::string_view step, Json value);
    Result<> start_call(std::uint64_t number, const std::string& name, JsonArray arguments, std::size_t size);
    void work_on_calls(Lane& lane, Call call);
    bool wait_for_capacity();
    // Ends the isolate when too much is unread and it does not go on reading within `patience`.
    void send(const Json& line, std::chrono::seconds patience = {});
    void write_lines(platform::PipeWriter pipe);
    void end(std::optional<std::string> error);

    // What has come of the message that is under way.
    struct MessageSoFar {
        std::size_t bytes = 0;
        std::size_t values = 0;
        PieceChecker pieces;
    };

    const Setup setup_;
    // The isolate's own thread alone uses these two.
    std::uint64_t installation_ = 0;
    MessageSoFar message_;

    std::mutex mutex_;  // guards what follows
    std::condition_variable capacity_changed_;
    std::condition_variable outbox_changed_;
    std::condition_variable outbox_shrunk_;
    std::optional<platform::Process> process_;
    std::deque<std::string> outbox_;
    std::size_t unread_bytes_ = 0;  // in the outbox and being written
    int blocked_answers_ = 0;       // that find no room in the outbox
    int waiting_pieces_ = 0;        // that the interface has not taken yet
    Lane requests_{.most = 8};      // to the network
    Lane other_calls_{.most = 1};   // each sees what those before it did
    std::size_t call_bytes_ = 0;    // what the arguments of all these take
    bool ended_ = false;
    std::optional<std::string> error_;
};

}  // namespace qv::host
