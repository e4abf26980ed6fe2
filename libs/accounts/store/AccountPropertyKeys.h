#pragma once

#include <QString>

namespace vela {

// The keys of an account's stored dictionary.
namespace NMAccountPrivatePropertyKey {
inline const QString userName = QStringLiteral("USERNAME");
inline const QString periscopeDisplayedUsername = QStringLiteral("DISPLAY_USERNAME");
inline const QString userImageURL = QStringLiteral("USER_IMAGE_URL");
inline const QString email = QStringLiteral("EMAIL");
inline const QString password = QStringLiteral("PASSWORD");
inline const QString accessToken = QStringLiteral("ACCESS_TOKEN");
inline const QString refreshToken = QStringLiteral("REFRESH_TOKEN");
inline const QString identifier = QStringLiteral("IDENTIFIER");
inline const QString oaToken = QStringLiteral("OA_TOKEN");
inline const QString twitterId = QStringLiteral("TWITTER_ID");
inline const QString twitterUsername = QStringLiteral("TWITTER_USERNAME");
inline const QString facebookLoginToken = QStringLiteral("FACEBOOK_LOGIN_TOKEN");
inline const QString facebookLiveVideoIdentifier = QStringLiteral("FB_LIVE_VIDEO_IDENTIFIER");
inline const QString boxCastRTMP = QStringLiteral("BOXCAST_RTMP");
inline const QString screen9AccountId = QStringLiteral("SCREEN9_ACCOUNT_ID");
inline const QString screen9AccountName = QStringLiteral("SCREEN9_ACCOUNT_NAME");
inline const QString screen9UserId = QStringLiteral("SCREEN9_USER_ID");
inline const QString other = QStringLiteral("OTHER");
} // namespace NMAccountPrivatePropertyKey

// Numbers for those keys, by which the application picks the inputs of compositions.
enum class NMAccountPublicPropertyBridge {
    userName,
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
    userImageURL
};

// `other` for a text that is no key.
NMAccountPublicPropertyBridge convertedFrom(const QString& privateKey);

} // namespace vela
