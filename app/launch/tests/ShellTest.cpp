#include "ShellTest.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/base/uikit/controls/HYTheme.h"
#include "app/launch/HYAppDelegate.h"
#include "app/launch/HYApplication.h"
#include "app/launch/preferences/SS_PrefsController.h"
#include "libs/networking/WebAddresses.h"
#include "platform/testing/Testing.h"
#include "platform/ui/Alert.h"

#include <QMenuBar>

namespace vela {

std::unique_ptr<QApplication> testing::makeApplication(int& argc, char** argv) {
    return std::make_unique<HYApplication>(argc, argv);
}

void ShellTest::SetUpTestSuite() {
    setHasDisplay(true);
    if (HYAppDelegate::shared()) return;
    setHasMakersServers(true);
    Alert::setAnswerer([](Alert&) { return Alert::FirstButton; });
    HYTheme::sharedTheme().applyToApplication();
    for (const char* step : {"QCPlugIns", "VirtualAudioDriverReset"}) // these have tests of their own
        LaunchSteps::withdraw(step);
    auto* delegate = new HYAppDelegate(*static_cast<HYApplication*>(qApp)); // until the process ends
    delegate->finishLaunching();
    // Without documents the preferences come up.
    EXPECT_TRUE(testing::spinUntil([] { return SS_PrefsController::shared().isVisible(); }));
    // When the last window with the menus has closed, the program ends.
    auto* window = new QWidget; // until the process ends
    delegate->makeMenuBar(window);
    window->show();
}

void ShellTest::TearDownTestSuite() {
    setHasDisplay(false);
}

QWidget* ShellTest::openPane(const QString& paneID) {
    selectPrefPane(paneID);
    auto& preferences = SS_PrefsController::shared();
    EXPECT_TRUE(testing::spinUntil([&] { return preferences.isVisible() && preferences.selectedPane() == paneID; }))
        << paneID.toStdString();
    return preferences.window();
}

} // namespace vela
