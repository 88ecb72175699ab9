// The viewer's account at the subtitle service, and the requests that are made in its name.
//
// The credential store is first read when it is needed. Sign-ins are tightly rate-limited, so none is ever
// retried, and requests that find the session expired share one.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>

#include "base/json_record.h"
#include "net/sync.h"
#include "src/catalog/opensubtitles/login_store.h"
#include "src/catalog/opensubtitles/subtitle_api.h"

namespace qv::catalog {

// As last heard from the service.
struct AccountStatus {
    bool signed_in = false;
    std::optional<std::string> username;
    bool remembered = false;  // the password is in the credential store
    std::optional<std::string> level;
    std::optional<bool> vip;
    std::optional<std::int64_t> allowed;  // downloads a day
    std::optional<std::int64_t> remaining;
    std::optional<std::string> reset_at;

    static constexpr JsonField json[] = {
        json_field<&AccountStatus::signed_in>("signedIn"),
        json_field<&AccountStatus::username>("username"),
        json_field<&AccountStatus::remembered>("remembered"),
        json_field<&AccountStatus::level>("level"),
        json_field<&AccountStatus::vip>("vip"),
        json_field<&AccountStatus::allowed>("allowed"),
        json_field<&AccountStatus::remaining>("remaining"),
        json_field<&AccountStatus::reset_at>("resetAt"),
    };
};

// Any thread; outlives its tasks. Whatever sends fails as SubtitleApi::send and ApiAnswer::value do.
class SubtitleAccount {
public:
    SubtitleAccount(SubtitleApi api, LoginStore store) : api_(std::move(api)), store_(std::move(store)) {}

    // With `refresh` and a session it asks the service first.
    net::Task<Result<AccountStatus>> status(bool refresh);

    // Sign-ins and sign-outs count in the order of their tickets, whichever ends first. Take one when the
    // viewer asks.
    using Ticket = std::uint64_t;
    Ticket take_ticket() { return ++last_ticket_; }

    // A failure changes nothing: "bad_login", or "signed_out" when a later ticket has overtaken it. When the
    // store refuses, the session lasts for this run.
    net::Task<Result<AccountStatus>> sign_in(Ticket ticket, std::string username, std::string password,
                                             bool remember_password);

    // Forgets the session, also when it fails because a secret cannot be deleted.
    net::Task<Result<>> sign_out(Ticket ticket);

    // Sends the call, with the session if there is one. An expired session is renewed with the remembered
    // password and the call repeated, once; without a good password the viewer is "signed_out".
    net::Task<Result<Json>> call(ApiCall request);

private:
    struct State {
        bool loaded = false;
        std::optional<SubtitleSession> session;
        bool is_stored = false;  // the sign-in, in the keyring
        AccountStatus status;
        Ticket ticket = 0;           // of the last sign-in or sign-out that took effect
        std::uint64_t renewals = 0;  // that have ended, well or not
        Result<> last_renewal;
    };
    struct Login {
        SubtitleSession session;
        Json user;
    };

    net::Task<State> snapshot();
    net::Task<Result<Login>> request_login(std::string username, std::string password) const;
    net::Task<Result<SubtitleSession>> renewed_session(State before);
    net::Task<Result<>> renew(SubtitleSession expired, bool remembered);
    // These two are called with both store_mutex_ and state_mutex_ held.
    void adopt(const Login& login);
    void forget();
    // With store_mutex_ alone.
    net::Task<> save(SubtitleSession session, std::optional<std::string> password);

    SubtitleApi api_;
    LoginStore store_;
    std::atomic<Ticket> last_ticket_ = 0;

    // Taken in this order.
    net::Mutex renewal_mutex_;  // makes renewals take turns
    // Makes changes of the session and the store take turns, so that the two never disagree. The viewer may
    // be asked to unlock the keyring meanwhile, and what only needs the session goes on.
    net::Mutex store_mutex_;
    // Held while the store is first read; never while the service is asked.
    net::Mutex state_mutex_;
    State state_;
};

}  // namespace qv::catalog
