#include "platform/capture/portal/SessionLock.h"

#include <gio/gio.h>

namespace vela {

bool isSessionLocked() {
    g_autoptr(GDBusConnection) bus = g_bus_get_sync(G_BUS_TYPE_SYSTEM, nullptr, nullptr);
    if (!bus) return false;
    constexpr int patience = 1000; // milliseconds
    g_autoptr(GVariant) answer = g_dbus_connection_call_sync(
        bus, "org.freedesktop.login1", "/org/freedesktop/login1/session/auto", "org.freedesktop.DBus.Properties", "Get",
        g_variant_new("(ss)", "org.freedesktop.login1.Session", "LockedHint"), G_VARIANT_TYPE("(v)"),
        G_DBUS_CALL_FLAGS_NONE, patience, nullptr, nullptr);
    if (!answer) return false;
    g_autoptr(GVariant) hint = nullptr;
    g_variant_get(answer, "(v)", &hint);
    return g_variant_is_of_type(hint, G_VARIANT_TYPE_BOOLEAN) && g_variant_get_boolean(hint);
}

} // namespace vela
