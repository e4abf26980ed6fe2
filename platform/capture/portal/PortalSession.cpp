#include "platform/capture/portal/PortalSession.h"

#include "platform/capture/ScreenCapturing.h"
#include "platform/object/Try.h"

#include <QScopeGuard>
#include <gio/gio.h>
#include <gio/gunixfdlist.h>

namespace vela {

namespace {

constexpr char Portal[] = "org.freedesktop.portal.Desktop", PortalPath[] = "/org/freedesktop/portal/desktop",
               ScreenCast[] = "org.freedesktop.portal.ScreenCast", Request[] = "org.freedesktop.portal.Request",
               Session[] = "org.freedesktop.portal.Session", Bus[] = "org.freedesktop.DBus";
constexpr uint32_t CursorHidden = 1, CursorEmbedded = 2, PersistUntilRevoked = 2, Cancelled = 1;

Error portalError(const QString& reason) {
    return captureError(CaptureFault::Failed, QStringLiteral("The desktop does not share the screen: %1").arg(reason));
}

std::shared_ptr<GVariant> owned(GVariant* value) {
    return value ? std::shared_ptr<GVariant>(value, g_variant_unref) : nullptr;
}

// What this thread asks of the bus meanwhile is answered in that context.
auto answeredIn(GMainContext* context) {
    g_main_context_push_thread_default(context);
    return qScopeGuard([context] { g_main_context_pop_thread_default(context); });
}

// Null values are left out.
GVariant* options(std::initializer_list<std::pair<const char*, GVariant*>> entries) {
    GVariantBuilder builder;
    g_variant_builder_init(&builder, G_VARIANT_TYPE_VARDICT);
    for (auto [key, value] : entries)
        if (value) g_variant_builder_add(&builder, "{sv}", key, value);
    return g_variant_builder_end(&builder);
}

QByteArray textIn(GVariant* dictionary, const char* key) {
    const char* text = nullptr;
    return g_variant_lookup(dictionary, key, "&s", &text) || g_variant_lookup(dictionary, key, "&o", &text) ? text : "";
}

} // namespace

PortalSession::PortalSession() : context_(g_main_context_new()) {}

PortalSession::~PortalSession() {
    if (bus_) {
        for (unsigned subscription : subscriptions_) g_dbus_connection_signal_unsubscribe(bus_, subscription);
        g_dbus_connection_close_sync(bus_, nullptr, nullptr);
        g_object_unref(bus_);
    }
    hasClosed(); // what still waits in the context holds the connection
    g_main_context_unref(context_);
}

Result<void> PortalSession::connect() {
    g_autoptr(GError) error = nullptr;
    const auto flags = GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                            G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
    if (g_autofree char* address = g_dbus_address_get_for_bus_sync(G_BUS_TYPE_SESSION, nullptr, &error))
        bus_ = g_dbus_connection_new_for_address_sync(address, flags, nullptr, nullptr, &error);
    if (!bus_) return portalError(QString::fromUtf8(error->message));
    const auto here = answeredIn(context_);
    auto subscribe = [&](const char* sender, const char* interface, const char* signal, const char* firstArgument) {
        subscriptions_.push_back(g_dbus_connection_signal_subscribe(
            bus_, sender, interface, signal, nullptr, firstArgument, G_DBUS_SIGNAL_FLAGS_NONE,
            [](GDBusConnection*, const char*, const char* path, const char* interface, const char*,
               GVariant* parameters,
               void* self) { static_cast<PortalSession*>(self)->hear(interface, path, parameters); },
            this, nullptr));
    };
    subscribe(Portal, Request, "Response", nullptr);
    subscribe(Portal, Session, "Closed", nullptr);
    subscribe(Bus, Bus, "NameOwnerChanged", Portal);
    return {};
}

void PortalSession::hear(const char* interface, const char* path, GVariant* parameters) {
    if (g_str_equal(interface, Request)) {
        if (g_variant_is_of_type(parameters, G_VARIANT_TYPE("(ua{sv})")))
            responses_[path] = owned(g_variant_ref(parameters));
    } else if (g_str_equal(interface, Session)) {
        wasStopped_ |= session_ == path;
        hasClosed_ |= wasStopped_;
    } else {
        const char* formerOwner = "";
        g_variant_get_child(parameters, 1, "&s", &formerOwner);
        hasClosed_ |= *formerOwner != 0;
    }
}

bool PortalSession::hasClosed() {
    while (g_main_context_iteration(context_, false)) {
    }
    return hasClosed_;
}

bool PortalSession::wasStopped() {
    for (int turn = 0; turn < 20 && !hasClosed(); ++turn) g_usleep(50'000);
    return wasStopped_;
}

Result<PortalSession::Value> PortalSession::call(const char* interface, const char* method, GVariant* parameters,
                                                 GUnixFDList** files) {
    const auto here = answeredIn(context_);
    g_autoptr(GAsyncResult) result = nullptr;
    g_dbus_connection_call_with_unix_fd_list(
        bus_, Portal, PortalPath, interface, method, parameters, nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr,
        [](GObject*, GAsyncResult* done, void* place) { *static_cast<GAsyncResult**>(place) = g_object_ref(done); },
        &result);
    while (!result) g_main_context_iteration(context_, true);
    g_autoptr(GError) error = nullptr;
    const auto answer = owned(g_dbus_connection_call_with_unix_fd_list_finish(bus_, files, result, &error));
    if (!answer) return portalError(QString::fromUtf8(error->message));
    if (g_variant_n_children(answer.get()) != 1) return portalError(QStringLiteral("its answer makes no sense."));
    return owned(g_variant_get_child_value(answer.get(), 0));
}

Result<PortalSession::Value> PortalSession::request(const char* method, GVariant* parameters) {
    const auto handle = call(ScreenCast, method, parameters);
    if (!handle) return handle;
    const QByteArray path = g_variant_get_string(handle->get(), nullptr);
    const auto asked = Clock::now();
    while (!responses_.contains(path)) {
        if (hasClosed_) return portalError(QStringLiteral("the session has ended."));
        g_main_context_iteration(context_, true);
    }
    const Value response = responses_.take(path);
    uint32_t code = 0;
    g_variant_get_child(response.get(), 0, "u", &code);
    if (code == 0) return owned(g_variant_get_child_value(response.get(), 1));
    // A dialog that was closed gets the same code as a fault. No user is quicker than this.
    const bool wasSeen = g_str_equal(method, "Start") && Clock::now() - asked > Seconds(0.5);
    return code == Cancelled || wasSeen ? captureRefused() : portalError(QStringLiteral("%1 failed.").arg(method));
}

uint32_t PortalSession::available(const char* property) {
    const auto boxed = call("org.freedesktop.DBus.Properties", "Get", g_variant_new("(ss)", ScreenCast, property));
    const Value kinds = boxed ? owned(g_variant_get_variant(boxed->get())) : nullptr;
    return kinds ? g_variant_get_uint32(kinds.get()) : 0;
}

Result<PortalSession::Grant> PortalSession::start(Kind kind, bool showsCursor, const QString& restoreToken) {
    TRY(connect());
    // Sway's portal has no windows. Asked for one, it would share the whole screen.
    const uint32_t kinds = kind == Window ? available("AvailableSourceTypes") : 0;
    if (kinds && !(kinds & Window))
        return captureError(CaptureFault::Failed, QStringLiteral("This desktop shares whole screens, no windows."));
    auto named = [](const char* name) { return std::pair("handle_token", g_variant_new_string(name)); };

    TRY(const auto created,
        request("CreateSession",
                g_variant_new("(@a{sv})",
                              options({named("create"), {"session_handle_token", g_variant_new_string("session")}}))));
    session_ = textIn(created.get(), "session_handle");
    if (!g_variant_is_object_path(session_)) return portalError(QStringLiteral("it names no session."));

    const uint32_t cursor = available("AvailableCursorModes") & (showsCursor ? CursorEmbedded : CursorHidden);
    GVariant* wishes = options(
        {named("select"),
         {"types", g_variant_new_uint32(kind)},
         {"cursor_mode", cursor ? g_variant_new_uint32(cursor) : nullptr},
         {"persist_mode", g_variant_new_uint32(PersistUntilRevoked)},
         {"restore_token", restoreToken.isEmpty() ? nullptr : g_variant_new_string(qUtf8Printable(restoreToken))}});
    TRY(const auto selected, request("SelectSources", g_variant_new("(o@a{sv})", session_.constData(), wishes)));

    // Without a parent: GNOME would block that window until the dialog is answered, also in the middle of a show.
    TRY(const auto started,
        request("Start", g_variant_new("(os@a{sv})", session_.constData(), "", options({named("start")}))));
    const Value streams = owned(g_variant_lookup_value(started.get(), "streams", G_VARIANT_TYPE("a(ua{sv})")));
    if (!streams || g_variant_n_children(streams.get()) == 0) return captureRefused();
    Grant grant{.pipeWire = std::make_shared<FileDescriptor>(openPipeWire()),
                .restoreToken = QString::fromUtf8(textIn(started.get(), "restore_token"))};
    g_variant_get_child(streams.get(), 0, "(u@a{sv})", &grant.node, nullptr);
    return grant;
}

int PortalSession::openPipeWire() {
    g_autoptr(GUnixFDList) files = nullptr;
    const auto handle =
        call(ScreenCast, "OpenPipeWireRemote", g_variant_new("(o@a{sv})", session_.constData(), options({})), &files);
    return handle && files ? g_unix_fd_list_get(files, g_variant_get_handle(handle->get()), nullptr) : -1;
}

} // namespace vela
