// Sends the viewer's feedback reports to the maker's site, or else to its mirror.
//
//     QV_CO_TRY(const Sent sent, co_await feedback.send_feedback(report));
//
// The second address is tried when the first gave no answer at all. A mirror that has delivered is asked
// first for half an hour. Any thread; the tasks own all that they use, and may run side by side.
#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "base/json_record.h"
#include "net/task.h"
#include "src/home/services.h"

namespace qv::update {

struct Sent {
    std::string id;  // the intake's name for the report; "" when its answer could not be read

    static constexpr JsonField json[] = {json_field<&Sent::id>("id")};
};

class Feedback {
public:
    explicit Feedback(const home::Services& services);

    // `report` is JSON text and is sent unchanged. The failures that an interface tells apart:
    //     "unreachable"                       the report did not leave this machine
    //     "unconfirmed"                       it may have arrived
    //     "too_large", "too_many", "refused"  the intake answered 413, 429, or anything else but 201
    net::Task<Result<Sent>> send_feedback(std::string report) const;

    struct State;

private:
    std::shared_ptr<State> state_;
};

struct AttemptTimeouts {
    std::chrono::milliseconds total;
    std::chrono::milliseconds connect;
};

// What the first attempt has left of 45 s, but at least 5 s; of that at most 10 s to connect.
AttemptTimeouts second_attempt_timeouts(std::chrono::milliseconds elapsed);

}  // namespace qv::update
