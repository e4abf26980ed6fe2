#pragma once

#include "platform/data/Secrets.h"
#include "platform/threads/Queue.h"

#include <mutex>

namespace vela {

// Answers the value to store in the place of the one that it is given. An invalid one stands for none.
using StoredValueEdit = std::function<QVariant(const QVariant& stored)>;

// A dictionary of property-list values that is one item among the user's secrets. Safe from any thread. Only the first
// read waits for the secrets; writing happens behind the caller's back, and is tried again when it fails.
//
// While the item can't be read, the store has what was set meanwhile, also in earlier runs. That lies apart, and is put
// over what was stored, dictionaries entry by entry, as soon as that can be read.
class NMKeychainStore {
public:
    static NMKeychainStore& defaultKeychainStore();
    // `secrets` outlives the store; by default it is the user's.
    explicit NMKeychainStore(const QString& identifier, Secrets* secrets = nullptr);
    // Writes what is left.
    ~NMKeychainStore();

    // Reads the item unless that has succeeded. Every other call tries it once, too.
    void load();
    // Forgets what is in memory, also what is not written yet.
    void reload();
    // Why the item can't be read; empty when it was.
    Error obstacle();

    QVariantMap dictionaryRepresentation();
    QVariant objectForKey(const QString& key) { return dictionaryRepresentation().value(key); }

    // Changes are written within three seconds. `edit` must not use the store.
    void updateObject(const QString& key, const StoredValueEdit& edit);
    void setObject(const QVariant& object, const QString& key);
    void removeObjectForKey(const QString& key) { setObject({}, key); }
    void clear();

    // Begins to write what has changed.
    void synchronize();
    // Writes what has changed, and waits. False when something is left unwritten.
    bool synchronizeAndWait();

private:
    struct Item {
        SecretReading reading;
        QVariantMap dictionary;
    };
    // Locks the mutex, with the item there. Nobody who has an item waits while the secrets are asked again.
    std::unique_lock<std::mutex> lockLoaded(bool triesAgain = false);
    QVariantMap decoded(const std::optional<QByteArray>& data);
    Result<void> write(const Item& item);
    void writeChanges();
    void writeLater(Seconds delay);

    const QString identifier_;
    Secrets& secrets_;
    const Queue queue_;  // all writing
    std::mutex reading_; // one read at a time; locked before the next
    std::mutex mutex_;   // guards the rest, and is never held while the secrets are asked
    std::optional<Item> item_;
    bool synchronizationNeeded_ = false;
    Seconds retryDelay_;
    Timer timer_;
};

} // namespace vela
