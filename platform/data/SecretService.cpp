#include "platform/data/SecretService.h"

#include "platform/threads/Log.h"

#include <libsecret/secret.h>

namespace vela {

namespace {

template <typename T> struct Release {
    void operator()(T* object) const { g_object_unref(object); }
};
template <typename T> using Held = std::unique_ptr<T, Release<T>>;

const SecretSchema schema = {
    "com.nemba.velaCast",
    SECRET_SCHEMA_NONE,
    {{"service", SECRET_SCHEMA_ATTRIBUTE_STRING}, {"account", SECRET_SCHEMA_ATTRIBUTE_STRING}, {nullptr, {}}},
    0,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr};

class Attributes {
public:
    Attributes(const QString& service, const QString& account)
        : table_(secret_attributes_build(&schema, "service", service.toUtf8().constData(), "account",
                                         account.toUtf8().constData(), nullptr)) {}
    ~Attributes() { g_hash_table_unref(table_); }
    Attributes(const Attributes&) = delete;
    operator GHashTable*() const { return table_; }

private:
    GHashTable* const table_;
};

// What a call of the service reports, as an error of ours.
class Failure {
public:
    Failure() = default;
    ~Failure() { g_clear_error(&error_); }
    Failure(const Failure&) = delete;
    GError** place() { return &error_; }
    bool happened() const { return error_; }

    Error error() const {
        if (!error_) return locked();
        if (g_error_matches(error_, SECRET_ERROR, SECRET_ERROR_IS_LOCKED)) return locked();
        velaLog(LogAccounts, 2, QStringLiteral("Secret service: %1").arg(QString::fromUtf8(error_->message)));
        secret_service_disconnect(); // the next call looks for the service anew
        return Error::describing(SecretErrorDomain, SecretsNotAvailable,
                                 QStringLiteral("The service that keeps the passwords can't be reached."));
    }
    static Error locked() {
        return Error::describing(SecretErrorDomain, SecretsLocked, QStringLiteral("The stored passwords are locked."));
    }

private:
    GError* error_ = nullptr;
};

Held<::SecretService> connection(Failure& failure) {
    auto findBus = [&] { return Held<GDBusConnection>(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, failure.place())); };
    auto bus = findBus();
    if (bus && g_dbus_connection_is_closed(bus.get())) {
        // The bus has ended. There is a new one when nobody holds this any more, which may take the main loop a moment.
        bus.reset();
        secret_service_disconnect();
        bus = findBus();
        if (bus && g_dbus_connection_is_closed(bus.get())) {
            g_set_error_literal(failure.place(), G_IO_ERROR, G_IO_ERROR_CLOSED, "The bus has ended.");
            return nullptr;
        }
    }
    if (!bus) return nullptr;
    g_dbus_connection_set_exit_on_close(bus.get(), false); // else the end of the bus would be the end of the program
    return Held<::SecretService>(secret_service_get_sync(SECRET_SERVICE_OPEN_SESSION, nullptr, failure.place()));
}

Error notFound() {
    return Error::describing(SecretErrorDomain, SecretNotFound, QStringLiteral("No password is stored for this."));
}

} // namespace

Result<void> SecretService::set(const QString& service, const QString& account, const QByteArray& secret) {
    Failure failure;
    const auto keeper = connection(failure);
    if (!keeper) return failure.error();
    const Attributes attributes(service, account);
    const QByteArray label = QStringLiteral("velaCast: %1 (%2)").arg(service, account).toUtf8();
    SecretValue* const value = secret_value_new(secret.constData(), secret.size(), "text/plain");
    const bool isStored = secret_service_store_sync(keeper.get(), &schema, attributes, SECRET_COLLECTION_DEFAULT,
                                                    label.constData(), value, nullptr, failure.place());
    secret_value_unref(value);
    return isStored ? Result<void>() : failure.error();
}

Result<QByteArray> SecretService::get(const QString& service, const QString& account) const {
    Failure failure;
    const auto keeper = connection(failure);
    if (!keeper) return failure.error();
    const Attributes attributes(service, account);
    GList* const items = secret_service_search_sync(
        keeper.get(), &schema, attributes, SecretSearchFlags(SECRET_SEARCH_UNLOCK | SECRET_SEARCH_LOAD_SECRETS),
        nullptr, failure.place());
    if (failure.happened()) return failure.error();
    if (!items) return notFound();
    SecretValue* const value = secret_item_get_secret(SECRET_ITEM(items->data));
    g_list_free_full(items, g_object_unref);
    if (!value) return Failure::locked();
    gsize length = 0;
    const char* const start = secret_value_get(value, &length);
    const QByteArray secret(start, qsizetype(length));
    secret_value_unref(value);
    return secret;
}

Result<void> SecretService::remove(const QString& service, const QString& account) {
    Failure failure;
    const auto keeper = connection(failure);
    if (!keeper) return failure.error();
    const bool isRemoved =
        secret_service_clear_sync(keeper.get(), &schema, Attributes(service, account), nullptr, failure.place());
    if (failure.happened()) return failure.error();
    return isRemoved ? Result<void>() : notFound();
}

} // namespace vela
