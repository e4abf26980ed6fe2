#include "app/base/uikit/system/HYExceptionBridge.h"
#include "app/base/uikit/system/VideoRegion.h"

#include <gtest/gtest.h>

namespace vela {

TEST(VideoRegion, FollowsTheCountry) {
    struct {
        QLocale locale;
        int pictures;
    } cases[] = {{QLocale("en_US"), 30}, {QLocale("ja_JP"), 30}, {QLocale("es_MX"), 30},
                 {QLocale("de_DE"), 25}, {QLocale("en_GB"), 25}, {QLocale::c(), 30}};
    for (const auto& [locale, pictures] : cases)
        EXPECT_EQ(regionDefaultVideoFrameRate(locale), MediaTime(1, pictures)) << locale.name().toStdString();
}

TEST(HYExceptionBridge, TurnsExceptionsIntoErrors) {
    EXPECT_TRUE(HYExceptionBridge::catchException([] {}));
    const auto result = HYExceptionBridge::catchException([] {
        throw Exception("NSRangeException", "beyond", {{"index", 3}});
    });
    ASSERT_FALSE(result);
    EXPECT_TRUE(result.error().is("NSRangeException", 0));
    EXPECT_EQ(result.error().userInfo().value("index"), 3);
    EXPECT_FALSE(HYExceptionBridge::catchException([] { throw std::out_of_range("beyond"); }));
}

} // namespace vela
