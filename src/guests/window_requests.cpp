#include "src/guests/window_requests.h"

#include <algorithm>
#include <utility>

namespace qv::guests {

Result<> WindowRequests::open(std::vector<std::string> paths, const std::function<void()>& notify) {
    std::promise<Result<>> promise;
    auto answer = promise.get_future();
    const std::uint32_t id = entries_.with([&](Entries& entries) {
        const std::uint32_t next = entries.next_id++;
        if (entries.next_id == 0) entries.next_id = 1;
        entries.waiting.push_back({{next, std::move(paths)}, false, std::move(promise)});
        return next;
    });
    notify();

    // An answer may still arrive between the end of a wait and the withdrawal, which then finds nothing.
    const auto answered = [&](std::chrono::milliseconds time) {
        return answer.wait_for(time) == std::future_status::ready;
    };
    if (answered(timeouts_.until_taken)) return answer.get();
    if (!withdraw(id, Which::untaken) && (answered(timeouts_.until_answered) || !withdraw(id, Which::any))) {
        return answer.get();
    }
    return fail("the first player did not open the window", ErrorKind::timed_out);
}

bool WindowRequests::withdraw(std::uint32_t id, Which which) {
    return entries_.with([&](Entries& entries) {
        return std::erase_if(entries.waiting, [&](const Entry& entry) {
                   return entry.request.id == id && (which == Which::any || !entry.taken);
               }) > 0;
    });
}

std::vector<WindowRequest> WindowRequests::take() {
    return entries_.with([](Entries& entries) {
        std::vector<WindowRequest> taken;
        for (Entry& entry : entries.waiting) {
            if (!std::exchange(entry.taken, true)) taken.push_back(entry.request);
        }
        return taken;
    });
}

void WindowRequests::answer(std::uint32_t id, std::string error) {
    entries_.with([&](Entries& entries) {
        const auto entry = std::ranges::find_if(
            entries.waiting, [id](const Entry& each) { return each.taken && each.request.id == id; });
        if (entry == entries.waiting.end()) return;
        entry->answer.set_value(error.empty() ? Result<>() : fail(std::move(error)));
        entries.waiting.erase(entry);
    });
}

WindowRequests& window_requests() {
    static auto& requests = *new WindowRequests({});
    return requests;
}

}  // namespace qv::guests
