#pragma once

#include "libs/accounts/NMAccount.h"
#include "libs/accounts/services/FacebookLogin.h"

namespace vela {

// An account at Facebook. The tokens of all of them lie in one dictionary among the secrets, by user name.
class NMFacebookAccount : public NMAccount {
public:
    static constexpr auto provider = NMWebServiceProvider::facebook;
    explicit NMFacebookAccount(const QUuid& uuid = {}) : NMAccount(provider, uuid) {}

    QString profileUrlString() const override;
    // The scope of the sign-in.
    static QStringList permissions();

    // Of the video that is streamed to. Every assignment posts NMAccountsAccountsDidChangeNotification.
    Property<QString> liveVideoIdentifier{this, "liveVideoIdentifier", {}, &NMFacebookAccount::liveVideoChanged};

    // None without a user name; setting none, or without a name, changes nothing.
    std::optional<FacebookToken> facebookLoginAuthToken() const;
    void setFacebookLoginAuthToken(const std::optional<FacebookToken>& token);
    // What sends Graph requests, with the token of this account or another one. None without a client ID.
    std::optional<FacebookLogin> facebookLoginAccount() const;
    std::optional<FacebookLogin> facebookLoginAccountFrom(const std::optional<FacebookToken>& token) const;

    // The text of the login's token, which can not be set this way.
    QString accessToken() const override;
    void setAccessToken(const QString& token) override;
    void willBeDeleted() override;

protected:
    void setup() override;

private:
    void liveVideoChanged() { announceChange(); }
};

} // namespace vela
