// What the library behind the desktop's services hands out, released automatically.
#pragma once

#include <gio/gio.h>

#include <memory>

#include "base/result.h"

namespace qv::platform {

struct GiveBack {
    void operator()(GVariant* value) const { ::g_variant_unref(value); }
    void operator()(GMainContext* context) const { ::g_main_context_unref(context); }
    void operator()(char* text) const { ::g_free(text); }
    void operator()(GHashTable* table) const { ::g_hash_table_unref(table); }
    template <class Object>
    void operator()(Object* object) const {
        ::g_object_unref(object);
    }
};
template <class T>
using Gio = std::unique_ptr<T, GiveBack>;

// Takes over the library's error.
inline Error error_from(GError* problem) {
    Error error(problem->message, problem->domain == G_IO_ERROR && problem->code == G_IO_ERROR_CANCELLED
                                      ? ErrorKind::cancelled
                                      : ErrorKind::other);
    ::g_error_free(problem);
    return error;
}

// The connection to the desktop's services, one for the whole process.
inline Result<Gio<GDBusConnection>> session_bus() {
    GError* problem = nullptr;
    Gio<GDBusConnection> bus(::g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, &problem));
    if (problem) return fail(error_from(problem));
    ::g_dbus_connection_set_exit_on_close(bus.get(), FALSE);  // or the process would end with the bus
    return bus;
}

}  // namespace qv::platform
