#include "src/media/real_paths.h"

#include <algorithm>
#include <deque>
#include <functional>
#include <future>
#include <numeric>
#include <system_error>
#include <utility>

namespace qv::media {
namespace {

namespace fs = std::filesystem;
using Paths = std::set<std::string>;

// Each holds a thread. Behind the first few, which have cost a caller the timeout, a disk that is awake still
// has the time to answer.
constexpr std::size_t max_overdue = 32;
constexpr std::size_t max_waits = 3;
constexpr std::chrono::milliseconds short_timeout{20};

// In bytes. The system opens nothing longer, and a hostile list may name a path of a million folders.
constexpr std::size_t max_length = 4096;

constexpr int max_links = 40;  // as the system has it

}  // namespace

RealPaths::RealPaths(std::chrono::milliseconds timeout, ReadLink read_link)
    : timeout_(timeout), shared_(new Shared{std::move(read_link)}) {}

Result<std::string> RealPaths::follow_links(Shared& shared, const fs::path& path) {
    std::error_code error;
    const fs::path whole = fs::absolute(path, error);
    if (error) return fail("nobody knows the current folder any more", ErrorKind::timed_out);
    if (whole.native().size() > max_length || whole.native().contains('\0'))
        return whole.lexically_normal().native();
    fs::path real = whole.root_path();
    std::deque<fs::path> steps;
    const auto lead_on = [&](const fs::path& way) {
        if (way.is_absolute()) real = way.root_path();
        const fs::path relative = way.relative_path();
        steps.insert(steps.begin(), relative.begin(), relative.end());
    };
    lead_on(whole);
    for (int links = 0; !steps.empty();) {
        const fs::path step = std::move(steps.front());
        steps.pop_front();
        if (step == "..") real = real.parent_path();
        if (step.empty() || step == "." || step == "..") continue;
        const fs::path target = links < max_links ? shared.read_link(real / step) : "";
        const bool is_pipe = real.native().starts_with("/proc/") && target.native().contains(":[");
        if (target.empty() || is_pipe) {  // "pipe:[123]" is no path
            real /= step;
            continue;
        }
        ++links;
        lead_on(target);
        const fs::path so_far = std::accumulate(steps.begin(), steps.end(), real, std::divides());
        shared.followed.with(
            [&](auto& followed) { followed[path.native()] = so_far.lexically_normal().native(); });
    }
    if (!whole.has_filename() && !platform::is_folder(real)) real /= "";  // the slash behind a file
    return real.native();
}

template <class T>
Result<T> RealPaths::ask_disk(const fs::path& path, std::function<Result<T>()> question) {
    const auto silence = [] { return fail("the disk does not answer", ErrorKind::timed_out); };
    const Paths late = shared_->overdue.get();
    if (late.size() >= max_overdue || late.contains(path.native())) return silence();
    const auto timeout = late.size() < max_waits ? timeout_ : std::min(timeout_, short_timeout);

    std::promise<void> begin;  // a busy machine may take longer for that than a disk for its answer
    const auto begun = begin.get_future();
    std::promise<Result<T>> promise;
    auto answer = promise.get_future();
    const auto started = pool_.run(
        [shared = shared_, path, question, begin = std::move(begin), promise = std::move(promise)]() mutable {
            begin.set_value();
            promise.set_value(question());
            shared->overdue.with([&](Paths& overdue) { overdue.erase(path.native()); });
        });
    if (!started) return silence();
    begun.wait_for(timeout_);
    const auto answered = [&](std::chrono::milliseconds within) {
        return answer.wait_for(within) == std::future_status::ready;
    };
    if (answered(timeout)) return answer.get();
    // Under the lock, so that the job's erasing comes behind it.
    shared_->overdue.with([&](Paths& overdue) {
        if (!answered({})) overdue.insert(path.native());
    });
    return silence();
}

Result<std::string> RealPaths::find(const fs::path& path) {
    return ask_disk<std::string>(path, [shared = shared_, path] {
        auto real = follow_links(*shared, path);
        shared->followed.with([&](auto& followed) { followed.erase(path.native()); });
        return real;
    });
}

std::string RealPaths::followed_so_far(const fs::path& path) const {
    return shared_->followed.with([&](const auto& followed) {
        const auto found = followed.find(path.native());
        return found == followed.end() ? path.native() : found->second;
    });
}

Result<bool> RealPaths::ask(const fs::path& file, Work work) {
    return ask_disk<bool>(file, [work = std::move(work), file] { return work(file); });
}

RealPaths& real_paths() {
    static auto& paths = *new RealPaths(std::chrono::seconds(1));
    return paths;
}

}  // namespace qv::media
