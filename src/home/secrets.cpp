#include "src/home/secrets.h"

#include <fmt/core.h>

#include "base/digest.h"
#include "platform/credentials.h"
#include "platform/environment.h"
#include "src/home/folders.h"

namespace qv::home {

namespace {

std::string target_of(std::string_view service, std::string_view key) {
    return fmt::format("{}/{}", stored_secret_target(service), key);
}

}  // namespace

std::string stored_secret_target(std::string_view service) {
    const std::string target = fmt::format("app.quorvane2.{}", service);
    const auto of_one_copy = [&](ByteView copy) {
        return fmt::format("{}.run-{:016x}", target, fnv1a_64(copy));
    };
    if (const auto folder = platform::environment_bytes("QVUI_DATA_DIR")) return of_one_copy(*folder);
    if (portable_root() && service.starts_with("plugin.")) return of_one_copy(portable_root()->native());
    return target;
}

Result<std::optional<std::string>> read_stored_secret(std::string_view service, std::string_view key) {
    if (guest_dir_env_is_set()) return std::nullopt;
    auto secret = platform::read_credential(target_of(service, key));
    if (secret) return *std::move(secret);
    if (secret.error().kind() == ErrorKind::not_found) return std::nullopt;
    return fail(secret.error());
}

Result<> write_stored_secret(std::string_view service, std::string_view key, const std::string& secret) {
    if (guest_dir_env_is_set()) return fail("not kept in a window opened by another player");
    return platform::write_credential(target_of(service, key), secret);
}

Result<> delete_stored_secret(std::string_view service, std::string_view key) {
    return guest_dir_env_is_set() ? Result<>() : delete_shared_secret(service, key);
}

Result<> delete_shared_secret(std::string_view service, std::string_view key) {
    auto deleted = platform::delete_credential(target_of(service, key));
    if (!deleted && deleted.error().kind() == ErrorKind::not_found) return {};
    return deleted;
}

}  // namespace qv::home
