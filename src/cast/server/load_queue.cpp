#include "src/cast/server/load_queue.h"

namespace qv::cast {

Result<> LoadTicket::check() const {
    if (queue_->load_generation != generation_) return fail("superseded", ErrorKind::cancelled);
    return {};
}

net::Task<Result<net::Mutex::Guard>> LoadTicket::wait_for_turn() const {
    auto turn = co_await queue_->load_lock.lock();
    QV_CO_TRY(check());
    co_return turn;
}

}  // namespace qv::cast
