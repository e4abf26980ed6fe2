#pragma once

#include "platform/object/Result.h"
#include "platform/threads/Queue.h"

#include <mutex>

namespace vela {

class Secrets;

// Answers the value to store in the place of the one that it is given. An invalid one stands for none.
using StoredValueEdit = std::function<QVariant(const QVariant& stored)>;

// A dictionary of property-list values that is one item among the user's secrets. Safe from any thread. Only the first
// read waits for the secrets; writing happens behind the caller's back, and is tried again when it fails.
//
// An item that can't be read is never overwritten. The store then begins empty, and when a later read succeeds, what
// was set meanwhile is put over what was stored, dictionaries entry by entry.
class NMKeychainStore {
public:
    static NMKeychainStore& defaultKeychainStore();
    // `secrets` outlives the store; by default it is the user's.
    explicit NMKeychainStore(const QString& identifier, Secrets* secrets = nullptr);
    // Writes what is left.
    ~NMKeychainStore();

    // Reads the item unless that has been tried. Every other call does so, too.
    void load();
    // Forgets what is in memory, also what is not written yet.
    void reload();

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
    Result<QVariantMap> read();
    Result<void> write(const QVariantMap& dictionary);
    Result<void> readLate();
    void writeChanges();
    void writeLater(Seconds delay);

    const QString identifier_;
    Secrets& secrets_;
    const Queue queue_; // all writing
    std::mutex mutex_;  // guards the rest
    std::optional<QVariantMap> dictionary_;
    bool hasRead_ = false, synchronizationNeeded_ = false;
    Seconds retryDelay_;
    Timer timer_;
};

} // namespace vela
