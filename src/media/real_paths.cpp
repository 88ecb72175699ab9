#include "src/media/real_paths.h"

#include <future>
#include <system_error>
#include <utility>

namespace qv::media {
namespace {

namespace fs = std::filesystem;
using Paths = std::set<std::string>;

// Each holds a thread, and has cost a caller the timeout.
constexpr std::size_t max_overdue = 3;

// In bytes. The system opens nothing longer, and a hostile list may name a path of a million folders.
constexpr std::size_t max_length = 4096;

Result<std::string> resolve_as_far_as_it_exists(const RealPaths::Resolve& resolve, const fs::path& path,
                                                int max_links = 40) {
    const auto real = resolve(path);
    if (real) return real->native();
    std::error_code error;
    const fs::path whole = fs::absolute(path, error);
    if (error) return fail("nobody knows the current folder any more", ErrorKind::timed_out);
    if (whole.native().size() > max_length) return whole.lexically_normal().native();
    fs::path nearest = whole.root_path();
    fs::path steps = whole.relative_path();
    if (const auto folder = resolve(whole.parent_path())) {  // mostly no more than the file has gone
        nearest = *folder;
        steps = whole.filename();
    }
    auto step = steps.begin();
    for (; step != steps.end(); ++step) {
        const auto next = resolve(nearest / *step);
        if (!next) break;
        nearest = *next;
    }
    // The disk to which a link leads may be away.
    const fs::path target = step == steps.end() ? fs::path() : fs::read_symlink(nearest / *step, error);
    const bool is_link = !target.empty() && max_links > 0;
    if (is_link) {
        nearest /= target;
        ++step;
    }
    for (; step != steps.end(); ++step) nearest /= *step;
    if (steps.empty()) nearest /= "";  // the slash behind a file
    if (is_link) return resolve_as_far_as_it_exists(resolve, nearest, max_links - 1);
    return nearest.lexically_normal().native();
}

}  // namespace

RealPaths::RealPaths(std::chrono::milliseconds timeout, Resolve resolve)
    : timeout_(timeout), shared_(new Shared{std::move(resolve)}) {}

template <class T>
Result<T> RealPaths::ask_disk(const fs::path& path, std::function<Result<T>()> question) {
    const auto silence = [] { return fail("the disk does not answer", ErrorKind::timed_out); };
    const bool hopeless = shared_->overdue.with([&](const Paths& overdue) {
        return overdue.size() >= max_overdue || overdue.contains(path.native());
    });
    if (hopeless) return silence();

    std::promise<Result<T>> promise;
    auto answer = promise.get_future();
    const auto started =
        pool_.run([shared = shared_, path, question, promise = std::move(promise)]() mutable {
            promise.set_value(question());
            shared->overdue.with([&](Paths& overdue) { overdue.erase(path.native()); });
        });
    if (!started) return silence();
    const auto answered = [&](std::chrono::milliseconds within) {
        return answer.wait_for(within) == std::future_status::ready;
    };
    if (answered(timeout_)) return answer.get();
    // Under the lock, so that the job's erasing comes behind it.
    shared_->overdue.with([&](Paths& overdue) {
        if (!answered({})) overdue.insert(path.native());
    });
    return silence();
}

Result<std::string> RealPaths::find(const fs::path& path) {
    return ask_disk<std::string>(
        path, [shared = shared_, path] { return resolve_as_far_as_it_exists(shared->resolve, path); });
}

Result<bool> RealPaths::check(const fs::path& file, Predicate predicate) {
    return ask_disk<bool>(file, [predicate = std::move(predicate), file] { return predicate(file); });
}

}  // namespace qv::media
