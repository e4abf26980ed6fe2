#include "libs/accounts/NMAccountManager.h"

#include "libs/accounts/NMAccountConstants.h"
#include "libs/accounts/NMAccountFactory.h"
#include "libs/accounts/NMAccountLog.h"
#include "libs/accounts/services/NMFacebookNetworkService.h"
#include "libs/accounts/store/NMDataStore.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"

#include <QLocale>

namespace vela {

namespace {

const QString accountsDataKey = QStringLiteral("accountsData"); // UUID → dictionary, among the secrets
const QString indexKey = QStringLiteral("accounts.plist");      // UUID → title, a file

// Puts the entries over what is stored, and leaves the discarded ones out.
StoredValueEdit overlay(const QVariantMap& entries, const QSet<QString>& discarded) {
    return [=](const QVariant& stored) {
        QVariantMap result = stored.toMap();
        for (const QString& uuid : discarded) result.remove(uuid);
        result.insert(entries);
        return result;
    };
}

bool isSameName(const QString& one, const QString& other) {
    return one.compare(other, Qt::CaseInsensitive) == 0;
}

} // namespace

NMAccountManager& NMAccountManager::shared() {
    static const auto& manager = *new Ref<NMAccountManager>(make<NMAccountManager>());
    return *manager;
}

void NMAccountManager::setup() {
    tokenCheck_ = NotificationCenter::shared().observe(this, NMAccountTokenExpirationCheckNotification, nullptr,
                                                       [this](Notification&) { checkTokenExpiration(); });
    // The key ring may hang, and is read on a thread that can wait.
    const auto fetchMissing = [this](Notification&) {
        Queue::global().async([this] {
            if (!obstacle()) return;
            auto& keychain = NMDataStore::shared().keychain();
            keychain.load();
            if (keychain.obstacle()) return;
            Queue::main().async([this] {
                fetchAccounts();
                NotificationCenter::shared().post(NMAccountsAccountsDidChangeNotification);
            });
        });
    };
    secretsToken_ = NotificationCenter::shared().observe(this, SecretsDidOpenNotification, nullptr, fetchMissing);
}

void NMAccountManager::setDelegateOfWebServiceRequirements(
    const Ref<NMAccountWebServiceCredentialsProviderProtocol>& delegate) {
    {
        std::lock_guard lock(mutex_);
        requirements_ = delegate;
    }
    NMAccountFactory::shared().initializeAvailableAccountTypesFrom(webServiceClientCredentials());
    fetchAccounts();
}

void NMAccountManager::setDelegateOfAppIdentification(const Ref<NMAccountAppIdentifyingProtocol>& delegate) {
    std::lock_guard lock(mutex_);
    appIdentification_ = delegate;
}

void NMAccountManager::setDelegateOfCompatibility(const Ref<NMAccountConstantsCompatibility>& delegate) {
    NMDataStore::shared().oldAccounts = delegate;
}

void NMAccountManager::setDelegateOfOnlineHelp(const Ref<NMAccountOnlineHelpProvider>& delegate) {
    std::lock_guard lock(mutex_);
    onlineHelp_ = delegate;
}

Ref<NMAccountAppIdentifyingProtocol> NMAccountManager::delegateOfAppIdentification() const {
    std::lock_guard lock(mutex_);
    return appIdentification_.lock();
}

QList<NMWebServiceClientCredentials> NMAccountManager::webServiceClientCredentials() const {
    std::unique_lock lock(mutex_);
    const auto delegate = requirements_.lock();
    lock.unlock();
    return delegate ? delegate->webServiceClientCredentials() : QList<NMWebServiceClientCredentials>();
}

std::optional<NMWebServiceClientCredentials> NMAccountManager::credentialsFor(const NMAccount& account) const {
    for (const auto& record : webServiceClientCredentials())
        if (record.serviceProvider == account.serviceType()) return record;
    NMAccountLog::logWithLocation("No account credentials were provided");
    return std::nullopt;
}

void NMAccountManager::openOnlineHelpFor(NMWebServiceProvider provider) const {
    std::unique_lock lock(mutex_);
    const auto delegate = onlineHelp_.lock();
    lock.unlock();
    if (delegate) delegate->provideOnlineHelpFor(provider);
}

QList<AccountClass> NMAccountManager::availableAccountTypes() const {
    return NMAccountFactory::shared().availableAccountTypes().values();
}

QList<Ref<NMAccount>> NMAccountManager::availableAccounts() const {
    return NMAccountFactory::shared().availableAccounts();
}

void NMAccountManager::insertObject(const Ref<NMAccount>& account, int index) {
    accounts.insert(index, account);
    NotificationCenter::shared().post(NMAccountsAccountsDidChangeNotification);
}

void NMAccountManager::removeAccount(const Ref<NMAccount>& account) {
    if (!accounts.contains(account)) return;
    account->willBeDeleted();
    accounts.removeOne(account);
    discard(*account);
    if (const QString name = account->deletionNotificationName(); !name.isEmpty())
        NotificationCenter::shared().post(name);
    NotificationCenter::shared().post(NMAccountsAccountsDidChangeNotification);
    saveAccounts();
}

void NMAccountManager::discard(const NMAccount& account) {
    std::lock_guard lock(saving_);
    discarded_.insert(account.uuidString());
}

QList<Ref<NMAccount>> NMAccountManager::accountsFor(NMWebServiceProvider provider) const {
    QList<Ref<NMAccount>> found = accounts();
    found.removeIf([&](const auto& account) { return account->serviceType() != provider; });
    return found;
}

Ref<NMAccount> NMAccountManager::accountFor(const QUuid& uuid) const {
    for (const auto& account : accounts())
        if (!uuid.isNull() && account->uuid() == uuid) return account;
    return nullptr;
}

Ref<NMAccount> NMAccountManager::accountExistsFor(const QString& typeName, const QString& userName) const {
    if (typeName.isNull() || userName.isNull()) {
        NMAccountLog::logWithLocation(typeName.isNull() ? "The account deosn't exist: No account type"
                                                        : "The account deosn't exist: No username");
        return nullptr;
    }
    for (const auto& account : accountsFor(providerForTitle(typeName)))
        if (areEqualTexts(account->userName, userName)) return account;
    return nullptr;
}

QList<Ref<NMAccount>> NMAccountManager::accountsForName(const QString& providerName) const {
    for (const ProviderTraits& traits : allProviders())
        if (isSameName(traits.title, providerName)) return accountsFor(traits.provider);
    return {};
}

QList<Ref<NMAccount>> NMAccountManager::accountsForName(const QString& userName, const QString& serviceName) const {
    QList<Ref<NMAccount>> found = accountsFor(providerForTitle(serviceName));
    found.removeIf(
        [&](const auto& account) { return account->userName().isNull() || !isSameName(account->userName, userName); });
    return found;
}

bool NMAccountManager::areAllAccountsValid() const {
    return std::ranges::all_of(accounts(), &NMAccount::isValid);
}

// A restored account has its token checked at once. No answer is taken before the account is managed, or a renewed
// token would not be saved.
void NMAccountManager::fetchAccounts() {
    NMDataStore& store = NMDataStore::shared();
    store.keychain().load(); // may take a while, so not while answers are held back
    answerQueue().sync([&] {
        const bool hasConverted = store.convertOldUserAccountsData();
        restoreAccounts();
        if (hasConverted) saveAccounts();
    });
}

Error NMAccountManager::obstacle() const {
    if (const Error obstacle = NMDataStore::shared().keychain().obstacle()) return obstacle;
    std::unique_lock lock(mutex_);
    QStringList lost = lost_.values();
    lock.unlock();
    lost.removeIf([this](const QString& title) { return accountExistsForProviderName(title); });
    lost.removeDuplicates();
    if (lost.isEmpty()) return {};
    return Error::describing(SecretErrorDomain, SecretNotFound,
                             QStringLiteral("What was stored to sign in to %1 is not there. Sign in again.")
                                 .arg(QLocale::c().createSeparatedList(lost)));
}

void NMAccountManager::forgetLostAccounts() {
    {
        std::scoped_lock lock(saving_, mutex_);
        for (const QString& uuid : lost_.keys()) discarded_.insert(uuid);
        lost_.clear();
    }
    saveAccounts();
    NotificationCenter::shared().post(NMAccountsAccountsDidChangeNotification);
}

void NMAccountManager::restoreAccounts() {
    NMDataStore& store = NMDataStore::shared();
    const QVariant privateData = store.keychain().objectForKey(accountsDataKey);
    const QVariant publicData = store.loadObjectFromPublicDataStoreFor(indexKey);
    if (!privateData.isValid() && !publicData.isValid()) return; // no account was ever added
    const bool isIncomplete(store.keychain().obstacle());
    if (!isIncomplete && !mapValue(privateData)) NMAccountLog::log("Failed to fetch private account data");
    const QVariantMap dictionaries = privateData.toMap();
    const auto index = mapValue(publicData);
    if (!index) return NMAccountLog::log("Failed to fetch public account data");
    QMap<QString, QString> lost;
    for (const auto& [uuid, title] : index->asKeyValueRange())
        if (dictionaries.contains(uuid))
            restoreAccount(uuid, title.toString(), dictionaries[uuid]);
        else if (!isIncomplete && providerForTitle(title.toString()) != NMWebServiceProvider::notDefined)
            lost.insert(uuid, title.toString());
    std::lock_guard lock(mutex_);
    lost_ = lost;
}

void NMAccountManager::restoreAccount(const QString& uuidText, const QString& title, const QVariant& stored) {
    const QUuid uuid(uuidText);
    const NMWebServiceProvider provider = providerForTitle(title);
    const auto dictionary = mapValue(stored);
    if (uuid.isNull() || provider == NMWebServiceProvider::notDefined || !dictionary)
        return NMAccountLog::logWithLocation("Account fetching failed");
    if (accountFor(uuid)) return;
    const auto account = NMAccountFactory::shared().createAccountFor(uuid, dictionary, provider);
    if (!account) return;
    const auto known = account->findDuplicate();
    if (known && !account->isNamesakeOf(*known)) return discard(*account);
    insertObject(account, 0);
    account->setDelegate(this);
    NMAccountLog::log("\n*Account [" + account->description() + "] fetching finished!*");
}

void NMAccountManager::saveAccounts() {
    std::lock_guard lock(saving_);
    QVariantMap dictionaries, titles;
    for (const auto& account : accounts()) {
        if (account->uuid().isNull()) continue;
        dictionaries.insert(account->uuidString(), account->dictionary());
        titles.insert(account->uuidString(), account->serviceName());
    }
    NMDataStore::shared().updateObject(accountsDataKey, overlay(dictionaries, discarded_), NMDataStore::Sensitive);
    NMDataStore::shared().updateObject(indexKey, overlay(titles, discarded_), NMDataStore::Public);
}

void NMAccountManager::accountsDataUpdated() {
    NMAccountLog::log("\n*Accounts data has been changed. Saving needed...*");
    saveAccounts();
}

void NMAccountManager::finalizedAccountCreationFor(const Ref<NMAccount>& account, std::function<void()> completion) {
    NMAccountLog::log("\n*Account [" + account->description() + "] creation finished!*");
    Queue::main().async([this, account, completion = std::move(completion)] {
        if (!accounts.contains(account)) insertObject(account, 0);
        saveAccounts();
        if (completion) completion();
    });
}

void NMAccountManager::checkTokenExpiration() {
    for (const auto& account : accounts()) account->checkTokenExpiration();
}

void NMAccountManager::checkFacebookPermissions(std::function<void(const QString&, const Error&)> completion) const {
    const auto facebookAccounts = accountsFor(NMWebServiceProvider::facebook);
    if (facebookAccounts.isEmpty()) {
        NMAccountLog::log("\nNo facebook accounts available.");
        return completion({}, {});
    }
    struct Check {
        qsizetype unanswered;
        QString reports = QStringLiteral("");
    };
    const auto check = std::make_shared<Check>(facebookAccounts.size());
    const auto take = [check, completion](const QString& report, const Error& error) {
        check->reports += report;
        if (error) completion({}, error);
        if (--check->unanswered == 0) completion(check->reports, {});
    };
    answerQueue().sync([&] { // those that can't be asked are counted in turn with the answers
        for (const auto& account : facebookAccounts)
            if (const auto service = std::dynamic_pointer_cast<NMFacebookNetworkService>(account->networkService()))
                service->checkPermissions(take);
            else
                take({}, {});
    });
}

bool NMAccountManager::isErrorAllowed(const QVariantMap& newUserInfo) {
    std::lock_guard lock(mutex_);
    const auto isSame = [&](const QString& key) {
        return stringValue(newUserInfo.value(key)) == stringValue(lastErrorInfo_->value(key));
    };
    const QStringList texts{ErrorDescriptionKey, ErrorFailureReasonKey, ErrorRecoverySuggestionKey};
    if (lastErrorInfo_ && (newUserInfo.isEmpty() || std::ranges::all_of(texts, isSame))) return false;
    lastErrorInfo_ = newUserInfo;
    return true;
}

void NMAccountManager::forgetLastError() {
    std::lock_guard lock(mutex_);
    lastErrorInfo_.reset();
}

} // namespace vela
