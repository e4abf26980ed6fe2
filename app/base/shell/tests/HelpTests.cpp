#include "app/base/shell/help/GuideWindow.h"
#include "app/base/shell/help/HYHelpButton.h"
#include "app/base/shell/help/HYHelpManager.h"
#include "app/base/shell/help/HelpTopics.h"
#include "libs/networking/NMOnlineDefaults.h"
#include "platform/ui/Desktop.h"

#include <QTextBlock>
#include <QTextBrowser>
#include <gtest/gtest.h>

namespace vela {
namespace {

// The online defaults, as they are while somebody keeps an online help.
struct OnlineHelp : ::testing::Test {
    NMOnlineDefaults& defaults = NMOnlineDefaults::sharedOnlineDefaults();
    void SetUp() override {
        defaults.setLocaleDefaults({QVariantMap{{NMLocaleNameKey, NMOnlineDefaults::currentUserLocale()},
                                                {"OnlineHelpBaseURLv6", "https://help.example/6/"}}});
    }
    void TearDown() override { defaults.setLocaleDefaults({}); }
};

TEST_F(OnlineHelp, ResolvesTopicsByTheOnlineDefaults) {
    auto& help = HYHelpManager::sharedManager();
    EXPECT_EQ(help.urlStringForHelpTopic("HYHTShowSettings"), "https://help.example/6/using-velacast/show-settings/");
    EXPECT_TRUE(help.urlForHelpTopic("HYHTNothing").isEmpty());
    EXPECT_EQ(HYHelpManager::processOnlineHelpURLString("https://templates.example/a"), "https://templates.example/a");
}

TEST_F(OnlineHelp, ButtonsOpenTheirAddressRatherThanTheirTopic) {
    QStringList opened;
    const auto before = setDesktopAnswerer([&](const QString&, const QStringList& what) {
        opened += what;
        return true;
    });
    std::unique_ptr<HYHelpButton> button(HYHelpButton::createWithHelpTopic("HYHTShowSettings"));
    button->click();
    button->helpURL = QUrl("https://nemba.example/own");
    button->click();
    button->helpURL = QUrl("file:///etc/passwd");
    button->click();
    ASSERT_EQ(opened.size(), 2);
    EXPECT_TRUE(opened[0].endsWith("using-velacast/show-settings/"));
    EXPECT_EQ(opened[1], "https://nemba.example/own");
    setDesktopAnswerer(before);
}

TEST(HelpWithoutAddress, IsTheGuideWithItsPages) {
    HYHelpManager::sharedManager().openOnlineHelpForTopic("HYHTShowSettings");
    auto* guide = static_cast<QTextBrowser*>(GuideWindow::shared().window());
    EXPECT_TRUE(guide->toPlainText().startsWith("A guide for operators"))
        << guide->toPlainText().left(80).toStdString();
    Q_EMIT guide->anchorClicked(QUrl("remote.md"));
    EXPECT_TRUE(guide->toPlainText().startsWith("Remote control"));
}

TEST(HelpWithoutAddress, IsTheHeadingThatTellsOfTheTopic) {
    auto* guide = static_cast<QTextBrowser*>(GuideWindow::shared().window());
    const auto hasHeading = [&](const QString& anchor) {
        for (QTextBlock block = guide->document()->begin(); block.isValid(); block = block.next())
            for (auto part = block.begin(); !part.atEnd(); ++part)
                if (part.fragment().charFormat().anchorNames().contains(anchor)) return true;
        return false;
    };
    for (const HelpTopic* topic = helpTopics; topic != helpTopics + helpTopicCount; ++topic) {
        if (*topic->address != '<') continue; // has an address
        const QString page = topic->guide;
        EXPECT_EQ(HYHelpManager::sharedManager().hasHelpForTopic(topic->key), !page.isEmpty()) << topic->key;
        if (page.isEmpty()) continue;
        HYHelpManager::sharedManager().openOnlineHelpForTopic(topic->key);
        EXPECT_TRUE(guide->source().toString().endsWith(page)) << topic->key;
        EXPECT_TRUE(!page.contains('#') || hasHeading(page.section('#', 1))) << page.toStdString();
    }
}

} // namespace
} // namespace vela
