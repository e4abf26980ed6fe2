#include "libs/accounts/store/AccountPropertyKeys.h"

#include <QStringList>

namespace vela {

NMAccountPublicPropertyBridge convertedFrom(const QString& privateKey) {
    using namespace NMAccountPrivatePropertyKey;
    static const QStringList byNumber{userName,
                                      password,
                                      accessToken,
                                      refreshToken,
                                      identifier,
                                      oaToken,
                                      facebookLoginToken,
                                      other,
                                      facebookLiveVideoIdentifier,
                                      periscopeDisplayedUsername,
                                      twitterId,
                                      twitterUsername,
                                      boxCastRTMP,
                                      screen9AccountId,
                                      screen9UserId,
                                      email,
                                      screen9AccountName,
                                      userImageURL};
    const auto number = byNumber.indexOf(privateKey);
    return number < 0 ? NMAccountPublicPropertyBridge::other : NMAccountPublicPropertyBridge(number);
}

} // namespace vela
