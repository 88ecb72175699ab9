#include "src/catalog/opensubtitles/login_store.h"

#include "base/json_members.h"

namespace qv::catalog {

namespace {

constexpr std::string_view service = "opensubtitles";
constexpr std::string_view session_key = "session";
constexpr std::string_view password_key = "password";

// Whoever has declined is not asked again at once.
bool has_declined_to_unlock(const Result<>& outcome) {
    return !outcome && outcome.error().kind() == ErrorKind::access_denied;
}

}  // namespace

Result<std::optional<StoredLogin>> LoginStore::load() const {
    QV_TRY(const auto text, read_secret(service, session_key));
    const Json session = parse_json(text.value_or("")).value_or(Json());
    const auto token = text_member(session, "token");
    const auto username = text_member(session, "username");
    if (!token || !username) return std::nullopt;
    QV_TRY(auto password, read_secret(service, password_key));
    return StoredLogin{{*token, text_member(session, "host").value_or(""), *username}, std::move(password)};
}

Result<> LoginStore::save(const StoredLogin& login) const {
    const auto& [token, host, username] = login.session;
    auto saved =
        write_secret(service, session_key,
                     write_json(JsonObject{{"token", token}, {"host", host}, {"username", username}}));
    if (has_declined_to_unlock(saved)) return saved;
    if (saved) {
        saved = login.password ? write_secret(service, password_key, *login.password)
                               : delete_secret(service, password_key);
    }
    if (!saved) static_cast<void>(erase());  // the first failure is the one to report
    return saved;
}

Result<> LoginStore::erase() const {
    const auto password = delete_secret(service, password_key);
    if (has_declined_to_unlock(password)) return password;
    const auto session = delete_secret(service, session_key);
    return password ? session : password;
}

}  // namespace qv::catalog
