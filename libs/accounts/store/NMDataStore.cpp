#include "libs/accounts/store/NMDataStore.h"

#include "libs/accounts/NMAccountFactory.h"
#include "libs/accounts/NMAccountLog.h"
#include "libs/accounts/NMAccountManager.h"
#include "libs/accounts/store/AccountPropertyKeys.h"
#include "platform/data/Files.h"
#include "platform/data/Folders.h"
#include "platform/data/PropertyList.h"
#include "platform/data/UserDefaults.h"

#include <cerrno>

namespace vela {

namespace {

namespace Key = NMAccountPrivatePropertyKey;
using Old = NMAccountConstantsCompatibility;

// Empty without a folder.
QString publicFile(const QString& key) {
    const auto application = NMAccountManager::shared().delegateOfAppIdentification();
    const QString group = application ? application->groupIdentifier() : QString();
    const QString folder = group.isEmpty() ? applicationSupportFolder() : groupContainerFolder(group);
    return folder.isEmpty() ? QString() : folder + '/' + key;
}

Result<void> updateFile(const QString& path, const StoredValueEdit& edit) {
    QVariant before;
    if (const auto data = readFile(path)) {
        if (const auto list = readPropertyList(*data))
            before = list->root;
        else if (const auto kept = writeFileAtomically(path + ".damaged", *data); !kept)
            return kept;
    } else if (!data.error().is(PosixErrorDomain, ENOENT)) {
        return data.error();
    }
    const QVariant after = edit(before);
    return after == before ? Result<void>() : writePropertyListFile(path, after);
}

// The keys of an account's dictionary, each with the old key that held its value.
struct OldAccount {
    NMWebServiceProvider provider;
    QMap<QString, QString> oldKeys;
};

QList<OldAccount> oldAccountsOf(const Old& old) {
    using enum NMWebServiceProvider;
    return {
        {nembaConnect,
         {{Key::accessToken, old.nembaConnectKeychainTokenKey},
          {Key::userName, old.nembaConnectKeychainScreenNameKey},
          {Key::identifier, old.nembaConnectUserIDKey}}},
        {youtube, {{Key::accessToken, old.youTubeKeychainTokenKey}, {Key::userName, old.youTubeKeychainScreenNameKey}}},
        {facebook,
         {{Key::facebookLoginToken, old.facebookKeychainTokenKey},
          {Key::userName, old.facebookKeychainScreenNameKey},
          {Key::identifier, old.facebookIdentifierString}}},
        {twitter, {{Key::oaToken, old.twitterKeychainTokenKey}, {Key::userName, old.twitterKeychainScreenNameKey}}},
        {twitch, {{Key::accessToken, old.twitchKeychainTokenKey}, {Key::userName, old.twitchKeychainScreenNameKey}}},
        {instagram,
         {{Key::accessToken, old.instagramKeychainTokenKey}, {Key::userName, old.instagramKeychainScreenNameKey}}},
    };
}

bool convert(const OldAccount& old, const QVariantMap& secrets) {
    QVariantMap dictionary;
    for (const auto& [key, oldKey] : old.oldKeys.asKeyValueRange()) {
        if (!secrets.contains(oldKey)) return false;
        dictionary.insert(key, secrets.value(oldKey));
    }
    const auto account = NMAccountFactory::shared().createAccountFor({}, dictionary, old.provider);
    if (!account || account->isDuplicate(false)) return false;
    NMAccountManager::shared().insertObject(account, 0);
    NMAccountLog::log(
        QStringLiteral("Converted the old %1 account %2").arg(account->serviceName(), account->description()));
    account->setDelegate(&NMAccountManager::shared());
    return true;
}

} // namespace

NMDataStore& NMDataStore::shared() {
    static auto& store = *new NMDataStore;
    return store;
}

NMKeychainStore& NMDataStore::keychain() {
    std::call_once(choosesKeychain_, [this] {
        const auto application = NMAccountManager::shared().delegateOfAppIdentification();
        const bool hasGroup =
            application && !application->appIDPrefix().isEmpty() && !application->keychainGroupIdentifier().isEmpty();
        keychain_ =
            hasGroup ? new NMKeychainStore("NMAccountsKeychainStore") : &NMKeychainStore::defaultKeychainStore();
    });
    return *keychain_;
}

void NMDataStore::saveObject(const QVariant& object, const QString& key, Kind kind) {
    if (!object.isValid() || key.isEmpty()) return NMAccountLog::log("Account saving failed nil");
    updateObject(
        key, [object](const QVariant&) { return object; }, kind);
}

void NMDataStore::updateObject(const QString& key, StoredValueEdit edit, Kind kind) {
    if (kind == Sensitive) {
        keychain().updateObject(key, edit);
        keychain().synchronize();
    } else if (const QString path = publicFile(key); !path.isEmpty()) {
        files_.async([path, edit = std::move(edit)] {
            NMAccountLog::log(updateFile(path, edit) ? "Account saving success" : "Account saving failed");
        });
    }
}

QVariant NMDataStore::loadObjectFromPublicDataStoreFor(const QString& key) {
    const QString path = publicFile(key);
    NMAccountLog::log(path.isEmpty() ? "Account loading failed"
                                     : "Account loading success " + QUrl::fromLocalFile(path).toString());
    const auto list = files_.syncResult([&] { return readPropertyListFile(path); });
    return list ? list->root : QVariant();
}

bool NMDataStore::waitUntilSaved() {
    files_.sync([] {});
    return keychain().synchronizeAndWait();
}

bool NMDataStore::convertOldUserAccountsData() {
    UserDefaults& defaults = UserDefaults::standard();
    if (defaults.boolValue("oldAccountsLoaded") || keychain().obstacle()) return false;
    defaults.setValue("oldAccountsLoaded", true);
    const auto keys = oldAccounts.lock();
    if (!keys) return false;
    bool hasConverted = false;
    for (const OldAccount& old : oldAccountsOf(*keys))
        hasConverted |= convert(old, keychain().dictionaryRepresentation());
    return hasConverted;
}

} // namespace vela
