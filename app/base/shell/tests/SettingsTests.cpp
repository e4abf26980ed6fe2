#include "app/base/shell/settings/HYUserDefaults.h"
#include "app/base/shell/settings/SECPKeychain.h"
#include "app/base/shell/settings/YouTubeAppName.h"
#include "platform/data/Folders.h"
#include "platform/data/Json.h"
#include "platform/data/UserDefaults.h"

#include <QFile>
#include <QUrl>
#include <gtest/gtest.h>

namespace vela {
namespace {

const QString fallbackFormat = QStringLiteral("HYDeviceDefaultFallbackVideoFormat");

TEST(HYUserDefaults, ComeBackWhenAllIsCleared) {
    HYUserDefaults::registerUserDefaults();
    HYUserDefaults::setUserDefault(false, "HYUserDefaultsEnableKioskMode");
    HYUserDefaults::setUserDefault(2.5, "MovieRecordingDelay");
    HYUserDefaults::setUserDefaultSize({1920, 1080}, fallbackFormat);
    EXPECT_EQ(HYUserDefaults::userDefaultForKey("HYUserDefaultsEnableKioskMode"), false);
    HYUserDefaults::clearUserDefaults();
    for (const char* key :
         {"RecentRecordingsWindowShowAutomatically", "HYUserDefaultsOpenCompositionParameterViewHorizontally",
          "HYUserDefaultsDisplayVelacastNewsBadge", "HYUserDefaultsEnableKioskMode",
          "HYUserDefaultsCommentWindowFloatingMode", "ZoomUseProgramOutVirtualCamera"})
        EXPECT_EQ(HYUserDefaults::userDefaultForKey(key), true) << key;
    EXPECT_EQ(HYUserDefaults::userDefaultForKey("MovieRecordingDelay"), 0.0);
    EXPECT_EQ(QUrl(HYUserDefaults::userDefaultForKey("velaDialDebugBackendURL").toString()).scheme(), "https");
    EXPECT_FALSE(UserDefaults::standard().isStored("HYDeviceDefaults"));
}

TEST(HYUserDefaults, TheFallbackFormatLivesAmongTheDeviceDefaults) {
    UserDefaults::standard().setValue("HYDeviceDefaults", QVariantMap{{"camera", 1}});
    EXPECT_FALSE(HYUserDefaults::userDefaultForKey(fallbackFormat).isValid());
    EXPECT_EQ(HYUserDefaults::userDefaultSizeForKey(fallbackFormat), QSizeF(0, 0));
    HYUserDefaults::setUserDefaultSize({1920, 1080}, fallbackFormat);
    EXPECT_EQ(UserDefaults::standard().value("HYDeviceDefaults"),
              (QVariantMap{{"camera", 1}, {fallbackFormat, "{1920, 1080}"}}));
    EXPECT_EQ(HYUserDefaults::userDefaultSizeForKey(fallbackFormat), QSizeF(1920, 1080));
    HYUserDefaults::setUserDefault({}, fallbackFormat);
    EXPECT_TRUE(isJsonNull(HYUserDefaults::userDefaultForKey(fallbackFormat)));
    EXPECT_TRUE(UserDefaults::standard().synchronize()); // the null does not keep the rest from being written
    EXPECT_FALSE(UserDefaults::standard().isStored(fallbackFormat));
}

TEST(SECPKeychain, KeepsOnePasswordForAccountAndServer) {
    EXPECT_TRUE(SECPKeychain::readInternetPasswordForAccount("me", "example.com")->isNull());
    EXPECT_TRUE(*SECPKeychain::writeInternetPassword("old", "me", "example.com"));
    EXPECT_TRUE(*SECPKeychain::writeInternetPassword(QStringLiteral("geheim ß"), "me", "example.com"));
    EXPECT_TRUE(*SECPKeychain::writeInternetPassword("other", "you", "example.com"));
    EXPECT_EQ(*SECPKeychain::readInternetPasswordForAccount("me", "example.com"), QStringLiteral("geheim ß"));
    EXPECT_FALSE(*SECPKeychain::writeInternetPassword(QString(), "me", "example.com"));
    EXPECT_TRUE(*SECPKeychain::removeInternetPasswordForAccount("me", "example.com"));
    EXPECT_TRUE(*SECPKeychain::removeInternetPasswordForAccount("me", "example.com"));
    EXPECT_TRUE(SECPKeychain::readInternetPasswordForAccount("me", "example.com")->isNull());
    EXPECT_EQ(*SECPKeychain::readInternetPasswordForAccount("you", "example.com"), "other");

    // A damaged file is an error and not an absence.
    ASSERT_TRUE(QFile::resize(applicationSupportFolder() + "/Secrets/secrets", 20));
    const Error error = SECPKeychain::readInternetPasswordForAccount("you", "example.com").error();
    EXPECT_EQ(error.domain(), "NMKeychainError");
    EXPECT_TRUE(error.userInfo().isEmpty());
}

TEST(YouTubeAppName, OwnRegistrationsNeedTheirSecret) {
    UserDefaults& defaults = UserDefaults::standard();
    struct {
        const char *identifier, *secret, *name, *resolved;
    } cases[] = {
        {"", "", "", "velaCast2019b"},
        {"id", "", "velaCast", "velaCast"},
        {"id", "secret", "velaCast", "customAppIdentifier"},
        {"", "secret", "other", "Unknown: other"},
    };
    for (const auto& [identifier, secret, name, resolved] : cases) {
        defaults.setValue("HYYouTubeAppIdentifier", identifier);
        defaults.setValue("HYYouTubeClientSecret", secret);
        defaults.setValue("HYYouTubeAppName", name);
        EXPECT_EQ(resolveYouTubeAppName(), resolved);
    }
    for (const char* key : {"HYYouTubeAppIdentifier", "HYYouTubeClientSecret", "HYYouTubeAppName"})
        defaults.remove(key);
}

} // namespace
} // namespace vela
