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

auto NMKeychainStore::item(bool triesAgain) -> Item& {
    if (item_ && !(triesAgain && item_->reading.obstacle())) return *item_;
    const SecretReading reading = secrets_.read(service, identifier_);
    if (reading.obstacle() && !item_) logFailure("Read", reading.obstacle());
    // What is in memory has what lay apart, and is newer.
    const QVariantMap newer = item_ ? item_->dictionary : decoded(reading.later());
    const bool isToBeJoined = reading.stored() && !newer.isEmpty();
    item_ = Item{reading, joined(decoded(reading.stored()), newer)};
    if (isToBeJoined && !std::exchange(synchronizationNeeded_, true)) writeLater(writeDelay);
    return *item_;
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
    std::lock_guard lock(mutex_);
    item(true);
}

void NMKeychainStore::reload() {
    queue_.sync([this] {
        std::lock_guard lock(mutex_);
        item_.reset();
        synchronizationNeeded_ = false;
    });
}

Error NMKeychainStore::obstacle() {
    std::lock_guard lock(mutex_);
    return item().reading.obstacle();
}

QVariantMap NMKeychainStore::dictionaryRepresentation() {
    std::lock_guard lock(mutex_);
    return item().dictionary;
}

void NMKeychainStore::updateObject(const QString& key, const StoredValueEdit& edit) {
    std::lock_guard lock(mutex_);
    QVariantMap& dictionary = item().dictionary;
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
    const Item snapshot = item(true);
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
