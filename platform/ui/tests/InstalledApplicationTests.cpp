#include "platform/testing/Testing.h"
#include "platform/ui/InstalledApplication.h"

#include <QDir>
#include <QScopeGuard>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace vela::testing {
namespace {

TEST(InstalledApplication, ThoseForAFilmAreListedByNameAndGetItsPathAsItIs) {
    const QTemporaryDir folder;
    const auto write = [&](const QString& name, const QString& text) {
        QFile file(folder.filePath(name));
        QDir().mkpath(QFileInfo(file).path());
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(text.toUtf8());
    };
    const auto install = [&](const QString& where, const QString& name, const QString& lines) {
        write(where + "/applications/" + name + ".desktop",
              "[Desktop Entry]\nType=Application\nName=" + name + "\nExec=cp %i %U \"" + folder.filePath("a copy") +
                  "\"\n" + lines + "\n[Desktop Action other]\nName=Other\n");
    };
    for (const char* name : {"Player 10", "player 9", "Removed"})
        install("system", name, "MimeType=audio/mpeg;video/quicktime;");
    install("system", "Writer", "MimeType=text/plain;");
    install("user", "Removed", "Hidden=true");
    const QString name = "News $(date) 100%f.mov";
    write(name, "film");
    QFile::link("/usr/share/mime", folder.filePath("system/mime")); // the kinds of files stay known

    const auto restore = qScopeGuard([home = qgetenv("XDG_DATA_HOME"), others = qgetenv("XDG_DATA_DIRS")] {
        qputenv("XDG_DATA_HOME", home);
        qputenv("XDG_DATA_DIRS", others);
    });
    qputenv("XDG_DATA_HOME", folder.filePath("user").toUtf8());
    qputenv("XDG_DATA_DIRS", folder.filePath("system").toUtf8());
    const auto found = InstalledApplication::thoseThatOpen(folder.filePath(name));
    ASSERT_EQ(found.size(), 2);
    EXPECT_EQ(found[0].name, "player 9");
    EXPECT_EQ(found[1].name, "Player 10");

    EXPECT_FALSE(found[0].open(folder.filePath("gone.mov")));
    EXPECT_TRUE(found[0].open(folder.filePath(name)));
    EXPECT_TRUE(spinUntil([&] { return QFileInfo(folder.filePath("a copy")).size() == 4; }));
}

} // namespace
} // namespace vela::testing
