#include "ShellTest.h"
#include "app/base/uikit/controls/menus/HYMenu.h"
#include "app/launch/HYAppDelegate.h"
#include "app/launch/preferences/SS_PrefsController.h"
#include "app/launch/windows/HYNetworkStatsWindowController.h"
#include "platform/testing/Testing.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Button.h"

#include <QApplication>
#include <QTest>

namespace vela {
namespace {

class Leavings : public ShellTest {
protected:
    static void useEverything() {
        for (const char* pane : {"HYPrefsGeneral", "HYPrefsExtensions", "HYPrefsSoftwareUpdate", "HYPrefsDebug"})
            openPane(pane);
        for (Button* button : openPane("HYPrefsSoftwareUpdate")->findChildren<Button*>())
            if (button->text() == "Show Description…") button->click();
        const auto popover = [] { return widgetNamed("HYPrefsSoftwareUpdateDetailsView"); };
        EXPECT_TRUE(testing::spinUntil([&] { return popover() && popover()->isVisible(); }));
        Actions::send("showNetworkStats:");
        HYNetworkStatsWindowController::shared().close();
        for (MenuItem* item : HYAppDelegate::shared()->mainMenu().items()) {
            item->submenu()->popup({0, 0});
            item->submenu()->close();
        }
        const auto before = Alert::setAnswerer({});
        auto press = Timer::once(Queue::main(), Seconds(0.02), [] { QApplication::activeModalWidget()->close(); });
        Alert("Network lost", "").runModal();
        Alert("Save?", "").beginSheet(SS_PrefsController::shared().window(), [](int, bool) {});
        Alert::setAnswerer(before);
        SS_PrefsController::shared().close();
    }
    static QWidget* widgetNamed(const QString& name) {
        for (QWidget* widget : QApplication::allWidgets())
            if (widget->objectName() == name) return widget;
        return nullptr;
    }
};

// Whoever works all day opens windows a thousand times.
TEST_F(Leavings, WindowsLeaveNothingBehind) {
    QList<qsizetype> widgets;
    for (int round = 0; round < 5; ++round) {
        useEverything();
        QTest::qWait(50);
        QApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        widgets += QApplication::allWidgets().size();
    }
    EXPECT_TRUE(testing::spinUntil([&] { return QApplication::allWidgets().size() <= widgets[2]; }));
    openPane("HYPrefsGeneral");
}

} // namespace
} // namespace vela
