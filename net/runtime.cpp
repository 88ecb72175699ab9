#include "net/runtime.h"

#include <openssl/crypto.h>

#include <fmt/format.h>

#include <stdexcept>

#include "base/text.h"
#include "net/runtime_core.h"
#include "platform/log.h"
#include "platform/thread_pool.h"
#include "platform/threads.h"

namespace qv::net {

namespace detail {

thread_local constinit Turn turn;

namespace {

// OpenSSL would free its tables at exit, under the threads that still run. Only its very first call can say
// no.
[[maybe_unused]] const int openssl_stays = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

Runtime& shared_runtime() {
    static Runtime& runtime = []() -> Runtime& {
        auto* made = new Runtime(false);
        for (int i = 0; i < 2; ++i) {
            if (auto started = platform::start_detached_thread("qv-net", [made] { made->work_for_ever(); });
                !started)
                end_program("the runtime cannot start: " + started.error().message());
        }
        return *made;
    }();
    return runtime;
}

}  // namespace

Runtime& current_runtime() { return turn.runtime != nullptr ? *turn.runtime : shared_runtime(); }

void start(std::shared_ptr<Root> root) { current_runtime().start(std::move(root)); }

void abort(Root& root) { Runtime::abort(root); }

void run_to_end(std::shared_ptr<Root> root, Background& background) {
    if (turn.root != nullptr) end_program("block_on was called from within a task");
    Runtime& runtime = current_runtime();
    const Root& started = *root;
    runtime.start(std::move(root));
    if (turn.is_worker) {  // a test's thread
        runtime.work_until_ended(started);
        return;
    }
    if (turn.runtime != nullptr) runtime.job_ends();  // a blocking job does nothing while it waits
    {
        std::condition_variable ended;
        std::unique_lock lock(background.mutex);
        background.blocked = &ended;
        ended.wait(lock, [&] { return background.ended; });
    }
    if (turn.runtime != nullptr) runtime.job_begins();
}

void start(std::shared_ptr<BlockingJob> job) {
    static auto& pool = *new platform::ThreadPool("qv-net");
    Runtime& runtime = current_runtime();
    runtime.job_begins();
    auto started = pool.run([&runtime, job]() mutable {
        turn.runtime = &runtime;
        job->run();
        job.reset();
        turn.runtime = nullptr;
        runtime.job_ends();
    });
    if (started) return;
    job->fail(std::make_exception_ptr(std::runtime_error(started.error().message())));
    runtime.job_ends();
}

std::size_t random_index(std::size_t count) {
    thread_local constinit std::uint32_t state = 2463534242;  // xorshift32
    state ^= state << 13;
    state ^= state >> 17;
    state ^= state << 5;
    return state % count;
}

Background::Background()
    : number([] {
          static constinit std::atomic<std::uint64_t> last = 0;
          return ++last;
      }()) {}

void Background::report_end() {
    std::lock_guard lock(mutex);
    ended = true;
    joining.wake_all();
    if (blocked != nullptr) blocked->notify_one();
}

TaskEnd Background::panicked(std::exception_ptr exception) const {
    TaskEnd end(number, std::move(exception));
    platform::log_error("net", "{}", end.text());
    return end;
}

}  // namespace detail

std::string TaskEnd::text() const {
    if (is_cancelled()) return fmt::format("task {} was cancelled", task_);
    try {
        std::rethrow_exception(exception_);
    } catch (const std::exception& exception) {
        return fmt::format("task {} panicked with message {}", task_, quoted(exception.what()));
    } catch (...) {
        return fmt::format("task {} panicked", task_);
    }
}

bool TaskEnded::await_suspend(std::coroutine_handle<> coroutine) {
    std::lock_guard lock(task_->mutex);
    if (task_->ended) return waiter_.yield_if_out_of_budget(coroutine);
    waiter_.wait(coroutine, task_->joining, task_->mutex);
    return true;
}

void start_net_runtime() { detail::shared_runtime(); }

}  // namespace qv::net
