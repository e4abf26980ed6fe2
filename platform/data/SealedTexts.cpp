#include "platform/data/SealedTexts.h"

#include "platform/data/Encryption.h"
#include "platform/data/Json.h"
#include "platform/data/KeptSecrets.h"
#include "platform/data/Secrets.h"
#include "platform/threads/Queue.h"

#include <future>
#include <mutex>

namespace vela {

namespace {

const QByteArray kind("vela sealed 1\n");
const QString purposeKey = QStringLiteral("purpose");
constexpr int paddedTo = 128; // else the size would tell how long a password is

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

    // Empty when this user has none of that name.
    QByteArray named(const QString& name) {
        {
            std::lock_guard lock(mutex_);
            if (keys_.contains(name)) return keys_[name];
        }
        const QByteArray key = QByteArray::fromHex(KeptSecrets().read(item_, name).toLatin1());
        if (key.size() != encryptionKeySize) return {};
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

} // namespace

QString SealedTexts::seal(const QVariantMap& texts, const QString& purpose) const {
    QVariantMap present;
    for (const auto& [key, text] : texts.asKeyValueRange())
        if (!text.toString().isEmpty()) present[key] = text.toString();
    if (present == texts_ && purpose == purpose_) return sealed_;

    QString sealed;
    if (!present.isEmpty()) {
        QVariantMap content = present;
        content[purposeKey] = purpose;
        QByteArray json = writeJson(content).valueOr({});
        json.append(paddedTo - json.size() % paddedTo, ' ');
        sealed = keys().seal(json);
        if (sealed.isEmpty()) return sealed_;
    }
    texts_ = present;
    purpose_ = purpose;
    return sealed_ = sealed;
}

QVariantMap SealedTexts::open(const QString& sealed, const QString& purpose) {
    sealed_ = sealed;
    purpose_ = purpose;
    texts_.clear();
    if (sealed.isEmpty()) return {};
    const auto json = decrypted(QByteArray::fromBase64(sealed.section(':', 1).toLatin1()),
                                keys().named(sealed.section(':', 0, 0)), kind);
    if (!json) return {};
    QVariantMap texts = readJson(*json).valueOr({}).toMap();
    if (texts.take(purposeKey).toString() == purpose) texts_ = texts;
    return texts_;
}

Result<void> SealedTexts::settle() {
    return keys().settle();
}

} // namespace vela
