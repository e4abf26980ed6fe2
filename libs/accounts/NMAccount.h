#pragma once

#include "libs/accounts/NMWebServiceClientCredentials.h"
#include "libs/accounts/protocols/ServiceAccount.h"
#include "platform/object/Property.h"

#include <QIcon>
#include <QImage>
#include <QUrl>

namespace vela {

class NMAccountDataStorageProvisioningService;
class NMNetworkService;

// What an account asks of its manager.
class NMAccountDelegate {
public:
    virtual void accountsDataUpdated() = 0;
    virtual void finalizedAccountCreationFor(const Ref<NMAccount>& account, std::function<void()> completion) = 0;

protected:
    ~NMAccountDelegate() = default;
};

// One user at one web service. Read and written on any thread: the service's answers arrive on their own queue. A text
// that is absent is null, which is not the same as empty. An account without a UUID is a placeholder: it tells the name
// and the icon of its service, and has neither a network service nor anything to store.
class NMAccount : public Object, public ServiceAccount {
public:
    NMAccount(NMWebServiceProvider provider, const QUuid& uuid);
    ~NMAccount() override;

    Property<QString> userName{this, "userName"}, email{this, "email"}, password{this, "password"};
    Property<QString> identifier{this, "identifier"}; // the service's own for the user
    Property<QString> userImageURL{this, "userImageURL"};
    // False once the service has refused the sign-in: then only another one helps. Every assignment posts
    // NMAccountsAccountsDidChangeNotification.
    Property<bool> isTokenValid{this, "isTokenValid", true, &NMAccount::announceChange};
    // Whether the service has answered when it was asked last. A silence says nothing about the sign-in.
    enum class Contact { NotYet, Answered, Silent };
    Property<Contact> contact{this, "contact"};
    // Posts the same for each silence, and for the first answer after one.
    void noteContact(bool hasAnswered);
    // Arrives some time after `image` was first asked for.
    Property<QImage> userImage{this, "userImage"};
    Computed<QString> serviceName{this, "serviceName", {}, [this] { return getStringKeyFor(provider_); }};

    const QUuid& uuid() const { return uuid_; }
    QString uuidString() const override; // in capitals; null for a placeholder
    NMWebServiceProvider serviceType() const { return provider_; }
    // Never holds a token.
    QString description() const override;

    // Tokens are replaced but never cleared: a null one is logged and changes nothing.
    virtual QString accessToken() const { return accessToken_; }
    virtual void setAccessToken(const QString& token);
    QString refreshToken() const { return refreshToken_; }
    void setRefreshToken(const QString& token);

    virtual bool isValid() const { return isTokenValid; }
    bool isAccountValid() const { return isValid(); }
    bool isHelpButtonAvailable() const { return false; }
    bool onlyOneAllowed() const { return traitsOf(provider_).onlyOneAllowed; }
    bool accountOfServiceExists() const;
    // The user's page at the service; null when it is not known.
    virtual QString profileUrlString() const { return {}; }

    QString serviceImageName() const { return traitsOf(provider_).imageName; }
    QIcon serviceImage() const;
    QUrl serviceImageURL() const;
    // The user's picture, else the service's. Never waits: observe `userImage`. Main thread.
    QIcon image();

    const Ref<NMNetworkService>& networkService() const { return networkService_; }
    const Ref<NMAccountDataStorageProvisioningService>& dataStorageService() const { return dataStorageService_; }
    // The application's registration with the service.
    std::optional<NMWebServiceClientCredentials> registeredCredentials() const;
    // Whether that has an ID and a secret, and all hosts are known that signing in needs.
    bool isServiceSetUp() const;
    // Has the service check, renew and reload; nothing while it is not set up.
    void checkTokenExpiration();

    // Takes the stored properties, then has the token checked.
    void configure(const QVariantMap& dictionary);
    // What is stored, with all tokens.
    QVariantMap dictionary() const;
    // What compositions may read: whatever kind of token the service has stands as text under "ACCESS_TOKEN".
    QVariantMap readableConfigurationDictionary() const;
    static QVariantMap emptyReadableConfigurationDictionary();

    // The manager, which outlives all accounts; null while the account is restored.
    NMAccountDelegate* delegate() const { return delegate_; }
    void setDelegate(NMAccountDelegate* delegate) { delegate_ = delegate; }
    // Ends a sign-in. The completion runs on the main queue when the account is first in the list and saved, or has
    // renewed the one that its user had. It does not run without a delegate, nor for a namesake, of whom the user is
    // told.
    void creationFinished(std::function<void()> completion);
    // Takes tokens and data of another sign-in of the same user, and has them saved.
    virtual void renewFrom(const NMAccount& newer);
    // Has all accounts saved.
    void dataUpdated();
    virtual void willBeDeleted() {}
    // Empty when the service announces no deletion.
    QString deletionNotificationName() const;

    // Whether a managed account, which may be this one, is the same user's.
    bool isDuplicate(bool notifyUser) const;
    // The first managed account of the same user, which may be this one; else the first of a namesake.
    Ref<NMAccount> findDuplicate() const;
    // For two that count as the same user's: whether the service tells them apart, and they only share a name.
    bool isNamesakeOf(const NMAccount& other) const;
    bool isEqualByUsernameAnyTypeFrom(const NMAccount& other) const;

protected:
    void setup() override;
    // For two accounts of one service. Who has changed his name there is still the same, by the identifier.
    virtual bool isSameUser(const NMAccount& other) const;
    virtual Ref<NMAccountDataStorageProvisioningService> makeStorageService();
    // On the host of that role; null without one.
    QString serviceAddress(const QString& role, const QString& path) const;
    // The service's web site, "/", the user name and `ending`; null without a name.
    QString pageOfUser(const QString& ending = {}) const;
    // Removes the one Facebook token that early versions kept under the service's key.
    void removeLegacyTokenEntries();
    void announceChange();

private:
    void loadUserImage(const QString& address);

    const NMWebServiceProvider provider_;
    const QUuid uuid_;
    Property<QString> accessToken_{this, "storedAccessToken"}, refreshToken_{this, "storedRefreshToken"};
    std::atomic<NMAccountDelegate*> delegate_{nullptr};
    Ref<NMNetworkService> networkService_;
    Ref<NMAccountDataStorageProvisioningService> dataStorageService_;
    QString requestedImageURL_; // main thread
};

//     static const bool registered = addAccountClass<NMTwitchAccount>("NMTwitchAccount");
template <typename T> bool addAccountClass(const char* name) {
    return setAccountClass(T::provider, {QStringLiteral("com.nemba.accounts.") + name,
                                         [](const QUuid& uuid) -> Ref<NMAccount> { return make<T>(uuid); }});
}

} // namespace vela
