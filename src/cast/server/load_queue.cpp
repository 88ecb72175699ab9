#include "src/cast/server/load_queue.h"

namespace qv::cast {

Result<> LoadTicket::check() const {
    if (queue_->load_generation > number_) return fail("superseded", ErrorKind::cancelled);
    return {};
}

void LoadTicket::supersede_older() const {
    std::uint64_t newest = queue_->load_generation;
    while (newest < number_ && !queue_->load_generation.compare_exchange_weak(newest, number_)) {
    }
}

net::Task<Result<net::Mutex::Guard>> LoadTicket::wait_for_turn() const {
    supersede_older();
    auto turn = co_await queue_->load_lock.lock();
    QV_CO_TRY(check());
    co_return turn;
}

}  // namespace qv::cast
