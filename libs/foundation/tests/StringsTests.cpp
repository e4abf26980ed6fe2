#include "libs/foundation/CSRegex.h"
#include "libs/foundation/EmailAddresses.h"
#include "libs/foundation/NMPlistLocalizer.h"
#include "libs/foundation/Strings.h"
#include "platform/data/Files.h"

#include <QDir>
#include <QTemporaryDir>
#include <gtest/gtest.h>
#include <regex.h>

namespace vela {
namespace {

TEST(Strings, FourCharacterCodes) {
    EXPECT_EQ(NM_stringWithFourCharCode(0x32767579), "2vuy");
    EXPECT_EQ(NM_stringWithFourCharCode(1), "1");
    EXPECT_EQ(NM_stringWithFourCharCode(0xFFFFFFFF), "4294967295");
    EXPECT_TRUE(NM_stringWithFourCharCode(1, false).isNull());
    const std::pair<const char*, quint32> cases[] = {
        {"2vuy", 0x32767579}, {"1234", 0x31323334}, {"12345", 12345}, {"4294967297", 1},
        {"abc", 0},           {"äbc", 0},           {"", 0}};
    for (auto [text, code] : cases) EXPECT_EQ(NM_fourCharCode(text), code) << text;
}

TEST(Strings, DigestsAndAddresses) {
    EXPECT_EQ(md5(QStringLiteral("Größe")), "d248453369cf82a6a64617f1357089c5");
    EXPECT_EQ(md5(""), "d41d8cd98f00b204e9800998ecf8427e");
    EXPECT_TRUE(matchedByPattern(UUIDString(), "^[0-9A-F]{8}(-[0-9A-F]{4}){3}-[0-9A-F]{12}$"));
    int value = 0;
    EXPECT_EQ(ptrValue(stringWithPtr(&value)), &value);
    EXPECT_EQ(ptrValue("1F rest"), reinterpret_cast<void*>(0x1F));
    EXPECT_EQ(ptrValue("rest"), nullptr);
}

TEST(Strings, NamesThatNobodyHas) {
    const QStringList taken{"Layer", "Layer 2", "Layer Copy", "Logo"};
    struct {
        QString text, annotation, unique;
    } cases[] = {{"New", "", "New"},
                 {"Layer", "", "Layer 3"},
                 {"Logo", "Copy", "Logo Copy"},
                 {"Layer", "Copy", "Layer Copy 2"},
                 {"Layer Copy", "Copy", "Layer Copy 2"}};
    for (const auto& [text, annotation, unique] : cases)
        EXPECT_EQ(uniqueStringByIncrementing(
                      text, [&](auto& name) { return taken.contains(name); }, annotation),
                  unique);
}

TEST(Strings, NamesAreOrderedAsPeopleExpect) {
    const QStringList ordered{
        "",    "Take 2", "take 9", "Take 10", "Take 10 b", QStringLiteral("Ｔａｋｅ 11"), "take 100000000000000000000",
        "Tale"};
    for (qsizetype i = 1; i < ordered.size(); ++i) {
        EXPECT_LT(caseInsensitiveNumericCompare(ordered[i - 1], ordered[i]), 0) << qPrintable(ordered[i]);
        EXPECT_GT(caseInsensitiveNumericCompare(ordered[i], ordered[i - 1]), 0) << qPrintable(ordered[i]);
    }
    EXPECT_EQ(caseInsensitiveNumericCompare("a", "a"), 0);
    EXPECT_NE(caseInsensitiveNumericCompare("a", "A"), 0); // some order, always the same
    EXPECT_LT(caseInsensitiveNumericLastPathComponentCompare("/z/a1", "/a/A2/"), 0);
}

TEST(CSRegex, CountsCharacters) {
    const QString text = QStringLiteral("größe: 12 😀 und 345");
    const CSRegex digits("[0-9]+");
    EXPECT_EQ(digits.rangeOfMatchInString(text), (CSRegex::Range{7, 2}));
    EXPECT_EQ(digits.allMatchedSubstringsOfString(text), (QStringList{"12", "345"}));
    EXPECT_EQ(digits.splitString(text), (QStringList{QStringLiteral("größe: "), QStringLiteral(" 😀 und "), ""}));
    EXPECT_EQ(substringMatchedByPattern(text, QStringLiteral("gr.ße")), QStringLiteral("größe"));
    EXPECT_TRUE(substringMatchedByPattern(text, "x").isNull());
    EXPECT_EQ(componentsSeparatedByPattern("a, b", ";"), QStringList{"a, b"});
    EXPECT_EQ(substringsCapturedByPattern("key=value", "(k[a-z]*)=(x)?([a-z]*)"),
              (QStringList{"key=value", "key", "", "value"}));
    EXPECT_EQ(substringsCapturedByPattern("a", "b"), std::nullopt);
    EXPECT_TRUE(matchedByPattern("ABC", "b", REG_ICASE));
    EXPECT_EQ(componentsSeparatedByPattern("baac", "a*"), (QStringList{"b", "c"})); // comes to an end
    EXPECT_EQ(allSubstringsMatchedByPattern("aaa", "^a"), QStringList{"a"});
    EXPECT_EQ(rangeMatchedByPattern("", "^$"), (CSRegex::Range{0, 0}));
}

TEST(CSRegex, SaysWhatIsWrongWithAPattern) {
    try {
        CSRegex("(");
        FAIL();
    } catch (const Exception& exception) {
        EXPECT_EQ(exception.name(), "CSRegexException");
        EXPECT_TRUE(exception.reason().startsWith("Could not compile regex \"(\": "));
    }
    const QString text = "a.b*(c)[d]{e}|^$?+\\";
    EXPECT_EQ(escapedPattern("1.5"), "1\\.5");
    EXPECT_EQ(substringMatchedByPattern(text, escapedPattern(text)), text);
}

TEST(EmailAddresses, FaultsAreNamed) {
    for (const char* address : {"me@example.com", " me@example.museum\n", "a+b@x-y.co.uk"}) {
        EXPECT_TRUE(isValidEmailAddress(address)) << address;
        EXPECT_TRUE(isValidEmailAddressWithError(address)) << address;
    }
    const std::pair<const char*, int> cases[] = {
        {"", 1001},           {"me", 1001},         {"@a.com", 1101},       {"m e@a.com", 1110},
        {"mü@a.com", 1111},   {"m,e@a.com@", 1112}, {"me@a", 1002},         {"m.e@a", 1003},
        {"me@a.com.", 1301},  {"me@a.c", 1305},     {"me@a.example", 1306}, {"me@a.c0m", 1302},
        {"me@a.c m", 1310},   {"me@a.c-m", 1311},   {"me@a.c,m", 1312},     {"me@.com", 1201},
        {"me@a b.com", 1210}, {"me@a_b.com", 1211}, {"me@a,b.com", 1212}};
    for (auto [address, code] : cases) {
        const Error error = isValidEmailAddressWithError(address).error();
        EXPECT_TRUE(error.is(NMEmailValidationErrorDomain, code)) << address << " " << error.code();
        EXPECT_FALSE(error.localizedFailureReason().contains("%C"));
    }
    const Error error = isValidEmailAddressWithError("mü@a.com").error();
    EXPECT_EQ(error.localizedDescription(), "Mailbox name contains unallowed character.");
    EXPECT_TRUE(error.localizedFailureReason().contains(QStringLiteral("\"ü\"")));
}

TEST(NMPlistLocalizer, TranslatesTextsButNoKeys) {
    const QTemporaryDir folder;
    QDir(folder.path()).mkdir("en.lproj");
    ASSERT_TRUE(writeFileAtomically(folder.filePath("en.lproj/Titles.json"), R"({"HELLO": "Hello"})"));
    const Bundle bundle(folder.path(), {});
    const QVariantMap list{{"HELLO", QVariantList{"HELLO", 5, QVariantMap{{"a", "HELLO"}}, "OTHER"}}};
    const QVariantMap expected{{"HELLO", QVariantList{"Hello", 5, QVariantMap{{"a", "Hello"}}, "OTHER"}}};
    EXPECT_EQ(NMPlistLocalizer::localizePlist(list, "Titles", bundle), QVariant(expected));
}

} // namespace
} // namespace vela
