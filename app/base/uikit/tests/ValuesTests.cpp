#include "app/base/uikit/values/Addresses.h"
#include "app/base/uikit/values/HYMovingAverage.h"
#include "app/base/uikit/values/Lists.h"
#include "app/base/uikit/values/Texts.h"

#include <QFile>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace vela {

using Indexes = QList<int>;

TEST(Lists, FindRepeatedEntries) {
    EXPECT_TRUE(containsOnlyIdenticalObjects(QList<int>{}));
    EXPECT_TRUE(containsOnlyIdenticalObjects(QStringList{"a", "a"}));
    EXPECT_FALSE(containsOnlyIdenticalObjects(QList<int>{1, 1, 2}));
    EXPECT_FALSE(containsAtLeastOneDuplicateObject(QList<int>{1, 2, 3}));
    EXPECT_TRUE(containsAtLeastOneDuplicateObject(QList<int>{1, 2, 1}));
    EXPECT_TRUE(containsEqualObjects(QList<int>{1, 2}, QList<int>{3, 2}));
    EXPECT_FALSE(containsEqualObjects(QList<int>{1, 2}, QList<int>{}));
}

TEST(Lists, DifferenceTurnsOneIntoTheOther) {
    struct {
        QString from, to;
        Indexes common, removed, added;
    } cases[] = {{"abc", "acd", {0, 2}, {1}, {2}}, {"xy", "yx", {1}, {0}, {1}},      {"", "ab", {}, {}, {0, 1}},
                 {"ab", "", {}, {0, 1}, {}},       {"aab", "aba", {0, 2}, {1}, {2}}, {"abcabba", "cbabac", {}, {}, {}}};
    for (const auto& [from, to, common, removed, added] : cases) {
        const QList<QChar> one(from.begin(), from.end()), other(to.begin(), to.end());
        const ListDifference difference = indexesOfCommonElementsWithArray(one, other);
        if (!common.isEmpty() || !removed.isEmpty() || !added.isEmpty()) {
            EXPECT_EQ(difference.common, common) << from.toStdString();
            EXPECT_EQ(difference.removed, removed) << from.toStdString();
            EXPECT_EQ(difference.added, added) << from.toStdString();
        }
        QList<QChar> changed = one;
        for (qsizetype i = difference.removed.size(); i-- > 0;) changed.removeAt(difference.removed[i]);
        for (int index : difference.added) changed.insert(index, other[index]);
        EXPECT_EQ(changed, other) << from.toStdString();
    }
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // they end the program instead
TEST(Lists, SayWhenTheyAreTooLongToCompare) {
    const QList<char> endless(8 << 20, 'a'); // the table would not fit any machine
    try {
        indexesOfCommonElementsWithArray(endless, endless);
        FAIL();
    } catch (const Exception& exception) {
        EXPECT_EQ(exception.name(), "NSMallocException");
        EXPECT_TRUE(exception.reason().startsWith("Unable to allocate 281")) << exception.what();
    }
}
#endif

TEST(Texts, EditDistance) {
    struct {
        QString one, other;
        int distance;
    } cases[] = {{"kitten", "sitting", 3}, {"ABC", "abc", 0}, {"abc", {}, 3}, {"", "abcd", 4}, {"flaw", "lawn", 2}};
    for (const auto& [one, other, distance] : cases) EXPECT_EQ(levenshteinDistance(one, other), distance);
    EXPECT_EQ(descriptionUsing({1920.7, 1080}, "x"), "1920x1080");
}

TEST(Texts, RecordingsGetFreeNames) {
    QTemporaryDir folder;
    const auto url = [&](const char* name) { return QUrl::fromLocalFile(folder.filePath(name)); };
    bool isNumbered = true;
    EXPECT_EQ(hy_uniqueFileURL(url("Take.mov"), &isNumbered), url("Take.mov"));
    EXPECT_FALSE(isNumbered);
    for (const char* name : {"Take.mov", "Take 2.mov"})
        ASSERT_TRUE(QFile(folder.filePath(name)).open(QIODevice::WriteOnly));
    EXPECT_EQ(hy_uniqueFileURL(url("Take.mov"), &isNumbered), url("Take 3.mov"));
    EXPECT_TRUE(isNumbered);
}

TEST(Addresses, AreCheckedAndMended) {
    for (const char* valid : {"0.0.0.0", "192.168.1.255"}) EXPECT_TRUE(isValidIPv4Address(valid)) << valid;
    for (const char* wrong : {"", "1.2.3", "1.2.3.256", "1.2.3.4 ", "::1"})
        EXPECT_FALSE(isValidIPv4Address(wrong)) << wrong;
    EXPECT_TRUE(isValidIPAddress("fe80::1"));
    EXPECT_FALSE(isValidIPAddress("nemba.example"));

    const std::pair<const char*, const char*> salvaged[] = {{"192.168.1.300", "192.168.1.255"},
                                                            {"10.0", "10.0.1.1"},
                                                            {"letters", "1.1.1.1"},
                                                            {"1..2", "1..2.1"},
                                                            {" 10.0.0.7:80", "10.0.0.255"},
                                                            {"1.2.3.4", "1.2.3.4"},
                                                            {"1.2.3.99999999999999999999", "1.2.3.255"}};
    for (const auto& [typed, meant] : salvaged) EXPECT_EQ(salvageIPv4(typed), meant);

    EXPECT_EQ(URLHost("rtmp://live.nemba.example/app"), "live.nemba.example");
    EXPECT_EQ(URLHost("no address"), "unkown");
    const QString own = localIPv4Address();
    EXPECT_TRUE(own.isEmpty() || (isValidIPv4Address(own) && !own.startsWith("127"))) << own.toStdString();
}

TEST(HYMovingAverage, HoldsTheLastSamples) {
    HYMovingAverage average(3);
    EXPECT_EQ(average.currentAverage(), 0);
    for (auto [value, expected] : {std::pair(3., 3.), {6., 4.5}, {9., 6.}, {12., 9.}})
        EXPECT_EQ(average.averageWith(value), expected);
    average.resizeWithElementCapacity(5);
    EXPECT_EQ(average.averageWith(14), 10);

    HYMovingAverage halfFull(4);
    halfFull.averageWith(1);
    halfFull.averageWith(3);
    halfFull.resizeWithElementCapacity(2);
    EXPECT_EQ(halfFull.averageWith(5), 4);

    const QList<double> points{1, 2, 3, 4};
    EXPECT_EQ(*HYMovingAverage::averageDataPoints(points, 2, false), (QList<double>{1, 1.5, 2.5, 3.5}));
    EXPECT_EQ(*HYMovingAverage::averageDataPoints(points, 2, true), (QList<double>{2.5, 3.5}));
    EXPECT_FALSE(HYMovingAverage::averageDataPoints(points, 5, true));
}

} // namespace vela
