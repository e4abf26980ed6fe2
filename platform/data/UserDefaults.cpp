#include "platform/data/UserDefaults.h"

#include "platform/data/Bundle.h"
#include "platform/data/FileDescriptor.h"
#include "platform/data/Files.h"
#include "platform/data/PropertyList.h"
#include "platform/data/TemporaryFiles.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"
#include "platform/threads/Queue.h"

#include <QDir>
#include <QFileInfo>
#include <QLocale>
#include <QStandardPaths>
#include <cerrno>
#include <sys/stat.h>

namespace vela {

namespace {

constexpr Seconds writeDelay(0.5), longestDelay(60);
constexpr unsigned ownerOnly = 0600; // settings name accounts, servers and files

const Queue& writingQueue() {
    static const Queue queue(QStringLiteral("velaCast:UserDefaults"), Queue::Serial, Queue::Quality::Utility);
    return queue;
}

// What the system's own settings say.
QVariant globalValue(const QString& key) {
    if (key == QStringLiteral("AppleLanguages")) return QLocale::system().uiLanguages();
    if (key == QStringLiteral("AppleLocale")) return QLocale::system().name();
    return {};
}

// Changes that the file does not have yet.
struct Edits {
    bool forgetsAll = false; // before the values are set
    QVariantMap values;      // an invalid value removes the key

    void applyTo(QVariantMap& settings) const {
        if (forgetsAll) settings.clear();
        for (auto edit = values.begin(); edit != values.end(); ++edit)
            if (edit.value().isValid())
                settings.insert(edit.key(), edit.value());
            else
                settings.remove(edit.key());
    }
    void append(const Edits& later) {
        if (later.forgetsAll)
            *this = later;
        else
            values.insert(later.values);
    }
};

void logFault(const Error& error) {
    velaLog(LogSaving, 1, QStringLiteral("User defaults: %1").arg(error.localizedDescription()));
}

// Equal and of the same kind, all the way down. To QVariant, 1 and true are equal, and so are 7 and "7".
bool isSame(const QVariant& one, const QVariant& other) {
    return writePropertyList(one).valueOr({}) == writePropertyList(other).valueOr({});
}

QStringList differences(const QVariantMap& one, const QVariantMap& other) {
    QStringList keys;
    for (auto value = one.begin(); value != one.end(); ++value)
        if (!isSame(other.value(value.key()), value.value())) keys.append(value.key());
    for (auto value = other.begin(); value != other.end(); ++value)
        if (!one.contains(value.key())) keys.append(value.key());
    return keys;
}

} // namespace

// The file is shared with other processes: whoever writes it locks its folder, reads what others have written
// meanwhile, and changes only the keys that this process has changed.
struct UserDefaults::State {
    const QString path;

    std::mutex fileMutex; // for reading and writing the file; taken before the other one
    std::mutex mutex;     // guards what follows
    QVariantMap stored, registered;
    Edits unsaved;
    bool isScheduled = false;

    Result<QVariantMap> read() const {
        auto values = readDictionaryFile(path);
        // Any other fault may pass, and what is stored must still be there then.
        if (!values && values.error().is(PosixErrorDomain, ENOENT)) return QVariantMap();
        if (values || values.error().domain() != CocoaErrorDomain) return values;
        // The file was damaged by somebody else. The user starts anew, and it is kept for whoever can mend it.
        const QString aside = path + QStringLiteral(".damaged");
        velaLog(LogLoading, 1, QStringLiteral("%1 It is kept as %2").arg(values.error().localizedDescription(), aside));
        auto moved = replaceItem(aside, path);
        return moved ? Result<QVariantMap>(QVariantMap()) : moved.error();
    }

    Result<void> write(const QVariantMap& settings) const {
        const auto data = writePropertyList(settings);
        return data ? writeFileAtomically(path, *data, ownerOnly) : data.error();
    }

    // Many changes are written together. What can't be written, as on a full disk, is tried again, ever more rarely.
    static void writeLater(UserDefaults& defaults, Seconds delay) {
        std::lock_guard lock(defaults.state_->mutex);
        if (std::exchange(defaults.state_->isScheduled, true)) return;
        writingQueue().after(delay, [weak = weakOf(&defaults), delay] {
            const auto self = weak.lock();
            if (!self) return;
            {
                std::lock_guard lock(self->state_->mutex);
                self->state_->isScheduled = false;
            }
            if (!self->synchronize()) writeLater(*self, std::min(2 * delay, longestDelay));
        });
    }

    // Brings file and memory together. Answers the keys that other processes have changed.
    Result<QStringList> synchronize() {
        std::lock_guard fileLock(fileMutex);
        const FolderLock folderLock(QFileInfo(path).absolutePath());
        auto inFile = read();
        if (!inFile) return inFile.error();

        Edits edits;
        {
            std::lock_guard lock(mutex);
            edits = std::exchange(unsaved, {});
        }
        QVariantMap settings = *inFile;
        edits.applyTo(settings);
        const auto written = isSame(settings, *inFile) ? Result<void>() : write(settings);

        std::unique_lock lock(mutex);
        if (!written) {
            edits.append(unsaved);
            unsaved = edits;
            return written.error();
        }
        unsaved.applyTo(settings); // what was set in the meantime
        const QVariantMap before = std::exchange(stored, settings);
        lock.unlock(); // each frame may read a setting
        return differences(before, settings);
    }
};

UserDefaults::UserDefaults(const QString& path) : state_(new State{path}) {
    QDir().mkpath(QFileInfo(path).absolutePath());
    const QString linked = pathWithoutLinks(path);
    removeAbandonedTemporaryFiles(QFileInfo(linked.isEmpty() ? path : linked).absolutePath());
    if (QFile::permissions(path) & (QFile::ReadGroup | QFile::ReadOther) && QFileInfo(path).isFile())
        ::chmod(QFile::encodeName(path).constData(), ownerOnly);
    auto values = state_->read();
    if (values)
        state_->stored = *values;
    else
        logFault(values.error());
}

UserDefaults::~UserDefaults() {
    if (state_->unsaved.values.isEmpty() && !state_->unsaved.forgetsAll) return;
    if (auto saved = state_->synchronize(); !saved) logFault(saved.error()); // nobody is left to be told of changes
}

UserDefaults& UserDefaults::standard() {
    // Never freed, since anything may ask for a setting until the very end.
    static auto& shared =
        *new Ref<UserDefaults>(atPath(QStringLiteral("%1/%2.plist")
                                          .arg(QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation),
                                               Bundle::main().identifier())));
    static const struct AtExit {
        ~AtExit() { shared->synchronize(); }
    } atExit;
    return *shared;
}

Ref<UserDefaults> UserDefaults::atPath(const QString& path) {
    return make<UserDefaults>(path);
}

QVariant UserDefaults::value(const QString& key) const {
    std::unique_lock lock(state_->mutex);
    auto found = state_->stored.constFind(key);
    if (found != state_->stored.constEnd()) return *found;
    const QVariant registered = state_->registered.value(key);
    lock.unlock();
    const QVariant global = globalValue(key);
    return global.isValid() ? global : registered;
}

bool UserDefaults::isStored(const QString& key) const {
    std::lock_guard lock(state_->mutex);
    return state_->stored.contains(key);
}

bool UserDefaults::boolValue(const QString& key) const {
    const QVariant found = value(key);
    if (auto text = vela::stringValue(found)) {
        const QString start = text->trimmed().left(1).toLower();
        return start == u"y" || start == u"t" || leadingInteger(*text) != 0;
    }
    return vela::boolValue(found).value_or(false);
}

qint64 UserDefaults::integerValue(const QString& key) const {
    const QVariant found = value(key);
    if (auto text = vela::stringValue(found)) return leadingInteger(*text);
    return vela::integerValue(found).value_or(0);
}

double UserDefaults::doubleValue(const QString& key) const {
    const QVariant found = value(key);
    if (auto text = vela::stringValue(found)) return leadingDecimal(*text);
    return vela::doubleValue(found).value_or(0);
}

QString UserDefaults::stringValue(const QString& key) const {
    const QVariant found = value(key);
    return isNumber(found) ? found.toString() : vela::stringValue(found).value_or(QString());
}

void UserDefaults::setValue(const QString& key, const QVariant& value) {
    updateValue(key, [&](auto&) { return value; });
}

void UserDefaults::updateValue(const QString& key, const std::function<QVariant(const QVariant&)>& edit) {
    willChangeValueForKey(key);
    bool isStorable = true;
    {
        std::lock_guard lock(state_->mutex);
        const QVariant value = edit(state_->stored.value(key, state_->registered.value(key)));
        isStorable = !value.isValid() || isPropertyList(value);
        if (isStorable) {
            const Edits change{false, {{key, value}}};
            change.applyTo(state_->stored);
            state_->unsaved.append(change);
        }
    }
    if (!isStorable) velaLog(LogSaving, 1, QStringLiteral("User defaults: the value of %1 can't be stored.").arg(key));
    didChangeValueForKey(key);
    changed();
}

void UserDefaults::registerDefaults(const QVariantMap& defaults) {
    for (auto& key : defaults.keys()) willChangeValueForKey(key);
    {
        std::lock_guard lock(state_->mutex);
        state_->registered.insert(defaults);
    }
    for (auto& key : defaults.keys()) didChangeValueForKey(key);
}

QVariantMap UserDefaults::storedValues() const {
    std::lock_guard lock(state_->mutex);
    return state_->stored;
}

void UserDefaults::removeAll() {
    const QStringList keys = storedValues().keys();
    for (auto& key : keys) willChangeValueForKey(key);
    {
        std::lock_guard lock(state_->mutex);
        state_->stored.clear();
        state_->unsaved = {.forgetsAll = true};
    }
    for (auto& key : keys) didChangeValueForKey(key);
    changed();
}

void UserDefaults::changed() {
    State::writeLater(*this, writeDelay);
    NotificationCenter::shared().post(UserDefaultsDidChangeNotification, this);
}

bool UserDefaults::synchronize() {
    auto changedByOthers = state_->synchronize();
    if (!changedByOthers) {
        logFault(changedByOthers.error());
        return false;
    }
    for (auto& key : *changedByOthers) didChangeValueForKey(key);
    if (!changedByOthers->isEmpty()) NotificationCenter::shared().post(UserDefaultsDidChangeNotification, this);
    return true;
}

} // namespace vela
