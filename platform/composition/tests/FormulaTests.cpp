#include "platform/composition/logic/Formula.h"

#include <QColor>
#include <QLocale>
#include <gtest/gtest.h>

using namespace vela;

TEST(Formula, Calculates) {
    const QVariantMap player{{"name", "Ada"}, {"scores", QVariantList{3, 5}}};
    const std::map<QString, QVariant> names{{"x", 4.0},      {"name", "Ada"},    {"on", true},
                                            {"nothing", {}}, {"player", player}, {"a.b", 7}};
    const std::pair<const char*, QVariant> cases[] = {
        {"1 + 2 * 3 - 4 / 2", 5.0},
        {"-x + 2 * -(1 - 3)", 0.0},
        {"10 - 3 - 2", 5.0},
        {"7 % 3", 1.0},
        {"-1 % 3", 2.0},
        {"x / 0", 0.0},
        {"nothing + 1", 1.0},
        {"x > 3 && !(x == 4)", false},
        {"x <= 4 || on", true},
        {"x != 4 ? 1 : on ? 2 : 3", 2.0},
        {"name + ' has ' + x", "Ada has 4"},
        {"'2' == 2", true},
        {"name == 'Ada'", true},
        {"'a' < 'b'", true},
        {"nothing == 0", true},
        {"a.b * 2", 14.0},
        {"member(player, 'scores.1')", 5},
        {"count(member(player, 'scores'))", 2.0},
        {"at(split('a,b', ','), 1)", "b"},
        {"join(split('a,b', ','), '-')", "a-b"},
        {"min(3, x, 5)", 3.0},
        {"clamp(9, 0, x)", 4.0},
        {"mix(10, 20, 0.25)", 12.5},
        {"round(2.345, 2)", 2.35},
        {"sin(90)", 1.0},
        {"upper(left(name, 2))", "AD"},
        {"left('a👍🏽b', 2) + '|' + left('a👍🏽b', 5) + '|' + right('नकि', 1)", "a|a👍🏽|कि"},
        {"left(name, 9) + right(name, 9) + left(name, -1) + right(name, 0) + right(name, 1)", "AdaAdaa"},
        {"left('नकि', pow(-1, 0.5))", ""},
        {"number('12.5 px')", 12.5},
        {"format(1234.5, '0,000.00')", "1,234.50"},
        {"format(7, '000')", "007"},
        {"format(-0.001, '0.0')", "0.0"},
        {"format(-12, '0')", "-12"},
        {"format(125, 'm:ss')", "2:05"},
        {"format(3725.5, 'hh:mm:ss.0')", "01:02:05.5"},
        {"format(-61, 'm:ss')", "-1:01"},
        {"format(pow(10, 999), '0')", ""},
        {"date(0, 'yyyy-MM-dd HH:mm', 'UTC')", "1970-01-01 00:00"},
        {"withAlpha('#ff0000', 0)", QColor(255, 0, 0, 0)},
        {"round(luminance('#f0a63c'), 2)", 0.46},
        {"random(1) == random(1) && random(1) != random(2)", true},
        {"true", true},
    };
    for (const auto& [text, expected] : cases) {
        const auto formula = Formula::parse(text);
        ASSERT_TRUE(formula) << qPrintable(formula.error().localizedDescription());
        std::vector<QVariant> values;
        for (const QString& name : formula->names()) values.push_back(names.at(name));
        const QVariant result = formula->evaluate(values);
        if (expected.typeId() == QMetaType::Double)
            EXPECT_NEAR(result.toDouble(), expected.toDouble(), 1e-9) << text;
        else
            EXPECT_EQ(result, expected) << text << " gives " << qPrintable(result.toString());
    }
}

// A few nodes that double what they get would fill the memory.
TEST(Formula, MakesNoTextOfAnyLength) {
    QVariant text = "ab";
    for (int i = 0; i < 24; ++i) text = Formula::parse("a + a")->evaluate({text});
    EXPECT_EQ(text.toString().size(), 1'000'000);
    const QVariant some = QString("ab").repeated(5'000);
    for (const char* formula : {"replace(a, 'a', a)", "replace(a, '', a)", "join(split(a, 'a'), a)"}) {
        const QString made = Formula::parse(formula)->evaluate({some}).toString();
        EXPECT_EQ(made.size(), 1'000'000) << formula;
        EXPECT_TRUE(made.endsWith("ab") || made.endsWith("ba")) << formula;
    }
    EXPECT_EQ(
        Formula::parse("replace('abab', 'b', '') + replace('ab', '', '-') + replace('ab', 'c', 'd')")->evaluate({}),
        "aa-a-b-ab");
}

TEST(Formula, WritesCapitalsAsTheUsersLanguage) {
    const QLocale before;
    const std::pair<QLocale::Language, const char*> cases[] = {{QLocale::English, "ISTANBUL"},
                                                               {QLocale::Turkish, "İSTANBUL"}};
    for (const auto& [language, expected] : cases) {
        QLocale::setDefault(QLocale(language));
        EXPECT_EQ(Formula::parse("upper('istanbul')")->evaluate({}), expected);
    }
    QLocale::setDefault(before);
}

TEST(Formula, TellsWhereItIsWrong) {
    const std::pair<QString, const char*> cases[] = {
        {"", "missing at the end, at character 1"},
        {"1 +", "character 4"},
        {"(1", "\")\" is missing"},
        {"1 2", "unexpected \"2\", at character 3"},
        {"'abc", "does not end"},
        {"1.2.3", "no number"},
        {"what(1)", "no function what"},
        {"clamp(1)", "clamp takes (x, low, high)"},
        {"a ? b", "\":\" is missing"},
        {QString(5000, u'('), "too many"},
        {QString(5000, u'-') + "1", "too many"},
        {"1" + QString("+1").repeated(500'000), "too long"},
        {"#", "unexpected"},
    };
    for (const auto& [text, expected] : cases) {
        const auto formula = Formula::parse(text);
        ASSERT_FALSE(formula) << qPrintable(text);
        EXPECT_TRUE(formula.error().localizedDescription().contains(expected))
            << qPrintable(formula.error().localizedDescription());
    }
}
