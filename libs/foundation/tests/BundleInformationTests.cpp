#include "libs/foundation/BundleInformation.h"

#include "libs/foundation/Versions.h"
#include "platform/data/Bundle.h"
#include "platform/data/SystemVersion.h"

#include <gtest/gtest.h>

namespace vela {

// A bundle of its own for each test, under the identifier that is returned.
static QString add(QVariantMap information) {
    static int count = 0;
    const QString identifier = QStringLiteral("com.nemba.test%1").arg(++count);
    information.insert(QStringLiteral("CFBundleIdentifier"), identifier);
    Bundle::add(Bundle(QStringLiteral("/nowhere"), information));
    return identifier;
}

TEST(BundleInformation, TellsTheApplication) {
    EXPECT_EQ(bundleName(), "velaCast");
    EXPECT_EQ(fullProductName(), "Nemba velaCast");
    EXPECT_FALSE(shortVersionString().isEmpty());
    EXPECT_EQ(nembaConnectURL().path(), "/contact/velacast");
    EXPECT_FALSE(nembaConnectURL().host().isEmpty());
    EXPECT_FALSE(bundleVersion(kNMFoundationIdentifier).isEmpty()) << "the library's bundle is missing";
}

TEST(BundleInformation, VersionTextShortensAndFillsIn) {
    const QString library = bundleVersion(kNMFoundationIdentifier).left(5);
    struct {
        QVariantMap information;
        QString text;
    } cases[] = {
        {{{"CFBundleShortVersionString", "6.2"}, {"CFBundleVersion", "123456"}, {"NMBuildStyle", "Release"}},
         "Version 6.2 (Rev. 12345-F%1-R)"},
        {{{"CFBundleShortVersionString", "6.2"}, {"CFBundleVersion", "12345"}, {"NMBuildStyle", "T"}},
         "Version 6.2 (Rev. 12345-F%1-T)"},
        {{{"CFBundleVersion", "REVISION_NUMBER_PLACEHOLDER"}, {"NMBuildStyle", "BUILD_STYLE_PLACEHOLDER"}},
         "Version *.* (Rev. 99999-F%1-D)"},
        {{}, "Version *.* (Rev. ****-F%1-*)"},
    };
    for (const auto& [information, text] : cases) EXPECT_EQ(versionString(add(information)), text.arg(library));
    EXPECT_EQ(bundleVersionAsNumber(add({{"CFBundleVersion", "REVISION_NUMBER_PLACEHOLDER"}})), 999999);
}

TEST(BundleInformation, NamesFallBack) {
    const QString maker = add({{"CFBundleName", "Nemba Player"}});
    EXPECT_EQ(fullProductName(maker), "Nemba Player");
    EXPECT_EQ(localizedBundleDisplayName(maker), "Nemba Player");
    EXPECT_EQ(appStoreLastBundleComponent("com.nemba.velaCast"), QString());
    EXPECT_EQ(appStoreLastBundleComponent("com.nemba.velaCast.extra"), "extra");
    EXPECT_EQ(bundleName("com.nemba.unknown"), QString());
    for (const char* version : {"6.2b1", "6.2A3", "0.9", "1.0d5"})
        EXPECT_TRUE(isPrereleaseVersion(add({{"CFBundleShortVersionString", version}}))) << version;
    EXPECT_FALSE(isPrereleaseVersion(add({{"CFBundleShortVersionString", "10.2"}})));
}

TEST(Versions, OrderFromDevelopmentToRelease) {
    const QStringList ascending{"0.9", "1.0d5", "1.0a1", "1.0b2", "1.0b10", "1.0rc1", "1.0fc2",
                                "1.0", "1.0.0", "1.0.1", "2.0",   "9.9",    "10.0"};
    for (int i = 0; i < ascending.size(); ++i)
        for (int j = 0; j < ascending.size(); ++j)
            EXPECT_EQ(compareVersion(ascending[i], ascending[j]), (i > j) - (i < j))
                << ascending[i].toStdString() << " and " << ascending[j].toStdString();
    EXPECT_EQ(compareVersion("1.0b2", "1.0B2"), 0);
    EXPECT_EQ(compareVersion("v1.0", "1.0", true), 0);
    EXPECT_EQ(compareVersion({}, "1.0"), -1);
    EXPECT_EQ(compareVersion("1.0", {}), 1);
    EXPECT_EQ(compareVersion({}, {}), 0);
}

TEST(Versions, TellTheSystemRelease) {
    struct {
        int major, minor;
        bool isBigSur, isCatalina, isLeopard;
    } cases[] = {{14, 0, true, true, true},   {11, 0, true, true, true},    {10, 16, true, true, true},
                 {10, 15, false, true, true}, {10, 4, false, false, false}, {9, 20, false, false, false}};
    const SystemVersion real = systemVersion();
    for (auto [major, minor, isBigSur, isCatalina, isLeopard] : cases) {
        overrideSystemVersion({major, minor});
        EXPECT_EQ(NMRunningOnBigSurOrHigher(), isBigSur) << major << '.' << minor;
        EXPECT_EQ(NMRunningOnCatalinaOrHigher(), isCatalina) << major << '.' << minor;
        EXPECT_EQ(NMRunningOnLeopardOrHigher(), isLeopard) << major << '.' << minor;
    }
    overrideSystemVersion({14, 2, 1, "23C71"});
    EXPECT_EQ(NMSystemVersionString(), "14.2.1 (23C71)");
    overrideSystemVersion(real);
}

} // namespace vela
