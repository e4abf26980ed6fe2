#pragma once

#include "libs/accounts/AccountDelegates.h"
#include "libs/accounts/NMAccount.h"

#include <QSet>

namespace vela {

// Has all accounts of the user, loads and saves them. The list is changed on the main thread; it may be asked and saved
// from any. Delegates are held weakly.
class NMAccountManager : public Object, public NMAccountDelegate {
public:
    static NMAccountManager& shared();

    // The newest first.
    ListProperty<Ref<NMAccount>> accounts{this, "accounts"};

    // Starts the library, so it comes last: registers the classes of accounts and loads the stored ones.
    void setDelegateOfWebServiceRequirements(const Ref<NMAccountWebServiceCredentialsProviderProtocol>& delegate);
    void setDelegateOfAppIdentification(const Ref<NMAccountAppIdentifyingProtocol>& delegate);
    void setDelegateOfCompatibility(const Ref<NMAccountConstantsCompatibility>& delegate);
    void setDelegateOfOnlineHelp(const Ref<NMAccountOnlineHelpProvider>& delegate);
    Ref<NMAccountAppIdentifyingProtocol> delegateOfAppIdentification() const;

    // Empty before the library is started.
    QList<NMWebServiceClientCredentials> webServiceClientCredentials() const;
    // The first record of the account's service; that there is none is logged.
    std::optional<NMWebServiceClientCredentials> credentialsFor(const NMAccount& account) const;
    void openOnlineHelpFor(NMWebServiceProvider provider) const;
    QList<AccountClass> availableAccountTypes() const;
    // An account of each class that nobody is signed in to.
    QList<Ref<NMAccount>> availableAccounts() const;

    // Announces the change, but does not save.
    void insertObject(const Ref<NMAccount>& account, int index);
    // With its tokens, for good. Nothing happens for one that is not managed.
    void removeAccount(const Ref<NMAccount>& account);
    void removeObjectFromAccountsAtIndex(int index) { removeAccount(accounts().value(index)); }

    QList<Ref<NMAccount>> accountsFor(NMWebServiceProvider provider) const;
    Ref<NMAccount> accountFor(const QUuid& uuid) const;
    // Whether there is one, valid or not.
    bool activeAccountsFor(NMWebServiceProvider provider) const { return !accountsFor(provider).isEmpty(); }
    bool accountExists(const Ref<NMAccount>& account) const { return account && accountFor(account->uuid()); }
    bool accountExistsFor(const QUuid& uuid) const { return bool(accountFor(uuid)); }
    // By exact title and user name, as shows store them.
    Ref<NMAccount> accountExistsFor(const QString& typeName, const QString& userName) const;
    // By the title of the service in any case of letters; so is the next.
    QList<Ref<NMAccount>> accountsForName(const QString& providerName) const;
    bool accountExistsForProviderName(const QString& name) const { return !accountsForName(name).isEmpty(); }
    // By the user name in any case of letters, and the exact title.
    QList<Ref<NMAccount>> accountsForName(const QString& userName, const QString& serviceName) const;
    bool areAllAccountsValid() const;

    // Adds those that are stored. It comes by itself again when those can be read that were locked.
    void fetchAccounts();
    // Why stored accounts are missing; empty when all could be read. Its end is announced as a change of accounts.
    Error obstacle() const;
    // Those of which only the name was found: nobody wants them back.
    void forgetLostAccounts();
    // Returns at once; see NMDataStore::waitUntilSaved. What is stored and could not be loaded stays stored.
    void saveAccounts();
    void checkTokenExpiration();
    // The completion hears of each error at once, and last of the reports of all Facebook accounts, joined. Without
    // accounts the report is null. Only tests call it.
    void checkFacebookPermissions(std::function<void(const QString& report, const Error& error)> completion) const;

    // Whether to show an error: not if it is the one that was shown last.
    bool isErrorAllowed(const QVariantMap& newUserInfo);
    // The next error is shown whatever it says.
    void forgetLastError();

    void accountsDataUpdated() override;
    void finalizedAccountCreationFor(const Ref<NMAccount>& account, std::function<void()> completion) override;

protected:
    void setup() override;

private:
    void restoreAccounts();
    void restoreAccount(const QString& uuid, const QString& title, const QVariant& dictionary);
    void discard(const NMAccount& account);

    mutable std::mutex mutex_; // guards the next five
    Weak<NMAccountWebServiceCredentialsProviderProtocol> requirements_;
    Weak<NMAccountAppIdentifyingProtocol> appIdentification_;
    Weak<NMAccountOnlineHelpProvider> onlineHelp_;
    std::optional<QVariantMap> lastErrorInfo_;
    QMap<QString, QString> lost_; // UUID and service of accounts that are listed, and of which nothing else was found
    std::mutex saving_;           // one save at a time, so that the last is of the latest; guards the next
    QSet<QString> discarded_;     // UUIDs that no save carries over
    Token tokenCheck_, secretsToken_;
};

} // namespace vela
