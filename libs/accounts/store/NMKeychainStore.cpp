#include "libs/accounts/store/NMKeychainStore.h"

#include "platform/data/PropertyList.h"
#include "platform/data/Values.h"
#include "platform/threads/Log.h"

namespace vela {

namespace {

const QString service = QStringLiteral("com.nemba.nmkeychainstore");
constexpr Seconds writeDelay{3}, longestRetryDelay{600};

void logFailure(const char* what, const Error& error) {
    velaLog(LogAccounts, 1, QStringLiteral("NMKeychainStore %1 Error: %2").arg(what, error.localizedDescription()));
}

// Entry by entry, also inside of dictionaries that both have.
QVariantMap joined(QVariantMap older, const QVariantMap& newer) {
    for (const auto& [key, now] : newer.asKeyValueRange()) {
        QVariant& entry = older[key];
        auto entries = mapValue(entry);
        if (entries && mapValue(now)) entries->insert(now.toMap());
        entry = entries && mapValue(now) ? QVariant(*entries) : now;
    }
    return older;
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
QVariantMap NMKeychainStore::decoded(const std::optional<QByteArray>& data) {
    if (!data) return {};
    if (const auto list = readPropertyList(*data))
        if (const auto dictionary = mapValue(list->root)) return *dictionary;
    logFailure("Read", Error::describing(SecretErrorDomain, SecretsDamaged, "The item is damaged and is set aside."));
    if (const auto kept = secrets_.set(service, identifier_ + ".damaged", *data); !kept)
        logFailure("Write", kept.error());
    return {};
}

std::unique_lock<std::mutex> NMKeychainStore::lockLoaded(bool triesAgain) {
    const auto isLoaded = [&] { return item_ && !(triesAgain && item_->reading.obstacle()); };
    std::unique_lock lock(mutex_);
    if (isLoaded()) return lock;
    lock.unlock();
    std::lock_guard readingLock(reading_);
    lock.lock();
    if (isLoaded()) return lock; // by another thread
    const bool isFirst = !item_;
    lock.unlock();

    const SecretReading reading = secrets_.read(service, identifier_);
    if (reading.obstacle() && isFirst) logFailure("Read", reading.obstacle());
    const QVariantMap stored = decoded(reading.stored());
    const QVariantMap apart = isFirst ? decoded(reading.later()) : QVariantMap();

    lock.lock();
    // What is in memory by now has what lay apart, and is newer.
    const QVariantMap newer = isFirst ? apart : item_->dictionary;
    item_ = Item{reading, joined(stored, newer)};
    const bool isToBeJoined = reading.stored() && !newer.isEmpty();
    if (isToBeJoined && !std::exchange(synchronizationNeeded_, true)) writeLater(writeDelay);
    return lock;
}

Result<void> NMKeychainStore::write(const Item& item) {
    if (item.dictionary.isEmpty()) {
        const auto removed = secrets_.write(item.reading, std::nullopt);
        if (!removed) logFailure("Remove", removed.error());
        return removed;
    }
    const auto data = writePropertyList(item.dictionary);
    const Result<void> written = data ? secrets_.write(item.reading, *data) : data.error();
    if (!written) logFailure("Write", written.error());
    return written;
}

void NMKeychainStore::load() {
    lockLoaded(true);
}

void NMKeychainStore::reload() {
    queue_.sync([this] {
        std::scoped_lock lock(reading_, mutex_);
        item_.reset();
        synchronizationNeeded_ = false;
    });
}

Error NMKeychainStore::obstacle() {
    const auto lock = lockLoaded();
    return item_->reading.obstacle();
}

QVariantMap NMKeychainStore::dictionaryRepresentation() {
    const auto lock = lockLoaded();
    return item_->dictionary;
}

void NMKeychainStore::updateObject(const QString& key, const StoredValueEdit& edit) {
    const auto lock = lockLoaded();
    QVariantMap& dictionary = item_->dictionary;
    const QVariant before = dictionary.value(key), after = edit(before);
    if (after == before) return;
    if (after.isValid())
        dictionary.insert(key, after);
    else
        dictionary.remove(key);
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

void NMKeychainStore::writeChanges() {
    std::unique_lock lock(mutex_);
    if (!synchronizationNeeded_) return;
    timer_.cancel();
    lock.unlock();
    lock = lockLoaded(true);
    const Item snapshot = *item_;
    synchronizationNeeded_ = false;
    lock.unlock();
    const auto result = write(snapshot);
    lock.lock();
    if (result) {
        retryDelay_ = writeDelay;
        return;
    }
    synchronizationNeeded_ = true;
    writeLater(retryDelay_);
    retryDelay_ = std::min(2 * retryDelay_, longestRetryDelay);
}

} // namespace vela
