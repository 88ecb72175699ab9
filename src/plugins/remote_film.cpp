#include "src/plugins/remote_film.h"

#include <algorithm>
#include <variant>

#include "net/race.h"
#include "net/runtime.h"

namespace qv::plugins {

namespace {

constexpr std::uint64_t mebibyte = 1024 * 1024;

std::unexpected<Error> fail_late() { return fail("out of time", ErrorKind::timed_out); }
std::unexpected<Error> fail_large() { return fail("over its budget", ErrorKind::too_large); }

net::Task<Result<FilmPart>> read_before(net::Clock::time_point deadline, net::Task<Result<FilmPart>> read) {
    auto first = co_await net::race(std::move(read), net::sleep_until(deadline));
    if (first.index() == 1) co_return fail_late();
    co_return std::get<0>(std::move(first));
}

Result<FilmPart> read_range(RemoteFilmState& film, const std::string& address, std::uint64_t offset) {
    if (net::now() >= film.deadline) return fail_late();
    const std::uint64_t used = film.used;
    if (used >= film.budget) return fail_large();
    const std::uint64_t left = film.budget - used;
    const PartRequest request{address, offset, std::min(left, 2 * mebibyte), std::min(left, 48 * mebibyte)};
    QV_TRY(auto part, net::block_on_net_runtime(read_before(film.deadline, film.read(request))));
    if (film.used += part.bytes.size(); film.used > film.budget) return fail_large();
    return part;
}

}  // namespace

void RemoteFilmState::record_failure(const Error& error) {
    failure.with([&](std::optional<Error>& first) {
        if (!first) first = error;
    });
}

Result<FilmPart> read_remote_range_blocking(RemoteFilmState& film, const std::string& address,
                                            std::uint64_t offset) {
    if (auto failure = film.failure.get()) return fail(*std::move(failure));
    auto part = read_range(film, address, offset);
    if (!part) film.record_failure(part.error());
    return part;
}

Result<RemoteFilmReader> open_remote_film_reader(std::shared_ptr<RemoteFilmState> film,
                                                 const std::string& address) {
    QV_TRY(auto first, read_remote_range_blocking(*film, address, 0));
    return RemoteFilmReader{std::move(first), std::move(film)};
}

}  // namespace qv::plugins
