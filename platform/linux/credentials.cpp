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
        // gnome-keyring knows no names until the keyring is unlocked, and would find nothing.
        made.flags = SECRET_SCHEMA_DONT_MATCH_NAME;
        made.attributes[0] = {"target", SECRET_SCHEMA_ATTRIBUTE_STRING};
        return made;
    }();
    return schema;
}

std::unexpected<Error> fail_locked() { return fail("the keyring is locked", ErrorKind::access_denied); }

std::unexpected<Error> fail_service(GError* problem) {
    const bool is_absent = ::g_error_matches(problem, G_DBUS_ERROR, G_DBUS_ERROR_SERVICE_UNKNOWN) != FALSE;
    // The second: there was none yet, and the user did not want one.
    const bool is_locked = ::g_error_matches(problem, SECRET_ERROR, SECRET_ERROR_IS_LOCKED) != FALSE ||
                           ::g_error_matches(problem, G_DBUS_ERROR, G_DBUS_ERROR_UNKNOWN_METHOD) != FALSE;
    Error error = error_from(problem);
    if (is_locked) return fail_locked();
    return is_absent ? fail(error.message(), ErrorKind::unsupported) : fail(std::move(error));
}

struct ForgetValue {
    void operator()(SecretValue* value) const { ::secret_value_unref(value); }
};

// Fails when there is no service, or one that does not start.
Result<Gio<SecretService>> shared_connection() {
    GError* problem = nullptr;
    Gio<SecretService> service(::secret_service_get_sync(SECRET_SERVICE_NONE, nullptr, &problem));
    if (problem) return fail(error_from(problem).message(), ErrorKind::unsupported);
    return service;
}

// The library keeps its connection for good, but that is dead once the keyring's program was started anew.
Result<Gio<SecretService>> connect() {
    constexpr int longest_ms = 5000;  // it answers also while it asks for a password
    QV_TRY(auto service, shared_connection());
    GError* problem = nullptr;
    // Not `Peer.Ping`: to that a thread of its own replies, also where the keyring itself is stuck.
    const Gio<GVariant> answer(
        ::g_dbus_proxy_call_sync(G_DBUS_PROXY(service.get()), "org.freedesktop.DBus.Properties.Get",
                                 ::g_variant_new("(ss)", "org.freedesktop.Secret.Service", "Collections"),
                                 G_DBUS_CALL_FLAGS_NO_AUTO_START, longest_ms, nullptr, &problem));
    if (answer) return service;
    const bool is_silent = ::g_error_matches(problem, G_IO_ERROR, G_IO_ERROR_TIMED_OUT) != FALSE;
    ::g_error_free(problem);
    if (is_silent) return fail("the keyring does not answer", ErrorKind::timed_out);
    ::secret_service_disconnect();
    return shared_connection();
}

Gio<GHashTable> attributes_of(const std::string& target) {
    return Gio<GHashTable>(::secret_attributes_build(&schema(), "target", target.c_str(), nullptr));
}

// Says why there was nothing to read or delete: the library passes over what is locked.
std::unexpected<Error> fail_missing(SecretService* service, GHashTable* attributes) {
    GError* problem = nullptr;
    GList* found =
        ::secret_service_search_sync(service, &schema(), attributes, SECRET_SEARCH_NONE, nullptr, &problem);
    if (problem) return fail_service(problem);
    if (!found) return fail("no such secret is kept", ErrorKind::not_found);
    ::g_list_free_full(found, ::g_object_unref);
    return fail_locked();
}

}  // namespace

Result<std::string> read_credential(const std::string& target) {
    QV_TRY(const auto service, connect());
    const auto attributes = attributes_of(target);
    GError* problem = nullptr;
    const std::unique_ptr<SecretValue, ForgetValue> value(
        ::secret_service_lookup_sync(service.get(), &schema(), attributes.get(), nullptr, &problem));
    if (problem) return fail_service(problem);
    if (!value) return fail_missing(service.get(), attributes.get());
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
    QV_TRY(const auto service, connect());
    const std::unique_ptr<SecretValue, ForgetValue> value(
        ::secret_value_new(secret.c_str(), static_cast<gssize>(secret.size()), "text/plain"));
    const std::string label = "Quorvane 2: " + target;
    GError* problem = nullptr;
    ::secret_service_store_sync(service.get(), &schema(), attributes_of(target).get(),
                                SECRET_COLLECTION_DEFAULT, label.c_str(), value.get(), nullptr, &problem);
    if (problem) return fail_service(problem);
    return {};
}

Result<> delete_credential(const std::string& target) {
    QV_TRY(const auto service, connect());
    const auto attributes = attributes_of(target);
    // Asks for the password; deleting does not.
    ::g_list_free_full(
        ::secret_service_search_sync(service.get(), &schema(), attributes.get(),
                                     static_cast<SecretSearchFlags>(SECRET_SEARCH_ALL | SECRET_SEARCH_UNLOCK),
                                     nullptr, nullptr),
        ::g_object_unref);
    GError* problem = nullptr;
    const bool deleted =
        ::secret_service_clear_sync(service.get(), &schema(), attributes.get(), nullptr, &problem) != FALSE;
    if (problem) return fail_service(problem);
    if (!deleted) return fail_missing(service.get(), attributes.get());
    return {};
}

bool is_keyring_locked() {
    const auto service = connect();
    if (!service) return false;
    const Gio<SecretCollection> keyring(::secret_collection_for_alias_sync(
        service->get(), SECRET_COLLECTION_DEFAULT, SECRET_COLLECTION_NONE, nullptr, nullptr));
    return keyring && ::secret_collection_get_locked(keyring.get()) != FALSE;
}

}  // namespace qv::platform
