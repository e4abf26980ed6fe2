#pragma once

#include "libs/accounts/services/FacebookLogin.h"
#include "libs/accounts/services/NMNetworkService.h"

namespace vela {

class NMFacebookAccount;

// The client of Facebook accounts; all its requests go through a FacebookLogin. A token is not renewed: the user signs
// in again.
class NMFacebookNetworkService : public NMNetworkService {
public:
    using NMNetworkService::NMNetworkService;

    QUrl loginUrl() override;
    void requestAccountAccessTokenWith(const QString& code, bool inLoginFlow) override;
    void requestAccountUserData(bool inLoginFlow) override;
    void checkHasTokenExpired(TokenCheckCompletion completion) override;
    void refreshAccountData() override { checkHasTokenExpired({}); }

    // What the user has granted, as a text to read; else null, with or without an error.
    void checkPermissions(std::function<void(const QString& report, const Error& error)> completion);

private:
    Ref<NMFacebookAccount> facebookAccount() const;
    void ask(const FacebookLogin& login, const QString& path, const FacebookLogin::Parameters& parameters,
             FacebookLogin::Completion handler);
    void reportRequestError(const Error& error);
    std::optional<FacebookLogin::Parameters> accessTokenParams(const QString& code, const QString& redirectUrl);
    void requestFacebookAccessToken(const FacebookToken& codeToken,
                                    std::function<void(std::optional<FacebookToken>)> completion);
    void retrieveUserDataFor(const FacebookToken& token, bool isLoginFlow);
    void reportOtherUser(const QString& name);
    std::optional<bool> judgeToken(const Result<QVariantMap>& answer);
};

} // namespace vela
