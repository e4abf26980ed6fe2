#include "platform/testing/Testing.h"
#include "platform/ui/InstalledApplication.h"

#include <QDir>
#include <QScopeGuard>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace vela::testing {
namespace {

TEST(InstalledApplication, ThoseForAFilmAreListedByNameAndGetAllItsFilesAsTheyAre) {
    const QTemporaryDir folder;
    const auto write = [&](const QString& name, const QString& text) {
        QFile file(folder.filePath(name));
        QDir().mkpath(QFileInfo(file).path());
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(text.toUtf8());
    };
    const auto install = [&](const QString& where, const QString& name, const QString& lines,
                             const QString& files = "%U") {
        write(where + "/applications/" + name + ".desktop",
              "[Desktop Entry]\nType=Application\nName=" + name + "\nExec=cp %i " + files + " \"" +
                  folder.filePath("the copies") + "\"\n" + lines + "\n[Desktop Action other]\nName=Other\n");
    };
    const QString takesFilms = "MimeType=audio/mpeg;video/quicktime;";
    for (const char* name : {"player 9", "Removed"}) install("system", name, takesFilms);
    install("system", "Player 10", takesFilms, "%f"); // one at a time
    install("system", "Writer", "MimeType=text/plain;");
    install("user", "Removed", "Hidden=true");
    const QString name = "News $(date) 100%f.mov", further = "News 2.mov";
    for (const QString& file : {name, further}) write(file, "film");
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

    const QString gone = folder.filePath("gone.mov");
    for (const InstalledApplication& each : found) {
        SCOPED_TRACE(qPrintable(each.name));
        QDir copies(folder.filePath("the copies"));
        ASSERT_TRUE(copies.mkpath("."));
        EXPECT_FALSE(each.open({gone}));
        EXPECT_TRUE(each.open({folder.filePath(name), gone, folder.filePath(further)}));
        for (const QString& file : {name, further})
            EXPECT_TRUE(spinUntil([&] { return QFileInfo(copies.filePath(file)).size() == 4; })) << qPrintable(file);
        copies.removeRecursively();
    }
}

} // namespace
} // namespace vela::testing
