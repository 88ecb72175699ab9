#include "src/catalog/opensubtitles/login_store.h"

#include "platform/log.h"
#include "src/catalog/json_members.h"

namespace qv::catalog {

namespace {

constexpr std::string_view service = "opensubtitles";
constexpr std::string_view session_key = "session";
constexpr std::string_view password_key = "password";

}  // namespace

std::optional<StoredLogin> LoginStore::load() const {
    const auto text = read_secret(service, session_key);
    if (!text) platform::log_line("[subtitles] no sign-in can be read: {}", text.error().message());
    if (!text || !*text) return std::nullopt;
    const Json session = parse_json(**text).value_or(Json());
    const auto token = text_member(session, "token");
    const auto username = text_member(session, "username");
    if (!token || !username) return std::nullopt;
    return StoredLogin{{*token, text_member(session, "host").value_or(""), *username},
                       read_secret(service, password_key).value_or(std::nullopt)};
}

Result<> LoginStore::save(const StoredLogin& login) const {
    const auto& [token, host, username] = login.session;
    auto saved =
        write_secret(service, session_key,
                     write_json(JsonObject{{"token", token}, {"host", host}, {"username", username}}));
    if (saved) {
        saved = login.password ? write_secret(service, password_key, *login.password)
                               : delete_secret(service, password_key);
    }
    if (!saved) static_cast<void>(erase());  // the first failure is the one to report
    return saved;
}

Result<> LoginStore::erase() const {
    const auto password = delete_secret(service, password_key);
    const auto session = delete_secret(service, session_key);
    return password ? session : password;
}

}  // namespace qv::catalog
