#include "platform/data/SealedTexts.h"

#include "platform/data/Encryption.h"
#include "platform/data/Json.h"
#include "platform/data/KeptSecrets.h"

#include <mutex>

namespace vela {

namespace {

const QByteArray kind("vela sealed 1\n");
const QString purposeKey = QStringLiteral("purpose");
constexpr int paddedTo = 128; // else the size would tell how long a password is

// All keys that this process has needed. New texts are sealed with the latest; only without any is one made, so that
// nobody who saves has to wait for the secrets.
class Keys {
public:
    QString latest() {
        std::lock_guard lock(mutex_);
        if (latest_.isEmpty()) {
            latest_ = QString::fromLatin1(randomBytes(16).toHex());
            keys_[latest_] = randomBytes(encryptionKeySize);
            secrets_.keep(item_, latest_, QString::fromLatin1(keys_[latest_].toHex()));
        }
        return latest_;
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
        latest_ = name;
        return keys_[name] = key;
    }

    void settle() {
        std::lock_guard lock(mutex_);
        secrets_.settle();
    }

private:
    const QString item_ = QStringLiteral("keyOfPasswordsInShows");
    std::mutex mutex_;
    QMap<QString, QByteArray> keys_;
    QString latest_;
    KeptSecrets secrets_;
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
    texts_ = present;
    purpose_ = purpose;
    sealed_.clear();
    if (present.isEmpty()) return sealed_;

    present[purposeKey] = purpose;
    QByteArray json = writeJson(present).valueOr({});
    json.append(paddedTo - json.size() % paddedTo, ' ');
    const QString name = keys().latest();
    sealed_ = name + ':' + QString::fromLatin1(encrypted(json, keys().named(name), kind).toBase64());
    return sealed_;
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

void SealedTexts::settle() {
    keys().settle();
}

} // namespace vela
