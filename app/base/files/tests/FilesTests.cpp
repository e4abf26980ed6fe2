#include "app/base/files/HYAssetReader.h"
#include "app/base/files/HYFCPInterchangeXML.h"
#include "app/base/files/HYQuickLookManager.h"

#include <QDir>
#include <QFile>
#include <QPixmap>
#include <QProcess>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vela;

TEST(HYAssetReader, HandsOutTheSoundOverAndOver) {
    QTemporaryDir folder;
    const QString path = folder.filePath("tone.wav");
    ASSERT_EQ(
        QProcess::execute("ffmpeg", {"-nostdin", "-loglevel", "error", "-f", "lavfi", "-i", "sine=r=8000:d=2.5", path}),
        0);
    auto reader = HYAssetReader::withUrl(QUrl::fromLocalFile(path));
    ASSERT_TRUE(reader);
    const SampleBufferRef first = reader->audioSample();
    ASSERT_TRUE(first);
    int frames = first->sampleCount;
    SampleBufferRef next;
    while ((next = reader->audioSample()) != first) frames += next->sampleCount;
    EXPECT_EQ(frames, 20000);
    EXPECT_FALSE(HYAssetReader::withUrlString(""));
    EXPECT_FALSE(HYAssetReader::withAssetName("nothing", "wav"));
}

TEST(HYQuickLookManager, ShowsDocumentsByTheirOwnPictures) {
    QTemporaryDir package;
    const HYQuickLookViewModel templates{{}, allTemplateCases}, recent{{}, allRecentCases};
    EXPECT_TRUE(recent.fetchQuickLookDocumentRepresentationImage(package.path()).isNull());
    const HYQuickLookViewModel withIcon{"velaCastDocument", allRecentCases};
    EXPECT_FALSE(withIcon.fetchQuickLookDocumentRepresentationImage(package.path()).isNull());
    ASSERT_TRUE(QDir(package.path()).mkdir("QuickLook"));
    auto save = [&](const char* name, int size) {
        QImage image(size, size, QImage::Format_RGB32);
        image.fill(Qt::blue);
        ASSERT_TRUE(image.save(package.filePath(name)));
    };
    auto width = [&](const HYQuickLookViewModel& model) {
        return model.fetchQuickLookDocumentRepresentationImage(package.path()).availableSizes().value(0).width();
    };
    save("QuickLook/Preview.jpg", 20);
    EXPECT_EQ(width(templates), 20);
    QFile drawing(package.filePath("QuickLook/Thumbnail.svg"));
    ASSERT_TRUE(drawing.open(QIODevice::WriteOnly));
    drawing.write("<svg xmlns='http://www.w3.org/2000/svg' width='5' height='5'><image href='/other.png'/></svg>");
    drawing.close();
    EXPECT_EQ(width(templates), 20) << "it shows other files of the user";
    ASSERT_TRUE(drawing.remove());
    save("QuickLook/SmallThumbnail.png", 10);
    EXPECT_EQ(width(templates), 10);
    EXPECT_EQ(width(recent), 20);
}

TEST(HYFCPInterchangeXML, DescribesAFilm) {
    EXPECT_EQ(HYFCPInterchangeXML::fileNameForMovieFile("Show.1.mov", "/films"), "/films/Show.1.xml");
    EXPECT_EQ(HYFCPInterchangeXML::fileNameForMovieFile("Show", "/films"), "/films/Show.xml");
    HYFCPInterchangeXML xml;
    xml.setMovieName("A & B");
    xml.setMovieURL(QUrl::fromLocalFile("/films/a b.mov"));
    xml.setMovieDuration(250);
    xml.setMovieTimebase(25);
    xml.setMovieTimecode("01:00:00:00");
    xml.setMovieUUID(HYFCPInterchangeXML::clipUUIDForMovieFile("a b.mov"));
    QTemporaryDir folder;
    ASSERT_TRUE(xml.writeToFile(folder.filePath("a.xml")));
    QFile file(folder.filePath("a.xml"));
    ASSERT_TRUE(file.open(QFile::ReadOnly));
    const QString text = QString::fromUtf8(file.readAll());
    for (const char* part : {"<!DOCTYPE xmeml>", "<name>A &amp; B</name>", "<pathurl>file:///films/a%20b.mov</pathurl>",
                             "<duration>250</duration>", "<timebase>25</timebase>", "<string>01:00:00:00</string>"})
        EXPECT_TRUE(text.contains(part)) << part;
    xml.setMovieName({});
    ASSERT_TRUE(xml.writeToFile(folder.filePath("b.xml")));
    EXPECT_FALSE(xml.writeToFile("/nowhere/a.xml"));
}
