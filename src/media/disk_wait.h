// Waiting for a film whose disk may have gone silent, as a network share does, for as long as somebody wants
// the film, and for ten seconds at most.
//
//     auto opening = net::on_pool(open_item, path);
//     auto is_wanted = [ticket] { return ticket.check(); };
//     QV_CO_TRY(auto item, co_await answer_in_time(std::move(opening), std::move(is_wanted)));
//
// Nothing can interrupt such work. It goes on unheeded until the disk answers, so it should do no more than
// read.
#pragma once

#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <utility>
#include <variant>

#include "base/result.h"
#include "net/on_pool.h"
#include "net/race.h"

namespace qv::media {

inline constexpr std::chrono::seconds film_disk_timeout{10};  // a sleeping disk needs several to spin up

// "the disk does not answer".
std::unexpected<Error> disk_silence();

// Never succeeds: it fails soon after `is_wanted` does, in its words, or else at the timeout with
// disk_silence.
template <class Check>
net::Task<Result<>> give_up_in_time(Check is_wanted, std::chrono::seconds timeout) {
    constexpr std::chrono::milliseconds check_interval{100};
    for (const auto deadline = net::time_after(timeout); net::now() < deadline;) {
        co_await net::sleep_for(check_interval);
        QV_CO_TRY(is_wanted());
    }
    co_return disk_silence();
}

// The result of the work, or of give_up_in_time.
template <class T, class Check>
net::Task<Result<T>> answer_in_time(net::Task<Result<T>> work, Check is_wanted,
                                    std::chrono::seconds timeout = film_disk_timeout) {
    auto first = co_await net::race_in_order(std::move(work), give_up_in_time(std::move(is_wanted), timeout));
    if (first.index() == 1) co_return fail(std::get<1>(first).error());
    co_return std::get<0>(std::move(first));
}

// For waits that nothing but the end of the player cuts short.
Result<> wanted_until_closing();

// The result of a function that uses a film's disk, on the blocking pool and with its own copies of the
// arguments.
//
//     QV_CO_TRY(const std::string hash, co_await in_time(hash_of_file, path));
template <class Function, class... Arguments>
auto in_time(Function function, Arguments... arguments) {
    return answer_in_time(net::on_pool(std::move(function), std::move(arguments)...), wanted_until_closing);
}

// Tells whoever waits for work that reads through a film whether its disk still answers.
class DiskWatch {
public:
    // For the work, before each read: the disk has answered until now, and has so long for the next time.
    // False once nobody waits any more.
    bool go_on(std::chrono::seconds patience = film_disk_timeout);
    // For whoever waits: fails once the disk has let that time pass.
    Result<> check();

private:
    std::atomic<net::Clock::time_point> silent_from_ = net::time_after(film_disk_timeout);
    std::atomic<bool> is_given_up_ = false;
};

// The like of in_time for a function that may rightly take long: it is given up only once its disk has been
// silent for ten seconds. It is called with a shared DiskWatch, to which it tells each read.
template <class Function>
auto while_disk_answers(Function function) {
    const auto disk = std::make_shared<DiskWatch>();
    return answer_in_time(
        net::on_pool(std::move(function), disk), [disk] { return disk->check(); },
        std::chrono::seconds::max());
}

// Whether there is such a file, once its disk has answered. A share may know a file and still be silent when
// it is read.
bool is_file_that_answers(const std::filesystem::path& path);

// The same within that time. Blocks, so it belongs on the blocking pool.
Result<bool> is_file_in_time(const std::filesystem::path& path, std::function<Result<>()> is_wanted);

}  // namespace qv::media
