#include "platform/data/SealedTexts.h"

#include "platform/data/Encryption.h"
#include "platform/data/Json.h"
#include "platform/data/Secrets.h"
#include "platform/data/Values.h"
#include "platform/object/Try.h"
#include "platform/threads/Queue.h"

#include <future>
#include <mutex>
#include <ranges>

namespace vela {

namespace {

const QByteArray kind("vela sealed 1\n");
const QString purposeKey = QStringLiteral("purpose"), formerPurposesKey = QStringLiteral("formerPurposes");
constexpr int paddedTo = 128; // else the size would tell how long a password is

Error foreign() {
    return Error::describing(SecretErrorDomain, SecretNotFound,
                             "It was saved by another user or on another computer. Enter it again.");
}

// All keys that this process has needed. New texts are sealed with the first; only without any is one made, so that
// nobody who saves has to wait for the secrets.
class Keys {
public:
    // The name of the key, and the text encrypted with it; empty on failure.
    QString seal(const QByteArray& text) {
        std::lock_guard lock(mutex_);
        const bool isNew = own_.isEmpty();
        if (isNew) {
            own_ = QString::fromLatin1(randomBytes(16).toHex());
            keys_[own_] = randomBytes(encryptionKeySize);
        }
        const QByteArray bytes = encrypted(text, keys_[own_], kind);
        canEncrypt_ = !bytes.isEmpty();
        if (!canEncrypt_) return own_ = QString();
        if (isNew) store();
        return own_ + ':' + QString::fromLatin1(bytes.toBase64());
    }

    // SecretNotFound when this user has none of that name.
    Result<QByteArray> named(const QString& name) {
        {
            std::lock_guard lock(mutex_);
            if (keys_.contains(name)) return keys_[name];
        }
        TRY(const QByteArray stored, Secrets::shared().get(item_, name));
        const QByteArray key = QByteArray::fromHex(stored);
        if (key.size() != encryptionKeySize) return foreign();
        std::lock_guard lock(mutex_);
        if (own_.isEmpty()) own_ = name;
        return keys_[name] = key;
    }

    Result<void> settle() {
        std::unique_lock lock(mutex_);
        if (isKnown(stored_) && !stored_.get()) store(); // it may be possible now
        const Storing stored = stored_;
        const bool canEncrypt = canEncrypt_;
        lock.unlock();
        if (!canEncrypt)
            return Error::describing(SecretErrorDomain, SecretsNotAvailable, "This system can't encrypt them.");
        return isKnown(stored, std::chrono::seconds(1)) ? stored.get() : Result<void>();
    }

private:
    using Storing = std::shared_future<Result<void>>;

    static bool isKnown(const Storing& stored, std::chrono::seconds patience = {}) {
        return stored.valid() && stored.wait_for(patience) == std::future_status::ready;
    }

    void store() {
        const auto done = std::make_shared<std::promise<Result<void>>>();
        stored_ = done->get_future().share();
        queue_.async([done, item = item_, name = own_, key = keys_[own_].toHex()] {
            done->set_value(Secrets::shared().set(item, name, key));
        });
    }

    const QString item_ = QStringLiteral("keyOfPasswordsInShows");
    const Queue queue_{QStringLiteral("KeysOfPasswords")};
    std::mutex mutex_; // for the rest
    QMap<QString, QByteArray> keys_;
    QString own_;    // the name of the one for new texts
    Storing stored_; // that key, if it was made here
    bool canEncrypt_ = true;
};

Keys& keys() {
    static auto& keys = *new Keys;
    return keys;
}

// Empty for another purpose. Adds those that its own has taken the place of.
Result<QVariantMap> openPart(const QString& part, QStringList& purposes) {
    const QString name = part.section(':', 0, 0);
    const QByteArray content = QByteArray::fromBase64(part.section(':', 1).toLatin1());
    TRY(const QByteArray key, keys().named(name));
    const auto json = decrypted(content, key, kind);
    if (!json) return foreign();
    QVariantMap texts = readJson(*json).valueOr({}).toMap();
    const QStringList former = texts.take(formerPurposesKey).toStringList();
    if (!purposes.contains(texts.take(purposeKey).toString())) return QVariantMap();
    purposes += former;
    return texts;
}

} // namespace

QString SealedTexts::seal(const QVariantMap& texts, const QString& purpose) const {
    QVariantMap present;
    for (const auto& [key, text] : texts.asKeyValueRange())
        if (!text.toString().isEmpty()) present[key] = text.toString();
    if (present == texts_ && purpose == purpose_) return sealed_;

    QStringList parts = locked_;
    if (!present.isEmpty() || !locked_.isEmpty()) {
        QVariantMap content = present;
        content[purposeKey] = purpose;
        if (!locked_.isEmpty()) content[formerPurposesKey] = lockedPurposes_;
        QByteArray json = writeJson(content).valueOr({});
        json.append(paddedTo - json.size() % paddedTo, ' ');
        parts.append(keys().seal(json));
        if (parts.last().isEmpty()) return sealed_;
    }
    texts_ = present;
    purpose_ = purpose;
    return sealed_ = parts.join(' ');
}

QVariantMap SealedTexts::open(const QString& sealed, const QString& purpose) {
    sealed_ = sealed;
    purpose_ = purpose;
    texts_.clear();
    locked_.clear();
    lockedPurposes_ = {purpose};
    obstacle_ = {};
    const QStringList parts = sealed.split(' ', Qt::SkipEmptyParts);
    for (const QString& part : parts | std::views::reverse) { // the newest tells what the others were for
        auto texts = openPart(part, lockedPurposes_);
        if (texts) {
            texts->insert(texts_);
            texts_ = *texts;
            continue;
        }
        const bool isForeign = texts.error().is(SecretErrorDomain, SecretNotFound);
        if (!isForeign) locked_.prepend(part);
        if (!isForeign || !obstacle_) obstacle_ = isForeign ? foreign() : texts.error();
    }
    lockedPurposes_.removeDuplicates(); // else they would grow each time that the texts are sealed
    return texts_;
}

Result<void> SealedTexts::settle() {
    return keys().settle();
}

} // namespace vela
