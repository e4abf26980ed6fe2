#include "networking/NMOnlineDefaults.h"
#include "shell/help/HYHelpManager.h"

#include <gtest/gtest.h>

namespace vela {
namespace {

TEST(HYHelpManager, ResolvesTopicsByTheOnlineDefaults) {
    auto& defaults = NMOnlineDefaults::sharedOnlineDefaults();
    auto& help = HYHelpManager::sharedManager();
    const QString base = defaults.objectForKey("OnlineHelpBaseURLv6").toString();
    ASSERT_FALSE(base.isEmpty());
    EXPECT_EQ(help.urlStringForHelpTopic("HYHTShowSettings"), base + "using-velacast/show-settings/");
    EXPECT_TRUE(help.urlForHelpTopic("HYHTNothing").isEmpty());
    EXPECT_EQ(HYHelpManager::processOnlineHelpURLString("https://templates.example/a"), "https://templates.example/a");
}

} // namespace
} // namespace vela
