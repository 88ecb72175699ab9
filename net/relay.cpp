#include "net/relay.h"

#include <memory>

#include "net/cancel.h"
#include "net/race.h"

namespace qv::net {

namespace {

constexpr std::size_t buffer_size = 64 * 1024;

Task<Result<>> copy(Stream& from, Stream& to) {
    const auto storage = std::make_unique_for_overwrite<std::uint8_t[]>(buffer_size);
    const std::span buffer(storage.get(), buffer_size);
    for (;;) {
        QV_CO_TRY(const std::size_t count, co_await from.read(buffer));
        if (count == 0) co_return co_await to.finish();
        QV_CO_TRY(co_await to.write(buffer.first(count)));
    }
}

// A direction that is ended by the failure of the other has not failed itself.
Task<Result<>> copy_until_failure(Stream& from, Stream& to, CancelToken failed) {
    auto result = co_await run_under(failed, copy(from, to));
    if (result || failed.is_cancelled()) co_return Result<>();
    failed.cancel();
    co_return result;
}

}  // namespace

Task<Result<>> relay(Stream& one, Stream& other) {
    const CancelToken failed;
    auto results =
        co_await join(copy_until_failure(one, other, failed), copy_until_failure(other, one, failed));
    QV_CO_TRY(std::get<0>(results));
    co_return std::get<1>(results);
}

}  // namespace qv::net
