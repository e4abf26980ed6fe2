#include "platform/data/Json.h"
#include "platform/data/Values.h"

#include <gtest/gtest.h>
#include <limits>

namespace vela {
namespace {

TEST(Values, TakeNumbersForEachOtherAndNothingElse) {
    struct {
        QVariant value;
        std::optional<bool> asBool;
        std::optional<qint64> asInteger;
        std::optional<double> asDouble;
    } cases[] = {
        {true, true, 1, 1.0},
        {2.9, true, 2, 2.9},
        {-2.9f, true, -2, double(-2.9f)},
        {"5", {}, {}, {}},
        {QVariant(), {}, {}, {}},
        {jsonNull(), {}, {}, {}},
        {std::numeric_limits<qulonglong>::max(), true, {}, 18446744073709551615.0},
        {9223372036854775808.0, true, {}, 9223372036854775808.0},
        {-9223372036854775808.0, true, std::numeric_limits<qint64>::min(), -9223372036854775808.0},
    };
    for (auto& [value, asBool, asInteger, asDouble] : cases) {
        EXPECT_EQ(boolValue(value), asBool) << qPrintable(value.toString());
        EXPECT_EQ(integerValue(value), asInteger) << qPrintable(value.toString());
        EXPECT_EQ(doubleValue(value), asDouble) << qPrintable(value.toString());
    }
    EXPECT_FALSE(integerValue(std::numeric_limits<double>::quiet_NaN()));
    EXPECT_FALSE(stringValue(5));
    EXPECT_FALSE(stringListValue(QVariantList{"a", 1}));
    EXPECT_EQ(stringListValue(QVariantList{"a", "b"}), (QStringList{"a", "b"}));
    EXPECT_EQ(listValue(QStringList{"a"}), QVariantList{"a"});
}

TEST(Values, NumbersStandAtTheStartOfTexts) {
    struct {
        const char* text;
        qint64 integer;
        double decimal;
    } cases[] = {{" 12.5px", 12, 12.5},
                 {"+7", 7, 7},
                 {"-0.5", 0, -0.5},
                 {"0x10", 0, 0},
                 {"inf", 0, 0},
                 {"nan", 0, 0},
                 {"+-3", 0, 0},
                 {"1,5", 1, 1},
                 {"", 0, 0},
                 {"99999999999999999999", std::numeric_limits<qint64>::max(), 1e20}};
    for (auto& [text, integer, decimal] : cases) {
        EXPECT_EQ(leadingInteger(text), integer) << text;
        EXPECT_EQ(leadingDecimal(text), decimal) << text;
    }
}

TEST(Values, SizesAndRectanglesAreTexts) {
    EXPECT_EQ(stringFromSize({1920, 1080}), "{1920, 1080}");
    EXPECT_EQ(stringFromRect({-0.5, 100000, 0.1, 0}), "{{-0.5, 100000}, {0.1, 0}}");
    EXPECT_EQ(sizeFromString("{1920, 1080}"), QSizeF(1920, 1080));
    EXPECT_EQ(rectFromString(" {{-0.5,1e5}, { 0.1, 0}} "), QRectF(-0.5, 100000, 0.1, 0));
    for (const char* text : {"", "{}", "{1, 2", "{1, 2}}", "{1}", "{a, 2}", "{nan, 2}", "1, 2", "{1, 2, 3}"})
        EXPECT_FALSE(sizeFromString(text)) << text;
    EXPECT_FALSE(rectFromString("{1, 2}"));

    const QRectF rect(-0.5, 2, 1920, 1080);
    EXPECT_EQ(rectFromDictionary(dictionaryFromRect(rect)), rect);
    EXPECT_FALSE(rectFromDictionary({{"X", 1}, {"Y", 2}, {"Width", 3}}));
    EXPECT_FALSE(rectFromDictionary({{"X", 1}, {"Y", 2}, {"Width", 3}, {"Height", "4"}}));
}

TEST(Json, KeepsNumbersExactAndTellsNullFromNothing) {
    const QByteArray text =
        R"({"a":[9223372036854775807,18446744073709551615,-9223372036854775808,0.1,true,null],"b":"\u00e4\"\\\n/\u0001"})";
    auto value = readJson(text);
    ASSERT_TRUE(value) << qPrintable(value.error().localizedDescription());
    const QVariantList list = value->toMap()["a"].toList();
    EXPECT_EQ(list[0], std::numeric_limits<qlonglong>::max());
    EXPECT_EQ(list[1], std::numeric_limits<qulonglong>::max());
    EXPECT_TRUE(isJsonNull(list[5]));
    EXPECT_FALSE(isJsonNull(value->toMap()["missing"]));
    EXPECT_EQ(value->toMap()["b"].toString(), QStringLiteral("ä\"\\\n/\x01"));
    EXPECT_EQ(*readJson(*writeJson(*value)), *value);
    EXPECT_EQ(*readJson(*writeJson(*value, true)), *value);
    EXPECT_EQ(*writeJson(QVariantList{1.0, 100000.0, 1.5, QStringLiteral("\U0001F600")}),
              "[1,100000,1.5,\"\U0001F600\"]");
}

TEST(Json, RefusesWhatItCannotHold) {
    const QVariant impossible[] = {QVariant(), QDateTime::currentDateTime(), QByteArray("x"),
                                   std::numeric_limits<double>::infinity(),
                                   QVariantMap{{"a", QVariantList{std::numeric_limits<double>::quiet_NaN()}}}};
    for (auto& value : impossible) EXPECT_TRUE(writeJson(value).error().is(CocoaErrorDomain, 3840)) << value.typeName();
    const QByteArray damaged[] = {"",
                                  "{",
                                  "[1,]",
                                  "{\"a\" 1}",
                                  "{a:1}",
                                  "[1] 2",
                                  "nul",
                                  "-",
                                  "1.",
                                  "1e",
                                  "\"a",
                                  "\"\\u12\"",
                                  "\"\\x\"",
                                  "\"\xff\"",
                                  "\"a\nb\"",
                                  "1e999",
                                  QByteArray("[").repeated(1'000'000)};
    for (auto& text : damaged)
        EXPECT_TRUE(readJson(text).error().is(CocoaErrorDomain, 3840)) << text.left(20).constData();
}

} // namespace
} // namespace vela
