#include "app/window/opengl/CardChoice.h"
#include "app/window/opengl/HYRenderingEngineManager.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/testing/Testing.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Menu.h"

#include <gtest/gtest.h>

using namespace vela;

namespace {

const QString Key = "com.nemba.Marbeck.DefaultRendererID";
const GraphicsCard slow{7, "NVIDIA GeForce 9400M OpenGL Engine"}, fast{9, "NVIDIA GeForce 9600M GT OpenGL Engine"},
    software{11, "llvmpipe (LLVM 15.0.6, 256 bits)"}, ancient{13, "Intel GMA 950"};

Ref<HYRenderingEngineManager> managerOf(const QList<GraphicsCard>& cards, int stored) {
    UserDefaults::standard().remove(HYPresentWithOpenGL);
    UserDefaults::standard().setValue(Key, stored);
    return make<HYRenderingEngineManager>(cards);
}

} // namespace

TEST(CardChoice, BeginsWithTheStoredCardOrTheFirst) {
    const struct {
        QList<GraphicsCard> cards;
        int stored, used, storedAfter;
        bool presents;
    } cases[] = {{{slow, fast}, 9, 9, 9, true},
                 {{slow, fast}, 5, 7, 7, true},
                 {{software}, 0, 11, 11, false},
                 {{}, 9, 0, 9, false}};
    for (const auto& [cards, stored, used, storedAfter, presents] : cases) {
        const auto manager = managerOf(cards, stored);
        EXPECT_EQ(manager->usedRendererID(), used);
        EXPECT_EQ(UserDefaults::standard().integerValue(Key), storedAfter);
        EXPECT_EQ(manager->presentingCard() != nullptr, presents);
    }
}

TEST(CardChoice, IsMadeInTheMenuStoredAndAnnounced) {
    QList<int> screens;
    const Token token = NotificationCenter::shared().observe(
        HYRenderingEngineManagerVirtualScreenDidChangeNotification,
        [&](Notification& note) { screens.append(note.userInfo.value("virtualScreen").toInt()); });
    const auto manager = managerOf({slow, fast}, 0);
    Menu menu;
    menu.setNeedsUpdate([&](Menu& menu) { updateRendererSubmenu(menu, *manager); });
    menu.update();
    ASSERT_TRUE(menu.itemWithTitle("NVIDIA GeForce 9600M GT")->perform());
    menu.update();
    ASSERT_EQ(menu.items().size(), 2);
    EXPECT_EQ(menu.items()[0]->state(), ControlState::Off);
    EXPECT_EQ(menu.items()[1]->state(), ControlState::On);
    EXPECT_EQ(screens, QList<int>({0, 1}));
    EXPECT_EQ(UserDefaults::standard().integerValue(Key), 9);
}

TEST(CardChoice, WarnsOfSlowCardsAndSwitchesToTheFasterOne) {
    const struct {
        QList<GraphicsCard> cards;
        QString title;
        int usedAfter;
    } cases[] = {{{slow, fast}, "Running On Slow Graphics Processor.", 9},
                 {{slow}, {}, 7},
                 {{fast, slow}, {}, 9},
                 {{ancient}, "Slow Graphics Processor Found.", 13},
                 {{ancient}, {}, 13}}; // not again
    QString seen;
    const auto before = Alert::setAnswerer([&](Alert& alert) {
        seen = alert.messageText;
        alert.isSuppressed = alert.buttons.size() == 1;
        return Alert::FirstButton + int(alert.buttons.size()) - 1;
    });
    for (const auto& [cards, title, usedAfter] : cases) {
        seen.clear();
        const auto manager = managerOf(cards, 0);
        validateGPU(*manager);
        bool isServed = false;
        Queue::main().async([&] { isServed = true; });
        ASSERT_TRUE(vela::testing::spinUntil([&] { return isServed; }));
        EXPECT_EQ(seen, title);
        EXPECT_EQ(manager->usedRendererID(), usedAfter);
    }
    Alert::setAnswerer(before);
}
