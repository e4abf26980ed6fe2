#include "libs/foundation/Paths.h"

#include "libs/foundation/ExtendedAttributes.h"

#include <QDir>
#include <QLocale>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace vela {

class Paths : public ::testing::Test {
protected:
    QString path(const QString& name) { return folder_.filePath(name); }
    void write(const QString& name, const QByteArray& content = {}) {
        QDir().mkpath(QFileInfo(path(name)).path());
        QFile file(path(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
    }

    QTemporaryDir folder_;
};

TEST_F(Paths, SizeOfAFolderCountsAllBelowButNotBehindLinks) {
    write("package/a", QByteArray(10, 'x'));
    write("package/.deep/er/b", QByteArray(20, 'x'));
    write("large", QByteArray(1 << 20, 'x'));
    const quint64 size = fileSize(path("package"));
    EXPECT_GE(size, 30u);
    ASSERT_TRUE(QFile::link(path("large"), path("package/link")));
    ASSERT_TRUE(QFile::link(path("package"), path("package/round")));
    EXPECT_LT(fileSize(path("package")), size + (1 << 19));
    EXPECT_EQ(fileSize(path("large")), 1u << 20);
    EXPECT_EQ(fileSize(path("missing")), 0u);
}

TEST_F(Paths, ByteSizesUseTheLargestUnitAboveOne) {
    QLocale::setDefault(QLocale::c());
    struct {
        qint64 bytes;
        QString text;
    } cases[] = {{0, "0.0Bytes"},
                 {512, "512.0Bytes"},
                 {1024, "1024.0Bytes"},
                 {1536, "1.5KB"},
                 {qint64(3) << 20, "3.0MB"},
                 {qint64(1) << 40, "1024.0GB"},
                 {(qint64(1) << 40) * 5 / 2, "2.5TB"}};
    for (const auto& [bytes, text] : cases) EXPECT_EQ(byteSizeString(bytes), text);
    QLocale::setDefault(QLocale(QLocale::German));
    EXPECT_EQ(byteSizeString(1536), "1,5KB");
    QLocale::setDefault(QLocale::system());
}

TEST_F(Paths, FollowsLinksAndEndsCircles) {
    write("target");
    ASSERT_TRUE(QDir(folder_.path()).mkdir("sub"));
    ASSERT_EQ(symlink("../target", path("sub/relative").toUtf8()), 0);
    ASSERT_EQ(symlink("sub/relative", path("chain").toUtf8()), 0);
    ASSERT_EQ(symlink("two", path("one").toUtf8()), 0);
    ASSERT_EQ(symlink("one", path("two").toUtf8()), 0);
    ASSERT_EQ(symlink("nothing", path("dangling").toUtf8()), 0);

    EXPECT_EQ(pathByConditionallyResolvingSymlink(path("chain")), path("sub/relative"));
    EXPECT_EQ(pathByConditionallyResolvingSymlink(path("target")), QString());
    EXPECT_EQ(pathByResolvingSymlink(path("target")), path("target"));
    for (const auto resolve : {pathByIterativelyResolvingSymlinkOrAlias, pathByResolvingSymlinksAndAliases}) {
        EXPECT_EQ(QFileInfo(resolve(path("chain"))).canonicalFilePath(), QFileInfo(path("target")).canonicalFilePath());
        EXPECT_EQ(resolve(path("one")), QString());
        EXPECT_EQ(resolve(path("dangling")), QString());
        EXPECT_EQ(resolve(path("missing")), QString());
    }
    EXPECT_EQ(pathByResolvingSymlinksAndAliases("target"), QString()) << "a relative path";
}

TEST_F(Paths, RelativePathsCompareWholeNames) {
    struct {
        QString base, path;
        std::optional<QString> relative;
    } cases[] = {{"/a/b", "/a/b/c/d", "c/d"}, {"/a/b/", "/a/b/c", "c"},
                 {"/a/b", "/a/b", ""},        {"/a/b", "/a/bc", {}},
                 {"/a/b", "/a", {}},          {"/", "/a", "a"},
                 {"/a/b", "/a/b/../c", {}},   {"/a/b", "/x/b/c", std::nullopt}};
    for (const auto& [base, path, relative] : cases) {
        EXPECT_EQ(relativePathWithBasePath(base, path), relative) << path.toStdString();
        if (!relative) continue;
        EXPECT_EQ(absolutePathWithBasePath(base, *relative), path);
    }
}

TEST_F(Paths, ProposesFreeNames) {
    EXPECT_EQ(uniquePathForProposedPath(path("Take.mov")), path("Take.mov"));
    write("Take.mov");
    EXPECT_EQ(uniquePathForProposedPath(path("Take.mov")), path("Take-1.mov"));
    ASSERT_EQ(symlink("nothing", path("Take-1.mov").toUtf8()), 0); // a file written there would land elsewhere
    EXPECT_EQ(uniquePathForProposedPath(path("Take.mov")), path("Take-2.mov"));
    for (const auto& [name, next] :
         {std::pair("Take", "Take-1"), {".hidden", ".hidden-1"}, {"No. 5 live", "No. 5 live-1"}}) {
        write(name);
        EXPECT_EQ(uniquePathForProposedPath(path(name)), path(next));
    }
}

TEST_F(Paths, BuildsReplacementsOnTheSameVolume) {
    write("show.velacast");
    const auto url = URLToTempFolderOnSameVolume(QUrl::fromLocalFile(path("show.velacast")));
    ASSERT_TRUE(url);
    EXPECT_TRUE(QFileInfo(url->toLocalFile()).isDir());
    EXPECT_EQ(rename(path("show.velacast").toUtf8(), (url->toLocalFile() + "/moved").toUtf8()), 0);
    QDir(url->toLocalFile()).removeRecursively();
    EXPECT_FALSE(URLToTempFolderOnSameVolume(QUrl("https://nemba.example/show")));
}

TEST_F(Paths, AttributesComeBackAsTheyWere) {
    write("file");
    ExtendedAttributes attributes(path("file"));
    if (const auto set = attributes.setBoolValue(true, "flag"); !set)
        GTEST_SKIP() << "no attributes here: " << set.error().localizedDescription().toStdString();
    const QDateTime date(QDate(2024, 2, 29), QTime(12, 30, 15, 250), Qt::UTC);
    EXPECT_TRUE(attributes.setIntegerValue(-(qint64(1) << 40), "number"));
    EXPECT_TRUE(attributes.setStringValue("Größe", "text"));
    EXPECT_TRUE(attributes.setDateValue(date, "date"));
    EXPECT_TRUE(attributes.boolValue("flag"));
    EXPECT_EQ(attributes.integerValue("number"), -(qint64(1) << 40));
    EXPECT_EQ(attributes.stringValue("text"), "Größe");
    EXPECT_EQ(attributes.dateValue("date"), date);
    EXPECT_FALSE(attributes.dateValue("text").isValid()) << "no archive";

    EXPECT_TRUE(attributes.removeValue("flag"));
    EXPECT_FALSE(attributes.boolValue("flag"));
    EXPECT_EQ(attributes.integerValue("missing"), 0);
    EXPECT_TRUE(attributes.stringValue("missing").isNull());
}

} // namespace vela
