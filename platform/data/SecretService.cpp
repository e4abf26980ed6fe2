/*
 * Stores, finds, deletes and unlocks items of the desktop's secret service through libsecret's
 * blocking calls. A call makes a `Failure`, which collects the GError and brings a cancellable
 * with a time limit, then gets a connection, and turns what went wrong into an `Error` on its way
 * out. `set`, `get`, `remove` and `isLocked` share one connection, guarded by `sharing`, whose
 * prompts are overridden to fail as locked; `unlock` opens a plain one of its own, so that the
 * user can be asked. A timed-out call sets `isHanging`, which cuts the patience of later calls to
 * nothing until the service answers.
 */
#include "platform/data/SecretService.h"

#include "platform/data/Secrets.h"
#include "platform/threads/Log.h"
#include "platform/threads/Queue.h"

#include <cerrno>
#include <libsecret/secret.h>
#include <mutex>

namespace vela {

namespace {

template <typename T> struct Release {
    void operator()(T* object) const { g_object_unref(object); }
};
// Takes over one reference and gives it back at the end. What is only borrowed needs a
// g_object_ref first. Null is fine, as unique_ptr then skips the deleter.
template <typename T> using Held = std::unique_ptr<T, Release<T>>;

// Items are searched by their attributes alone: while they are locked, the service does not tell their schema.
const SecretSchema schema = {
    "com.nemba.velaCast",
    SECRET_SCHEMA_DONT_MATCH_NAME,
    {{"service", SECRET_SCHEMA_ATTRIBUTE_STRING}, {"account", SECRET_SCHEMA_ATTRIBUTE_STRING}, {nullptr, {}}},
    0,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr};

// Owns the table for one search or store. As a temporary argument it lives until the call it is
// passed to has returned, which is enough for the blocking calls here. A copy would release the
// same table twice.
class Attributes {
public:
    explicit Attributes(const SecretService::Name& name)
        : table_(secret_attributes_build(&schema, "service", name.service.toUtf8().constData(), "account",
                                         name.account.toUtf8().constData(), nullptr)) {}
    ~Attributes() { g_hash_table_unref(table_); }
    Attributes(const Attributes&) = delete;
    operator GHashTable*() const { return table_; }

private:
    GHashTable* const table_;
};

// ---- A connection that never lets the service ask the user

void refuse(::SecretService* service, SecretPrompt*, const GVariantType*, GCancellable* cancellable,
            GAsyncReadyCallback done, gpointer data) {
    // The task holds a reference of its own until `done` has been called, so ours may go at the
    // end of this function.
    const Held<GTask> task(g_task_new(service, cancellable, done, data));
    g_task_return_new_error(task.get(), SECRET_ERROR, SECRET_ERROR_IS_LOCKED, "The user would be asked.");
}

GVariant* refused(::SecretService*, GAsyncResult* result, GError** error) {
    // Gives null and hands over the error that `refuse` has put into the task.
    return static_cast<GVariant*>(g_task_propagate_pointer(G_TASK(result), error));
}

GVariant* refuseNow(::SecretService*, SecretPrompt*, GCancellable*, const GVariantType*, GError** error) {
    g_set_error_literal(error, SECRET_ERROR, SECRET_ERROR_IS_LOCKED, "The user would be asked.");
    return nullptr;
}

// Runs once, when the class is first used. libsecret shows its prompts through these three
// methods, so replacing them covers the blocking and the asynchronous way alike.
void prepareQuietClass(gpointer quietClass, gpointer) {
    auto* service = SECRET_SERVICE_CLASS(quietClass);
    service->prompt_sync = refuseNow;
    service->prompt_async = refuse;
    service->prompt_finish = refused;
}

GType quietType() {
    // A type name can be registered only once in a process; the static sees to that, also when
    // several threads come here first.
    static const GType type =
        g_type_register_static_simple(SECRET_TYPE_SERVICE, "VelaQuietSecretService", sizeof(SecretServiceClass),
                                      prepareQuietClass, sizeof(::SecretService), nullptr, GTypeFlags(0));
    return type;
}

std::mutex sharing; // guards the next
Held<::SecretService> quietConnection;

// Drops only the shared reference: calls under way on other threads hold their own. It takes
// `sharing`, which is not recursive, so nobody may call this, or `Failure::error`, while holding
// that lock.
void disconnect() {
    std::lock_guard lock(sharing);
    quietConnection.reset();
}

constexpr Seconds longestSilence(3); // of the service, when somebody wants to read
std::atomic<bool> isHanging = false; // until the service answers; nobody else waits meanwhile

void waitUntilItAnswers() {
    // The first call that runs out of time starts the wait; the others find the flag set and
    // leave.
    if (isHanging.exchange(true)) return;
    Queue::global().async([] {
        const Held<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
        // G_MAXINT means no time limit, so this holds a thread of the queue for as long as the
        // service is silent. An error also ends the wait and clears the flag, and so does a
        // missing bus: the next call then finds out by itself, with full patience.
        GVariant* const answer =
            bus ? g_dbus_connection_call_sync(bus.get(), "org.freedesktop.secrets", "/org/freedesktop/secrets",
                                              "org.freedesktop.DBus.Properties", "GetAll",
                                              g_variant_new("(s)", "org.freedesktop.Secret.Service"), nullptr,
                                              G_DBUS_CALL_FLAGS_NONE, G_MAXINT, nullptr, nullptr)
                : nullptr;
        if (answer) g_variant_unref(answer);
        isHanging = false;
    });
}

// What a call of the service reports, as an error of ours.
class Failure {
public:
    Failure() = default;
    ~Failure() { g_clear_error(&error_); }
    Failure(const Failure&) = delete;
    // GLib wants this to be empty when a call reports an error, so once one has failed, no other
    // may be given the same place.
    GError** place() { return &error_; }
    bool happened() const { return error_; }
    // Ends the call when the service hangs. The bus would wait for half a minute.
    GCancellable* patience() const { return patience_.get(); }

    // An empty error counts as locked. That is how `remove` reports an item that it did not try to
    // delete, and `unlock` a user who has declined.
    Error error() const {
        if (!error_ || g_error_matches(error_, SECRET_ERROR, SECRET_ERROR_IS_LOCKED))
            return SecretService::lockedError();
        velaLog(LogAccounts, 2, QStringLiteral("Secret service: %1").arg(QString::fromUtf8(error_->message)));
        disconnect(); // the next call looks for the service anew
        if (g_error_matches(error_, G_IO_ERROR, G_IO_ERROR_CANCELLED)) {
            waitUntilItAnswers();
            return Error::describing(PosixErrorDomain, ETIMEDOUT,
                                     QStringLiteral("The desktop's key ring doesn't answer."));
        }
        return Error::describing(SecretErrorDomain, SecretsNotAvailable,
                                 QStringLiteral("The service that keeps the passwords can't be reached."));
    }

private:
    GError* error_ = nullptr;
    const std::shared_ptr<GCancellable> patience_{g_cancellable_new(), g_object_unref};
    // While the service hangs, the cancellable is triggered without delay instead of after 3
    // seconds. This must stay below `patience_`, since members are initialized in the order of
    // their declaration and the timer copies it. The copy keeps the cancellable alive for the
    // timer's function.
    const Timer end_ = Timer::once(Queue::global(), isHanging ? Seconds(0) : longestSilence,
                                   [patience = patience_] { g_cancellable_cancel(patience.get()); });
};

Held<::SecretService> connect(GType type, SecretServiceFlags flags, GCancellable* patience, Failure& failure) {
    auto findBus = [&] { return Held<GDBusConnection>(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, failure.place())); };
    auto bus = findBus();
    if (bus && g_dbus_connection_is_closed(bus.get())) {
        // The bus has ended. There is a new one when nobody holds this any more, which may take the main loop a moment.
        bus.reset();
        bus = findBus();
        if (bus && g_dbus_connection_is_closed(bus.get())) {
            g_set_error_literal(failure.place(), G_IO_ERROR, G_IO_ERROR_CLOSED, "The bus has ended.");
            return nullptr;
        }
    }
    // `findBus` has already put the reason into `failure`.
    if (!bus) return nullptr;
    g_dbus_connection_set_exit_on_close(bus.get(), false); // else the end of the bus would be the end of the program
    return Held<::SecretService>(secret_service_open_sync(type, nullptr, flags, patience, failure.place()));
}

Held<::SecretService> connection(Failure& failure) {
    // Held while connecting, too, so that threads that come at the same time end up with one
    // connection. It is free again before the caller can ask for `failure.error()`, which may lock
    // it.
    std::lock_guard lock(sharing);
    if (quietConnection &&
        g_dbus_connection_is_closed(g_dbus_proxy_get_connection(G_DBUS_PROXY(quietConnection.get()))))
        quietConnection.reset();
    if (!quietConnection)
        quietConnection = connect(quietType(), SECRET_SERVICE_OPEN_SESSION, failure.patience(), failure);
    // A reference for the caller, who can go on with it when another thread disconnects meanwhile.
    return Held<::SecretService>(quietConnection ? static_cast<::SecretService*>(g_object_ref(quietConnection.get()))
                                                 : nullptr);
}

// The first item of that name, if there is one.
Held<SecretItem> itemOf(::SecretService& keeper, const SecretService::Name& name, Failure& failure,
                        bool triesToUnlock = true) {
    // An item that could not be unlocked without a question may still be found, but has no secret
    // loaded: `get` and `remove` have to check for that.
    const int unlock = triesToUnlock ? SECRET_SEARCH_UNLOCK : SECRET_SEARCH_NONE;
    GList* const items = secret_service_search_sync(&keeper, &schema, Attributes(name),
                                                    SecretSearchFlags(unlock | SECRET_SEARCH_LOAD_SECRETS),
                                                    failure.patience(), failure.place());
    // The list owns its items, so the first one needs a reference of its own before the list is
    // freed.
    Held<SecretItem> first(items ? SECRET_ITEM(g_object_ref(items->data)) : nullptr);
    g_list_free_full(items, g_object_unref);
    return first;
}

Error notFound() {
    return Error::describing(SecretErrorDomain, SecretNotFound, QStringLiteral("No password is stored for this."));
}

Held<SecretCollection> placeForNewOnes(::SecretService& keeper) {
    // Null when there is no default collection and also when asking for it fails, as the error is
    // dropped.
    return Held<SecretCollection>(
        secret_collection_for_alias_sync(&keeper, SECRET_COLLECTION_DEFAULT, SECRET_COLLECTION_NONE, nullptr, nullptr));
}

} // namespace

Error SecretService::lockedError() {
    return Error::describing(SecretErrorDomain, SecretsLocked,
                             QStringLiteral("The desktop's key ring is locked, and the stored passwords with it."));
}

Result<void> SecretService::set(const Name& name, const QByteArray& secret) {
    Failure failure;
    const auto keeper = connection(failure);
    if (!keeper) return failure.error();
    const QByteArray label = QStringLiteral("velaCast: %1 (%2)").arg(name.service, name.account).toUtf8();
    SecretValue* const value = secret_value_new(secret.constData(), secret.size(), "text/plain");
    // An item with the same attributes is replaced, not doubled. No cancellable is passed, so the
    // patience limits the connecting but not the storing itself.
    const bool isStored = secret_service_store_sync(keeper.get(), &schema, Attributes(name), SECRET_COLLECTION_DEFAULT,
                                                    label.constData(), value, nullptr, failure.place());
    secret_value_unref(value);
    return isStored ? Result<void>() : failure.error();
}

Result<QByteArray> SecretService::get(const Name& name, bool triesToUnlock) const {
    Failure failure;
    const auto keeper = connection(failure);
    if (!keeper) return failure.error();
    const auto item = itemOf(*keeper, name, failure, triesToUnlock);
    // Has to come before the look at `item`: a failed search gives null as well, and would pass
    // for a secret that does not exist.
    if (failure.happened()) return failure.error();
    if (!item) return notFound();
    SecretValue* const value = secret_item_get_secret(item.get());
    // The item was found but its secret was not loaded, which is the case while it is locked.
    if (!value) return lockedError();
    gsize length = 0;
    const char* const start = secret_value_get(value, &length);
    // Copies the bytes before the value that owns them is released. With the length given, zero
    // bytes within the secret are kept.
    const QByteArray secret(start, qsizetype(length));
    secret_value_unref(value);
    return secret;
}

Result<void> SecretService::remove(const Name& name) {
    Failure failure;
    const auto keeper = connection(failure);
    if (!keeper) return failure.error();
    const auto item = itemOf(*keeper, name, failure);
    if (failure.happened()) return failure.error();
    if (!item) return notFound();
    // A locked item is not even tried. `failure` stays empty then, and its `error` reports
    // SecretsLocked.
    const bool isRemoved =
        !secret_item_get_locked(item.get()) && secret_item_delete_sync(item.get(), nullptr, failure.place());
    return isRemoved ? Result<void>() : failure.error();
}

bool SecretService::isLocked() const {
    Failure failure;
    const auto keeper = connection(failure);
    const auto collection = keeper ? placeForNewOnes(*keeper) : nullptr;
    // False also when the service can't be reached or has no such collection, so false alone does
    // not mean that secrets can be read.
    return collection && secret_collection_get_locked(collection.get());
}

Result<void> SecretService::unlock(const QList<Name>& names) {
    Failure failure;
    // The plain type keeps libsecret's own prompts, and there is no cancellable, as the user may
    // take longer than 3 seconds to type a password.
    const auto keeper = connect(SECRET_TYPE_SERVICE, SECRET_SERVICE_NONE, nullptr, failure);
    if (!keeper) return failure.error();
    GList* locked = nullptr;
    // g_list_concat takes over both lists. A search that fails or finds nothing adds null, which
    // changes nothing.
    for (const Name& name : names)
        locked = g_list_concat(locked, secret_service_search_sync(keeper.get(), &schema, Attributes(name),
                                                                  SECRET_SEARCH_NONE, nullptr, nullptr));
    // None of the names was found, or none was given. Some services hide locked items, so the
    // collection for new ones is unlocked instead. The list takes over its reference.
    if (!locked) {
        auto collection = placeForNewOnes(*keeper);
        if (collection) locked = g_list_append(nullptr, collection.release());
    }
    const int unlocked = secret_service_unlock_sync(keeper.get(), locked, nullptr, nullptr, failure.place());
    g_list_free_full(locked, g_object_unref);
    // One is enough: with 3 items of which 1 was unlocked this succeeds, and whoever reads the
    // others finds them locked still. With 0 and no error the answer is SecretsLocked.
    return unlocked > 0 ? Result<void>() : failure.error();
}

} // namespace vela
