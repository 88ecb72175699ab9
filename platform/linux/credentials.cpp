#include "platform/credentials.h"

#include <libsecret/secret.h>

#include <memory>
#include <utility>

#include "base/text.h"
#include "platform/linux/gio.h"

namespace qv::platform {

namespace {

const SecretSchema& schema() {
    static const SecretSchema schema = [] {
        SecretSchema made{};
        made.name = "app.quorvane2.Secret";
        made.attributes[0] = {"target", SECRET_SCHEMA_ATTRIBUTE_STRING};
        return made;
    }();
    return schema;
}

std::unexpected<Error> fail_absent() { return fail("no such secret is kept", ErrorKind::not_found); }

std::unexpected<Error> fail_service(GError* problem) {
    const bool is_absent =
        ::g_error_matches(problem, G_DBUS_ERROR, G_DBUS_ERROR_SERVICE_UNKNOWN) != FALSE || !session_bus();
    Error error = error_from(problem);
    return is_absent ? fail(error.message(), ErrorKind::unsupported) : fail(std::move(error));
}

struct ForgetValue {
    void operator()(SecretValue* value) const { ::secret_value_unref(value); }
};

}  // namespace

Result<std::string> read_credential(const std::string& target) {
    GError* problem = nullptr;
    const std::unique_ptr<SecretValue, ForgetValue> value(::secret_password_lookup_binary_sync(
        &schema(), nullptr, &problem, "target", target.c_str(), nullptr));
    if (problem) return fail_service(problem);
    if (!value) return fail_absent();
    gsize length = 0;
    const char* text = ::secret_value_get(value.get(), &length);
    std::string secret(text, length);
    if (!is_valid_utf8(secret)) return fail("the secret is not text", ErrorKind::invalid_input);
    return secret;
}

Result<> write_credential(const std::string& target, const std::string& secret) {
    if (secret.find('\0') != secret.npos || !is_valid_utf8(secret)) {
        return fail("the secret is not text", ErrorKind::invalid_input);
    }
    GError* problem = nullptr;
    const std::string label = "Quorvane 2: " + target;
    ::secret_password_store_sync(&schema(), SECRET_COLLECTION_DEFAULT, label.c_str(), secret.c_str(), nullptr,
                                 &problem, "target", target.c_str(), nullptr);
    if (problem) return fail_service(problem);
    return {};
}

Result<> delete_credential(const std::string& target) {
    GError* problem = nullptr;
    const bool deleted =
        ::secret_password_clear_sync(&schema(), nullptr, &problem, "target", target.c_str(), nullptr);
    if (problem) return fail_service(problem);
    if (deleted) return {};
    // Of a locked keyring nothing is deleted, and nobody says so.
    const Gio<GHashTable> attributes(::secret_attributes_build(&schema(), "target", target.c_str(), nullptr));
    GList* found = ::secret_service_search_sync(nullptr, &schema(), attributes.get(), SECRET_SEARCH_ALL,
                                                nullptr, &problem);
    if (problem) return fail_service(problem);
    if (!found) return fail_absent();
    ::g_list_free_full(found, ::g_object_unref);
    return fail("the keyring is locked", ErrorKind::access_denied);
}

}  // namespace qv::platform
