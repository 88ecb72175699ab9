#include "src/catalog/opensubtitles/subtitle_account.h"

#include "base/json_members.h"
#include "net/on_pool.h"
#include "platform/log.h"

namespace qv::catalog {

namespace {

constexpr int unauthorized = 401;
constexpr std::string_view bad_login = "bad_login";

template <class T>
void update(std::optional<T>& known, std::optional<T> heard) {
    if (heard) known = std::move(heard);
}

void note_user(AccountStatus& status, const Json& user) {
    update(status.level, text_member(user, "level"));
    update(status.vip, bool_member(user, "vip"));
    update(status.allowed, integer_member(user, "allowed_downloads"));
    update(status.remaining, integer_member(user, "remaining_downloads"));
}

// Whatever an answer says of the account: /infos/user in "data", /download at its top, also when it refuses.
void note_answer(AccountStatus& status, const Json& body) {
    note_user(status, member(body, "data"));
    update(status.remaining, integer_member(body, "remaining"));
    update(status.reset_at, text_member(body, "reset_time_utc"));
}

bool is_same_session(const std::optional<SubtitleSession>& now, const SubtitleSession& earlier) {
    return now && now->token == earlier.token;
}

}  // namespace

net::Task<Result<AccountStatus>> SubtitleAccount::status(bool refresh) {
    State state = co_await snapshot();
    if (refresh && state.session) {
        const ApiCall user{.path = "/infos/user"};
        QV_CO_TRY(co_await call(user));
        state = co_await snapshot();
    }
    co_return state.status;
}

net::Task<Result<AccountStatus>> SubtitleAccount::sign_in(Ticket ticket, std::string username,
                                                          std::string password, bool remember_password) {
    QV_CO_TRY(Login login, co_await request_login(std::move(username), password));
    std::optional<std::string> remembered;
    if (remember_password) remembered = std::move(password);

    const auto turn = co_await store_mutex_.lock();
    {
        const auto held = co_await state_mutex_.lock();
        if (ticket < state_.ticket) co_return fail("signed_out");
        state_.ticket = ticket;
        state_.loaded = true;  // what the store holds is replaced
        state_.status = AccountStatus();
        adopt(login);
    }
    co_await save(login.session, std::move(remembered));
    co_return (co_await snapshot()).status;
}

net::Task<Result<>> SubtitleAccount::sign_out(Ticket ticket) {
    co_await snapshot();  // a stored session is ended at the service, too
    std::optional<SubtitleSession> ended;
    Result<> forgotten;
    bool was_stored = false;
    {
        const auto turn = co_await store_mutex_.lock();
        {
            const auto held = co_await state_mutex_.lock();
            if (ticket < state_.ticket) co_return Result<>();
            state_.ticket = ticket;
            ended = state_.session;
            was_stored = state_.is_stored;
            forget();
        }
        forgotten = co_await net::on_pool(&LoginStore::erase, store_);
    }
    if (ended) {
        const ApiCall logout{.method = "DELETE", .path = "/logout"};
        static_cast<void>(co_await api_.send(logout, ended));  // the token expires by itself within a day
    }
    // Where there is no keyring, it has kept nothing.
    const bool has_keyring = forgotten || forgotten.error().kind() != ErrorKind::unsupported;
    co_return has_keyring || was_stored ? forgotten : Result<>();
}

net::Task<Result<Json>> SubtitleAccount::call(ApiCall request) {
    QV_CO_TRY(co_await api_.api_key());  // without a key nobody is asked to unlock a keyring
    const State before = co_await snapshot();
    QV_CO_TRY(ApiAnswer answer, co_await api_.send(request, before.session));
    if (before.session && answer.status == unauthorized && !answer.is_out_of_quota()) {
        QV_CO_TRY(const SubtitleSession renewed, co_await renewed_session(before));
        QV_CO_TRY(answer, co_await api_.send(request, renewed));
    }
    const auto held = co_await state_mutex_.lock();
    if (state_.status.username == before.status.username) note_answer(state_.status, answer.body);
    co_return std::move(answer).value();
}

net::Task<SubtitleAccount::State> SubtitleAccount::snapshot() {
    const auto held = co_await state_mutex_.lock();
    if (!state_.loaded) {
        const auto read = co_await net::on_pool(&LoginStore::load, store_);
        state_.loaded = true;  // after a failure too: the viewer may have declined to unlock the keyring
        if (!read) platform::log_line("[subtitles] no sign-in can be read: {}", read.error().message());
        if (const auto stored = read.value_or(std::nullopt)) {
            state_.session = stored->session;
            state_.is_stored = true;
            state_.status.signed_in = true;
            state_.status.username = stored->session.username;
            state_.status.remembered = stored->password.has_value();
        }
    }
    co_return state_;
}

net::Task<Result<SubtitleAccount::Login>> SubtitleAccount::request_login(std::string username,
                                                                         std::string password) const {
    ApiCall login{.method = "POST", .path = "/login", .body = JsonObject()};
    login.body.object().append("username", username);
    login.body.object().append("password", std::move(password));
    QV_CO_TRY(ApiAnswer answer, co_await api_.send(std::move(login), std::nullopt));
    if (answer.status == 400 || answer.status == unauthorized) co_return fail(std::string(bad_login));
    QV_CO_TRY(const Json body, std::move(answer).value());

    SubtitleSession session{.token = text_member(body, "token").value_or(""),
                            .host = api_.trusted_host(text_member(body, "base_url").value_or("")),
                            .username = std::move(username)};
    if (session.token.empty()) co_return fail("bad_answer");
    co_return Login{std::move(session), member(body, "user")};
}

net::Task<Result<SubtitleSession>> SubtitleAccount::renewed_session(State before) {
    const auto turn = co_await renewal_mutex_.lock();
    State now = co_await snapshot();
    if (now.renewals == before.renewals && is_same_session(now.session, *before.session)) {
        const auto outcome = co_await renew(*before.session, now.status.remembered);
        const auto held = co_await state_mutex_.lock();
        ++state_.renewals;
        state_.last_renewal = outcome;
        now = state_;
    }
    if (!now.session) co_return fail("signed_out");
    if (is_same_session(now.session, *before.session)) QV_CO_TRY(now.last_renewal);
    co_return *now.session;
}

// Fails only when the store or the service could not say whether the password is good; the session then
// stays.
net::Task<Result<>> SubtitleAccount::renew(SubtitleSession expired, bool remembered) {
    std::optional<std::string> password;
    if (remembered) {
        QV_CO_TRY(const auto stored, co_await net::on_pool(&LoginStore::load, store_));
        if (stored && stored->session.username == expired.username) password = stored->password;
    }

    Result<Login> login = fail(std::string(bad_login));
    if (password) login = co_await request_login(expired.username, *password);
    if (!login && login.error().text() != bad_login) co_return fail(login.error());

    const auto turn = co_await store_mutex_.lock();
    {
        const auto held = co_await state_mutex_.lock();
        if (!is_same_session(state_.session, expired)) co_return Result<>();  // the viewer signed out, or in
        login ? adopt(*login) : forget();
    }
    if (login) {
        co_await save(login->session, std::move(password));
        co_return Result<>();
    }
    const auto forgotten = co_await net::on_pool(&LoginStore::erase, store_);
    if (!forgotten)
        platform::log_line("[subtitles] an expired sign-in stays: {}", forgotten.error().message());
    co_return Result<>();
}

void SubtitleAccount::adopt(const Login& login) {
    state_.status.signed_in = true;
    state_.status.username = login.session.username;
    note_user(state_.status, login.user);
    state_.session = login.session;
}

void SubtitleAccount::forget() {
    state_.session.reset();
    state_.is_stored = false;
    state_.status = AccountStatus();
}

net::Task<> SubtitleAccount::save(SubtitleSession session, std::optional<std::string> password) {
    const bool remembers = password.has_value();
    const StoredLogin stored{std::move(session), std::move(password)};
    const auto saved = co_await net::on_pool(&LoginStore::save, store_, stored);
    if (!saved) platform::log_line("[subtitles] the sign-in lasts for this run: {}", saved.error().message());
    const auto held = co_await state_mutex_.lock();
    state_.status.remembered = saved && remembers;
    state_.is_stored = saved.has_value();
}

}  // namespace qv::catalog
