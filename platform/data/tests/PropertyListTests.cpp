#include "platform/data/Files.h"
#include "platform/data/Json.h"
#include "platform/data/PropertyList.h"

#include <QDateTime>
#include <QTemporaryDir>
#include <QtEndian>
#include <cmath>
#include <ctime>
#include <gtest/gtest.h>
#include <limits>
#include <random>

namespace vela {
namespace {

constexpr PropertyListFormat formats[] = {PropertyListFormat::Binary, PropertyListFormat::Xml};

QDateTime date(int year, int month, int day, int second = 0) {
    return QDateTime(QDate(year, month, day), QTime(0, 0, second), Qt::UTC);
}

// Equal, and of the same types all the way down.
void expectSame(const QVariant& is, const QVariant& should) {
    ASSERT_STREQ(is.typeName(), should.typeName());
    if (should.typeId() == QMetaType::QVariantList) {
        ASSERT_EQ(is.toList().size(), should.toList().size());
        for (qsizetype i = 0; i < should.toList().size(); ++i) expectSame(is.toList()[i], should.toList()[i]);
    } else if (should.typeId() == QMetaType::QVariantMap) {
        ASSERT_EQ(is.toMap().keys(), should.toMap().keys());
        for (auto& key : should.toMap().keys()) expectSame(is.toMap()[key], should.toMap()[key]);
    } else if (should.typeId() == QMetaType::Double) {
        EXPECT_EQ(std::signbit(is.toDouble()), std::signbit(should.toDouble()));
        EXPECT_EQ(is.toDouble(), should.toDouble());
    } else {
        EXPECT_EQ(is, should) << qPrintable(is.toString()) << " / " << qPrintable(should.toString());
    }
}

QVariantMap everything() {
    const QVariantList integers{0ll,
                                1ll,
                                255ll,
                                256ll,
                                65535ll,
                                65536ll,
                                2147483648ll,
                                4294967295ll,
                                4294967296ll,
                                -1ll,
                                -129ll,
                                std::numeric_limits<qlonglong>::max(),
                                std::numeric_limits<qlonglong>::min(),
                                9223372036854775808ull,
                                std::numeric_limits<qulonglong>::max()};
    const QVariantList reals{0.0, -0.0, 1.0, 0.1, -1.5e-300, 1.7e308, double(INFINITY), -double(INFINITY)};
    const QVariantList dates{date(2001, 1, 1),      date(1, 1, 1),          date(4001, 1, 1, 59),
                             date(-44, 3, 15),      date(1969, 12, 31, 1),  date(25000, 2, 28),
                             date(290000000, 1, 1), date(-290000000, 1, 1), date(2000, 2, 29)};
    const QVariantList texts{"",
                             "plain",
                             QStringLiteral("Übung ↯ 😀"),
                             "<&>\"' ]]>",
                             "a\tb\nc\rd\x01",
                             QString(5000, u'x'),
                             QStringLiteral(" blanks stay ")};
    const QVariantList data{QByteArray(), QByteArray("\0\xff", 2), QByteArray(70000, 'z')};
    QVariantList many;
    for (int i = 0; i < 300; ++i) many.append(qlonglong(i));
    return {{"integers", integers},
            {"reals", reals},
            {"dates", dates},
            {"texts", texts},
            {"data", data},
            {"switches", QVariantList{true, false}},
            {"none", QVariantList()},
            {"", QVariantMap()},
            {QStringLiteral("Schlüssel"), QVariantMap{{"inner", many}}},
            {"reference", QVariant::fromValue(PropertyListUid{700})}};
}

TEST(PropertyList, KeepsEveryKindApart) {
    for (auto format : formats) {
        auto data = writePropertyList(everything(), format);
        ASSERT_TRUE(data);
        auto list = readPropertyList(*data);
        ASSERT_TRUE(list) << qPrintable(list.error().localizedDescription());
        EXPECT_EQ(list->format, format);
        expectSame(list->root, everything());
    }
}

TEST(PropertyList, ReadsWhatOthersWrite) {
    const QVariantMap expected{{"name", "Show"},
                               {"ok", true},
                               {"no", false},
                               {"n", 42ll},
                               {"big", ~0ull},
                               {"neg", -5ll},
                               {"r", 1.0},
                               {"d", QDateTime(QDate(1999, 12, 31), QTime(23, 59, 58), Qt::UTC)},
                               {"b", QByteArray("\0\1", 2)},
                               {"l", QVariantList{QStringLiteral("ü"), QVariant::fromValue(PropertyListUid{7})}},
                               {"m", QVariantMap()}};
    const QByteArray binary = QByteArray::fromBase64(
        "YnBsaXN0MDDbAQIDBAUGBwgJCgsMDQ4PEhMUFRYXGFFiU2JpZ1FkUWxRbVFuVG5hbWVTbmVnUm5vUm9rUXJCAAEUAAAAAAAAAAD/"
        "/////////zPBfihQIAAAAKIQEWEA/IAH0BAqVFNob3cT//////////sICSM/8AAAAAAAAAgfISUnKSstMjY5PD5BUlteYWNkZmt0"
        "dXYAAAAAAAABAQAAAAAAAAAZAAAAAAAAAAAAAAAAAAAAfw==");
    const QByteArray xml =
        R"(<?xml version='1.0' encoding="ISO-8859-1"?>
<!-- by hand --> <!DOCTYPE plist PUBLIC "-//x" "http://localhost/x>" [ <!ENTITY e "]>"> ]>
<plist version="1.0"><dict ><key>name</key><string>S&#x68;o<![CDATA[w]]></string><key>ok</key><true></true><key>no</key><false />
<key>n</key><integer> 0x2A </integer><key>big</key><integer>18446744073709551615</integer><key>neg</key><integer>-5</integer>
<key>r</key><real>+1</real><key>d</key><date>1999-12-31T23:59:58Z</date><key>b</key><data> AA
 E= </data><key>l</key><array><string>)"
        "\xFC"
        R"(</string><dict><key>CF$UID</key><integer>7</integer></dict></array><key>m</key><dict/></dict></plist>)";
    const QByteArray utf16 = [&] {
        const QString text = QString::fromLatin1(xml).replace("ISO-8859-1", "UTF-16");
        QByteArray result("\xFE\xFF");
        for (QChar c : text) result.append(char(c.unicode() >> 8)).append(char(c.unicode()));
        return result;
    }();
    for (auto& data : {binary, xml, utf16}) {
        auto list = readPropertyList(data);
        ASSERT_TRUE(list) << qPrintable(list.error().localizedDescription());
        expectSame(list->root, expected);
    }
}

TEST(PropertyList, AJsonNullLivesInTheBinaryFormatOnly) {
    const QVariantMap tree{{"format", jsonNull()}};
    EXPECT_TRUE(isJsonNull(readPropertyList(*writePropertyList(tree))->root.toMap()["format"]));
    EXPECT_FALSE(writePropertyList(tree, PropertyListFormat::Xml));
    for (auto format : formats) {
        EXPECT_FALSE(writePropertyList(QVariantMap{{"none", QVariant()}}, format));
        EXPECT_FALSE(writePropertyList(QVariantList{QDateTime()}, format));
    }
}

// A binary list of these objects, with references of one byte or two; the first is the root. An empty one lies where
// the next one does.
QByteArray binaryList(const QByteArrayList& objects, char referenceSize = 1) {
    QByteArray result("bplist00"), table;
    for (auto& object : objects) {
        const quint16 offset = qToBigEndian(quint16(result.size()));
        table.append(reinterpret_cast<const char*>(&offset), 2);
        result += object;
    }
    const quint64 numbers[] = {qToBigEndian(quint64(objects.size())), 0, qToBigEndian(quint64(result.size()))};
    result +=
        table + QByteArray(6, '\0') + '\2' + referenceSize + QByteArray(reinterpret_cast<const char*>(numbers), 24);
    return result;
}

TEST(PropertyList, RefusesDamagedFilesAtOnce) {
    QByteArrayList laughs; // each holds the next one ten times
    for (int i = 1; i < 15; ++i) laughs.append("\xAA" + QByteArray(10, char(i)));
    laughs.append(QByteArray("\xA0"));
    QByteArrayList deep;
    for (int i = 0; i < 250; ++i) deep.append("\xA1" + QByteArray(1, char(i + 1)));
    deep.append(QByteArray("\xA0"));
    ASSERT_TRUE(readPropertyList(binaryList(deep)));
    ASSERT_TRUE(readPropertyList(binaryList({"\xA2\1\1", "\xA1\2", "\x09"}))); // sharing as such is sound

    QByteArrayList oneBlob(201); // 200 objects in one place
    oneBlob.first() = "\xAF\x10\xC8";
    for (int i = 1; i <= 200; ++i) oneBlob.first() += char(i);
    oneBlob.last() = "\x4F\x11\x40\x40" + QByteArray(0x4040, 'x');
    // Each list holds the next. The root names one in the middle first, so that neither half is too deep by itself.
    const auto reference = [](int number) { return QByteArray(1, char(number >> 8)) + char(number); };
    QByteArrayList halves{"\xA2" + reference(400) + reference(1)};
    for (int i = 1; i < 800; ++i) halves.append("\xA1" + reference(i + 1));
    halves.append(QByteArray("\xA0"));

    const std::pair<const char*, QByteArray> cases[] = {
        {"nothing", ""},
        {"one blob under many numbers", binaryList(oneBlob)},
        {"deep through shared objects", binaryList(halves, 2)},
        {"the least year", "<plist><date>-9223372036854775808-01-01T00:00:00Z</date></plist>"},
        {"a huge fraction", "<plist><date>2001-01-01T00:00:00.1e300Z</date></plist>"},
        {"a picture", "\x89PNG\r\n"},
        {"holds itself", binaryList({"\xA1\1", QByteArray("\xA2\1\0", 3)})},
        {"grows without end", binaryList(laughs)},
        {"a length of 2^63", binaryList({"\xAF\x13\x80" + QByteArray(7, '\0')})},
        {"text that is cut off", binaryList({"\x5F\x11\x7F\xFF short"})},
        {"an object that is not there", binaryList({"\xA1\x07"})},
        {"a number as key", binaryList({QByteArray("\xD1\1\1"), QByteArray("\x10\x05")})},
        {"deep", QByteArray("<array>").repeated(1'000'000)},
        {"deep dictionaries", QByteArray("<dict><key>a</key>").repeated(1'000'000)},
        {"half a file", "<plist><dict><key>a</key><string>b</string>"},
        {"the wrong end", "<plist><dict></array></plist>"},
        {"entities", "<!DOCTYPE a [<!ENTITY a \"x\">]><plist><string>&a;</string></plist>"},
        {"a number that is too large", "<plist><integer>18446744073709551616</integer></plist>"},
        {"an impossible date", "<plist><date>2001-13-01T00:00:00Z</date></plist>"},
        {"letters in data", "<plist><data>!!</data></plist>"},
    };
    const auto start = std::clock(); // only what we use ourselves
    for (auto& [what, data] : cases) {
        auto list = readPropertyList(data);
        EXPECT_FALSE(list) << what;
        EXPECT_EQ(list.error().domain(), CocoaErrorDomain) << what;
    }
    EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC);

    QVariant nested = QVariantList();
    for (int i = 0; i < 2000; ++i) nested = QVariantList{nested};
    for (auto format : formats) {
        EXPECT_FALSE(writePropertyList(nested, format)); // no file that could not be read again
        const QByteArray whole = *writePropertyList(QVariantMap{{"a", QVariantList{"text", 5}}, {"b", 1.5}}, format);
        for (qsizetype length = 0; length < whole.size() - 1; ++length)
            EXPECT_FALSE(readPropertyList(whole.first(length))) << length;
    }
}

TEST(PropertyList, TheFurthestDatesStayOnTheirSide) {
    for (const char* year : {"-999999999", "999999999"}) {
        const auto read = readPropertyList("<plist><date>" + QByteArray(year) + "-01-01T00:00:00Z</date></plist>");
        ASSERT_TRUE(read);
        for (auto format : formats) {
            const auto again = readPropertyList(writePropertyList(read->root, format).valueOr({}));
            ASSERT_TRUE(again);
            EXPECT_EQ(again->root.toDateTime().toMSecsSinceEpoch() < 0, *year == '-') << year;
        }
    }
}

TEST(PropertyList, SurvivesRandomDamage) {
    std::mt19937 random(20);
    QVariantMap tree = everything();
    tree.remove("data");
    tree["texts"] = QVariantList{"short", QStringLiteral("größer")};
    for (auto format : formats) {
        const QByteArray whole = *writePropertyList(tree, format);
        for (int round = 0; round < 5000; ++round) {
            QByteArray data = whole;
            for (unsigned i = 0; i <= random() % 4; ++i) {
                const qsizetype at = qsizetype(random() % data.size());
                if (random() % 4)
                    data[at] = char(random());
                else if (random() % 2)
                    data.insert(at, data.mid(qsizetype(random() % data.size()), random() % 40));
                else
                    data.remove(at, random() % 10 + 1);
            }
            // What is taken for sound can be written and read again.
            const auto list = readPropertyList(data);
            const auto written = list ? writePropertyList(list->root) : list.error();
            EXPECT_TRUE(!written || readPropertyList(*written));
        }
    }
}

TEST(PropertyList, FailuresLeaveTheFileAsItWas) {
    const QTemporaryDir folder;
    const QString path = folder.filePath("list.plist");
    ASSERT_TRUE(writePropertyListFile(path, QVariantMap{{"a", 1}}));
    EXPECT_FALSE(writePropertyListFile(path, QVariantMap{{"a", QVariant()}}));
    EXPECT_EQ(readDictionaryFile(path)->value("a"), 1);
    ASSERT_TRUE(writePropertyListFile(path, QVariantList{1}, PropertyListFormat::Xml));
    const Error error = readDictionaryFile(path).error();
    EXPECT_TRUE(error.is(CocoaErrorDomain, 3840));
    EXPECT_TRUE(error.localizedDescription().contains(path));
    EXPECT_TRUE(readDictionaryFile(folder.filePath("none")).error().is(PosixErrorDomain, ENOENT));
}

} // namespace
} // namespace vela
