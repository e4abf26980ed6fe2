#include "platform/data/Bundle.h"
#include "platform/data/Files.h"
#include "platform/data/Folders.h"
#include "platform/data/PropertyList.h"
#include "platform/data/UserDefaults.h"

#include <QDir>
#include <QFileInfo>
#include <QTemporaryDir>
#include <gtest/gtest.h>
#include <sys/stat.h>

namespace vela {
namespace {

TEST(Bundle, PrefersTheUsersLanguage) {
    const QTemporaryDir folder;
    auto write = [&](const QString& name, const QByteArray& text) {
        QDir().mkpath(QFileInfo(folder.filePath(name)).path());
        ASSERT_TRUE(writeFileAtomically(folder.filePath(name), text));
    };
    ASSERT_TRUE(writePropertyListFile(
        folder.filePath("Info.plist"),
        QVariantMap{{"CFBundleIdentifier", "com.example.test"}, {"CFBundleName", "Test"}, {"Other", 5}}));
    write("en.lproj/Localizable.json", R"({"Quit": "Quit it"})");
    write("de.lproj/Localizable.json", R"({"Quit": "Beenden", "number": 5})");
    write("de.lproj/InfoPlist.json", R"({"CFBundleName": "Versuch"})");
    write("de.lproj/help.html", "");
    write("help.html", "");
    write("presets/a.plist", "");

    UserDefaults::standard().setValue("AppleLanguages", QStringList{"fr-FR", "de-AT", "en"});
    const auto bundle = Bundle::atPath(folder.path());
    ASSERT_TRUE(bundle);
    EXPECT_EQ(bundle->preferredLocalization(), "de");
    EXPECT_EQ(bundle->localizedString("Quit"), "Beenden");
    EXPECT_EQ(bundle->localizedString("Open"), "Open");
    EXPECT_EQ(bundle->localizedString("number", "Number"), "Number");
    EXPECT_EQ(bundle->localizedString("Open", {}, "NoSuchTable"), "Open");
    EXPECT_EQ(bundle->information("CFBundleName"), "Versuch");
    EXPECT_EQ(bundle->information("Other"), 5);
    EXPECT_EQ(bundle->resource("help", "html"), folder.filePath("de.lproj/help.html"));
    EXPECT_EQ(bundle->resource("a.plist", {}, "presets"), folder.filePath("presets/a.plist"));
    EXPECT_EQ(bundle->resource("b", "plist"), QString());
    EXPECT_EQ(bundle->resources("html"), QStringList{folder.filePath("de.lproj/help.html")});
    UserDefaults::standard().remove("AppleLanguages");

    EXPECT_EQ(Bundle::withIdentifier("com.example.test"), nullptr);
    Bundle::add(*bundle);
    ASSERT_NE(Bundle::withIdentifier("com.example.test"), nullptr);
    EXPECT_EQ(Bundle::withIdentifier("com.example.test")->path(), folder.path());
    EXPECT_EQ(Bundle::withIdentifier("com.nemba.velaCast")->identifier(), "com.nemba.velaCast");
    EXPECT_FALSE(Bundle::atPath(folder.filePath("presets")));
}

TEST(Bundle, FoldersExistAndTheTemporaryOneIsPrivate) {
    EXPECT_TRUE(applicationSupportFolder().endsWith("/com.nemba.velaCast"));
    EXPECT_EQ(applicationSupportFolders().first(), applicationSupportFolder());
    for (const QString& folder : {applicationSupportFolder(), cachesFolder(), temporaryFolder()})
        EXPECT_TRUE(QFileInfo(folder).isDir());
    struct stat status;
    ASSERT_EQ(::stat(temporaryFolder().toUtf8(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0700u);
}

} // namespace
} // namespace vela
