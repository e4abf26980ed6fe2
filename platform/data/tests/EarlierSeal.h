// Texts as an earlier run of the program has sealed them, with a key of its own among the user's secrets.
#pragma once

#include "platform/data/Encryption.h"
#include "platform/data/Folders.h"
#include "platform/data/Json.h"
#include "platform/data/SecretFile.h"
#include "platform/data/Secrets.h"

namespace vela::testing {

class EarlierSeal {
public:
    QString seal(QVariantMap texts, const QString& purpose = {}) const {
        texts["purpose"] = purpose;
        return name_ + ':' + encrypted(*writeJson(texts), key_, "vela sealed 1\n").toBase64();
    }
    // From now on the key lies in a key ring that can't be reached.
    Result<void> hideKey() const {
        return SecretFile(applicationSupportFolder() + "/Secrets").set("in the secret service: " + item_, name_, {});
    }
    Result<void> storeKey() const { return Secrets::shared().set(item_, name_, key_.toHex()); }

private:
    const QString item_ = "keyOfPasswordsInShows", name_ = QString::fromLatin1(randomBytes(16).toHex());
    const QByteArray key_ = randomBytes(encryptionKeySize);
};

} // namespace vela::testing
