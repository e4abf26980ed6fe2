#include "app/base/files/HYPlaylistParser.h"

#include <QDir>
#include <QFile>
#include <QTemporaryDir>
#include <ctime>
#include <gtest/gtest.h>

using namespace vela;

namespace {

struct Playlist {
    QUrl write(const QByteArray& text) const {
        QFile file(folder.filePath("list"));
        EXPECT_TRUE(file.open(QFile::WriteOnly | QFile::Truncate));
        file.write(text);
        return QUrl::fromLocalFile(file.fileName());
    }
    QTemporaryDir folder;
};

QString summary(const Result<QVariantList>& records) {
    if (!records) return records.error().domain();
    QStringList lines;
    for (const QVariant& entry : *records) {
        const QVariantMap record = entry.toMap();
        lines << QStringList{record.value(HYPlaylistParserTrackNumber).toString(),
                             record.value(HYPlaylistParserTrackURL).toUrl().toLocalFile(),
                             record.value(HYPlaylistParserTrackArtist).toString(),
                             record.value(HYPlaylistParserTrackTitle).toString(),
                             record.value(HYPlaylistParserTrackDuration).toString()}
                     .join('|');
    }
    return lines.join('\n');
}

} // namespace

TEST(HYPlaylistParser, ReadsM3U) {
    Playlist playlist;
    const QString folder = playlist.folder.path();
    const struct {
        QByteArray text;
        QString expected;
    } cases[] = {
        {"#EXTM3U\n#EXTINF:123,Artist - Song\n/m/a.mp3", "|/m/a.mp3|Artist|Song|123"},
        {"#EXTM3U\r\n#EXTINF:12.5,Artist - Song\r\n/m/a%20b#1.mp3\r\n", "|/m/a%20b#1.mp3|Artist|Song|12.5"},
        {"#EXTM3U\n/m/plain.mp3\n#EXTINF:x,Song\n/m/a.mp3\n#EXTINF:1,A - B - C\n/m/b.mp3",
         "|/m/plain.mp3|||\n|/m/a.mp3|||0\n|/m/b.mp3|||1"},
        {"Music/a.mp3\n../b.mp3\nMusic\\c.mp3\nfile:///m/d%20e.mp3\n#f.mp3",
         QStringLiteral("|%1/Music/a.mp3|||\n|%1/../b.mp3|||\n|%1/Music/c.mp3|||\n|/m/d e.mp3|||").arg(folder)},
        {"#EXTM3U\n/m/Gr\xfc\xdf"
         "e.mp3",
         QStringLiteral("|/m/Grüße.mp3|||")},
        {"#EXTM3U\n#EXTINF:1,A - B", ""},
        {"#EXTM3U\n#EXTINF:1,A - B\n\n", ""},
        {"\n#EXTM3U\n", ""},
    };
    for (auto& [text, expected] : cases) EXPECT_EQ(summary(HYPlaylistParser::parseM3U(playlist.write(text))), expected);
    for (const char* missing : {"", "/nowhere.m3u"})
        EXPECT_EQ(summary(HYPlaylistParser::parseM3U(QUrl::fromLocalFile(missing))), "M3U Parsing");
}

TEST(HYPlaylistParser, ReadsPLS) {
    Playlist playlist;
    const struct {
        QByteArray text;
        QString expected;
    } cases[] = {
        {"[playlist]\nFile1=/m/a.mp3\nTitle1=Song\nLength1=12\nNumberOfEntries=2", "1|/m/a.mp3||Song|12"},
        {"[playlist]\nNumberOfEntries=1\nFile1=/m/a=b.mp3", "1|/m/a|||"},
        {"[playlist]\nNumberOfEntries=4000000000\nFile1=/m/a.mp3", "1|/m/a.mp3|||"},
        {"[playlist]\nNumberOfEntries\nFile1", ""},
        {"[playlist]\nNumberOfEntries=2\nFile12=/m/b.mp3\nFile1=/m/a.mp3\nFile2=/m/c.mp3",
         "1|/m/b.mp3|||\n2|/m/c.mp3|||"},
        {"File1=/m/a.mp3\nNumberOfEntries=1", ""},
    };
    for (auto& [text, expected] : cases) EXPECT_EQ(summary(HYPlaylistParser::parsePLS(playlist.write(text))), expected);
}

TEST(HYPlaylistParser, ReadsLongPLSAtOnce) {
    constexpr int count = 20000;
    QByteArray text = "[playlist]\nNumberOfEntries=" + QByteArray::number(count);
    for (int i = 1; i <= count; ++i) text += "\nFile" + QByteArray::number(i) + "=/m/" + QByteArray::number(i);
    Playlist playlist;
    const QUrl url = playlist.write(text);
    const auto start = std::clock(); // only what we use ourselves
    auto records = HYPlaylistParser::parsePLS(url);
    EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC); // a search through all lines for each entry takes far longer
    ASSERT_EQ(records->size(), count);
    EXPECT_EQ(records->last().toMap().value(HYPlaylistParserTrackURL).toUrl().toLocalFile(), "/m/20000");
}

TEST(HYPlaylistParser, ReadsFoldersByExactTypeInTheOrderOfNames) {
    QTemporaryDir folder;
    for (const char* name : {"10.mov", "Film.mov", "9.mov", "notes.txt", "a.mov", ".hidden.mov"})
        EXPECT_TRUE(QFile(folder.filePath(name)).open(QFile::WriteOnly));
    EXPECT_TRUE(QDir(folder.path()).mkdir("more.mov"));
    auto records = HYPlaylistParser::parseFolder(QUrl::fromLocalFile(folder.path()), {"com.apple.quicktime-movie"});
    ASSERT_TRUE(records);
    QStringList names;
    for (const QVariant& record : *records)
        names.append(record.toMap().value(HYPlaylistParserTrackURL).toUrl().fileName());
    EXPECT_EQ(names, (QStringList{"9.mov", "10.mov", "a.mov", "Film.mov"}));
    EXPECT_FALSE(HYPlaylistParser::parseFolder(QUrl::fromLocalFile("/nowhere"), {}));
}
