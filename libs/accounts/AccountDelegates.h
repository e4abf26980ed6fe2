#pragma once

#include "libs/accounts/NMWebServiceClientCredentials.h"

// What the library asks of the application. Called on any thread.

namespace vela {

class NMAccountWebServiceCredentialsProviderProtocol {
public:
    virtual ~NMAccountWebServiceCredentialsProviderProtocol() = default;
    // A record for each service that the application offers.
    virtual QList<NMWebServiceClientCredentials> webServiceClientCredentials() const = 0;
};

class NMAccountAppIdentifyingProtocol {
public:
    virtual ~NMAccountAppIdentifyingProtocol() = default;
    virtual QString appName() const = 0;
    virtual QString bundleIdentifier() const = 0;
    // Applications of one group share the index of accounts and, with the next two, a store of secrets.
    virtual QString groupIdentifier() const { return {}; }
    virtual QString keychainGroupIdentifier() const { return {}; }
    virtual QString appIDPrefix() const { return {}; }
};

class NMAccountOnlineHelpProvider {
public:
    virtual ~NMAccountOnlineHelpProvider() = default;
    virtual void provideOnlineHelpFor(NMWebServiceProvider provider) = 0;
};

// The keys under which early versions of the application kept their accounts among the secrets.
struct NMAccountConstantsCompatibility {
    QString nembaConnectKeychainScreenNameKey, nembaConnectKeychainTokenKey, nembaConnectUserIDKey;
    QString youTubeKeychainTokenKey, youTubeKeychainScreenNameKey;
    QString twitterKeychainTokenKey, twitterKeychainScreenNameKey;
    QString twitchKeychainTokenKey, twitchKeychainScreenNameKey;
    QString facebookKeychainTokenKey, facebookKeychainScreenNameKey, facebookIdentifierString;
    QString instagramKeychainTokenKey, instagramKeychainScreenNameKey;
};

} // namespace vela
