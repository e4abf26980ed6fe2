#include "libs/accounts/store/NMKeychainStore.h"

#include "platform/data/PropertyList.h"
#include "platform/data/Secrets.h"
#include "platform/data/Values.h"
#include "platform/object/Try.h"
#include "platform/threads/Log.h"

namespace vela {

namespace {

const QString service = QStringLiteral("com.nemba.nmkeychainstore");
constexpr Seconds writeDelay{3}, longestRetryDelay{600};

void logFailure(const char* what, const Error& error) {
    velaLog(LogAccounts, 1, QStringLiteral("NMKeychainStore %1 Error: %2").arg(what, error.localizedDescription()));
}

} // namespace

NMKeychainStore& NMKeychainStore::defaultKeychainStore() {
    static auto& store = *new NMKeychainStore("NMDefaultKeychainStore");
    return store;
}

NMKeychainStore::NMKeychainStore(const QString& identifier, Secrets* secrets)
    : identifier_(identifier),
      secrets_(secrets ? *secrets : Secrets::shared()),
      queue_(service),
      retryDelay_(writeDelay) {}

NMKeychainStore::~NMKeychainStore() {
    queue_.sync([this] {
        writeChanges();
        timer_.cancel();
    });
}

// What can't be decoded is set aside under another name before anything takes its place.
Result<QVariantMap> NMKeychainStore::read() {
    const auto data = secrets_.get(service, identifier_);
    if (!data) {
        if (data.error().code() == SecretNotFound) return QVariantMap();
        logFailure("Read", data.error());
        if (data.error().code() == SecretsDamaged) return QVariantMap(); // the secrets set those aside themselves
        return data.error();
    }
    if (const auto list = readPropertyList(*data))
        if (const auto dictionary = mapValue(list->root)) return *dictionary;
    logFailure("Read", Error::describing(SecretErrorDomain, SecretsDamaged, "The item is damaged and is set aside."));
    TRY(secrets_.set(service, identifier_ + ".damaged", *data));
    return QVariantMap();
}

Result<void> NMKeychainStore::write(const QVariantMap& dictionary) {
    if (dictionary.isEmpty()) {
        const auto removed = secrets_.remove(service, identifier_);
        if (removed || removed.error().code() == SecretNotFound) return {};
        logFailure("Remove", removed.error());
        return removed;
    }
    const auto data = writePropertyList(dictionary);
    const Result<void> written = data ? secrets_.set(service, identifier_, *data) : data.error();
    if (!written) logFailure("Write", written.error());
    return written;
}

void NMKeychainStore::load() {
    std::lock_guard lock(mutex_);
    if (dictionary_) return;
    const auto stored = read();
    hasRead_ = bool(stored);
    dictionary_ = stored.valueOr({});
}

void NMKeychainStore::reload() {
    queue_.sync([this] {
        std::lock_guard lock(mutex_);
        dictionary_.reset();
        synchronizationNeeded_ = false;
    });
}

QVariantMap NMKeychainStore::dictionaryRepresentation() {
    load();
    std::lock_guard lock(mutex_);
    return dictionary_.value_or(QVariantMap());
}

void NMKeychainStore::updateObject(const QString& key, const StoredValueEdit& edit) {
    std::unique_lock lock(mutex_);
    while (!dictionary_) {
        lock.unlock();
        load();
        lock.lock();
    }
    const QVariant before = dictionary_->value(key), after = edit(before);
    if (after == before) return;
    if (after.isValid())
        dictionary_->insert(key, after);
    else
        dictionary_->remove(key);
    if (!std::exchange(synchronizationNeeded_, true)) writeLater(writeDelay);
}

void NMKeychainStore::setObject(const QVariant& object, const QString& key) {
    updateObject(key, [&](const QVariant&) { return object; });
}

void NMKeychainStore::clear() {
    for (const QString& key : dictionaryRepresentation().keys()) removeObjectForKey(key);
    synchronize();
}

void NMKeychainStore::synchronize() {
    queue_.async([this] { writeChanges(); });
}

bool NMKeychainStore::synchronizeAndWait() {
    return queue_.syncResult([this] {
        writeChanges();
        std::lock_guard lock(mutex_);
        return !synchronizationNeeded_;
    });
}

// Under the mutex.
void NMKeychainStore::writeLater(Seconds delay) {
    timer_ = Timer::once(queue_, delay, [this] { writeChanges(); });
}

Result<void> NMKeychainStore::readLate() {
    TRY(const auto stored, read());
    std::lock_guard lock(mutex_);
    for (const auto& [key, before] : stored.asKeyValueRange()) {
        QVariant& now = (*dictionary_)[key];
        if (auto entries = mapValue(before); entries && mapValue(now)) {
            entries->insert(now.toMap());
            now = *entries;
        } else if (!now.isValid()) {
            now = before;
        }
    }
    hasRead_ = true;
    return {};
}

void NMKeychainStore::writeChanges() {
    std::unique_lock lock(mutex_);
    if (!synchronizationNeeded_) return;
    timer_.cancel();
    Result<void> result;
    if (!hasRead_) {
        lock.unlock();
        result = readLate();
        lock.lock();
    }
    if (result) {
        const QVariantMap snapshot = *dictionary_;
        synchronizationNeeded_ = false;
        lock.unlock();
        result = write(snapshot);
        lock.lock();
    }
    if (result) {
        retryDelay_ = writeDelay;
        return;
    }
    synchronizationNeeded_ = true;
    // A user who has declined to unlock is asked again with the next save and when quitting, not in between.
    if (result.error().code() != SecretsLocked) writeLater(retryDelay_);
    retryDelay_ = std::min(2 * retryDelay_, longestRetryDelay);
}

} // namespace vela
