#include "ShellTest.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/launch/HYAppDelegate.h"
#include "app/launch/preferences/HYPrefsDebug.h"
#include "app/launch/preferences/HYPrefsExtensions.h"
#include "app/launch/preferences/HYPrefsSoftwareUpdate.h"
#include "app/launch/preferences/SS_PrefsController.h"
#include "libs/accounts/protocols/AccountNotificationNames.h"
#include "libs/foundation/NMLog.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/testing/Pictures.h"
#include "platform/testing/Testing.h"
#include "platform/ui/Button.h"
#include "platform/ui/PopUpButton.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QCheckBox>
#include <QLabel>
#include <QTest>
#include <QToolButton>

// The preferences, used with mouse and keyboard.

namespace vela {
namespace {

class Preferences : public ShellTest {
protected:
    static PopUpButton* popup(QWidget* window, const QString& name) { return window->findChild<PopUpButton*>(name); }
    static void choose(PopUpButton* popup, const QString& title) {
        QTest::mouseClick(popup, Qt::LeftButton);
        QAbstractItemView* list = popup->view();
        ASSERT_TRUE(testing::spinUntil([&] { return list->isVisible(); }));
        list->setCurrentIndex(list->model()->index(popup->findText(title), 0));
        QTest::keyClick(list, Qt::Key_Return);
        ASSERT_TRUE(testing::spinUntil([&] { return !list->isVisible(); }));
    }
};

TEST_F(Preferences, ChoosingTheBufferSizeReachesSettingsAndEngines) {
    static const QString key = "HYUserDefaultsAudioGraphBufferSizeKey";
    int told = 0;
    const Token token = NotificationCenter::shared().observe(
        HYAudioGraphNotificationFrameBufferSizeChanged,
        [&](const Notification& n) { told = n.userInfo.value("HYAudioGraphNewFrameBufferSize").toInt(); });
    PopUpButton* sizes = popup(openPane("HYPrefsGeneral"), "audioBufferSizePopUpButton");
    ASSERT_TRUE(sizes);
    EXPECT_EQ(sizes->currentText(), "512");
    choose(sizes, "256");
    EXPECT_EQ(told, 256);
    EXPECT_EQ(UserDefaults::standard().integerValue(key), 256);

    // What the next start finds.
    UserDefaults::standard().synchronize();
    const QString file = qEnvironmentVariable("XDG_CONFIG_HOME") + "/com.nemba.velaCast.plist";
    EXPECT_EQ(UserDefaults::atPath(file)->integerValue(key), 256);
    SS_PrefsController::shared().close();
    sizes = popup(openPane("HYPrefsGeneral"), "audioBufferSizePopUpButton");
    EXPECT_EQ(sizes->currentText(), "256");

    // By the keyboard.
    sizes->setFocus();
    QTest::keyClick(sizes, Qt::Key_Down);
    EXPECT_EQ(told, 128);
    EXPECT_EQ(UserDefaults::standard().integerValue(key), 128);

    // A size that is not on offer stays.
    UserDefaults::standard().setValue(key, 1024);
    SS_PrefsController::shared().close();
    sizes = popup(openPane("HYPrefsGeneral"), "audioBufferSizePopUpButton");
    EXPECT_EQ(sizes->currentText(), "1024");
    EXPECT_EQ(sizes->count(), 6); // with the separator
    UserDefaults::standard().remove(key);
}

TEST_F(Preferences, PanesStandInTheirOrderAndAreDark) {
    SS_PrefsController::shared().close();
    QWidget* window = openPane("HYPrefsGeneral");
    QStringList shown;
    for (const QToolButton* button : window->findChildren<QToolButton*>())
        if (button->objectName().startsWith("HYPrefs")) shown += button->objectName();
    EXPECT_EQ(shown, QStringList({"HYPrefsGeneral", "HYPrefsExtensions", "HYPrefsSoftwareUpdate"}));

    for (const char* pane : {"HYPrefsGeneral", "HYPrefsExtensions", "HYPrefsSoftwareUpdate", "HYPrefsDebug"}) {
        window = openPane(pane);
        QApplication::processEvents();
        testing::checkPictures(*window, pane);
    }
    auto* general = window->findChild<QToolButton*>("HYPrefsGeneral");
    QTest::mouseClick(general, Qt::LeftButton);
    EXPECT_EQ(SS_PrefsController::shared().selectedPane(), "HYPrefsGeneral");
    EXPECT_EQ(window->windowTitle(), "General");
}

TEST_F(Preferences, LogLevelsCountAtOnceAndAtTheNextStart) {
    UserDefaults& defaults = UserDefaults::standard();
    defaults.setValue("HYLogDomainAudio", 2);
    SS_PrefsController::shared().close();
    QWidget* window = openPane("HYPrefsDebug");
    EXPECT_EQ(popup(window, "HYLogDomainAudio")->currentIndex(), 4);
    EXPECT_EQ(popup(window, "HYLogDomainMovies")->currentIndex(), 0);
    choose(popup(window, "HYLogDomainMovies"), popup(window, "HYLogDomainMovies")->itemText(1));
    EXPECT_EQ(defaults.value("HYLogDomainMovies"), QVariant(-1));
    EXPECT_EQ(NMLogDomainLevel(LogMovies), -1);
    choose(popup(window, "HYLogDomainAudio"), "Default");
    EXPECT_FALSE(defaults.isStored("HYLogDomainAudio"));
    EXPECT_EQ(NMLogDomainLevel(LogAudio), 1);
    defaults.remove("HYLogDomainMovies");

    bool isOn = false;
    const Token token = NotificationCenter::shared().observe(
        HYApplicationDebugFlagDidChange, [&](Notification&) { isOn = defaults.boolValue("HYObfuscateSensitiveData"); });
    for (QCheckBox* box : window->findChildren<QCheckBox*>())
        if (box->text() == "Hide sensitive texts") QTest::mouseClick(box, Qt::LeftButton, {}, {10, box->height() / 2});
    EXPECT_TRUE(isOn) << "told when it counts";
    defaults.remove("HYObfuscateSensitiveData");
    NMLogSetDomainLevel(LogMovies, 1);
}

struct Camera : CameraExtension {
    QString bundleVersion() const override { return "6.2"; }
    QString installedVersion() const override { return "6.1"; }
    void installExtension(Completion) override { asked += "install"; }
    void removeExtension(Completion) override { asked += "remove"; }
    void openApprovalSettings() override { asked += "approve"; }
    QStringList asked;
};
struct Driver : DevicePlugIn {
    void updateStatus() override {}
    bool isInstalled() const override { return installed; }
    bool isLatest() const override { return latest; }
    QString statusMessage() const override { return "Audio Driver 1.0(7) installed"; }
    void install() override { asked += "install"; }
    void remove() override { asked += "remove"; }
    bool installed = false, latest = false;
    QStringList asked;
};

TEST_F(Preferences, ExtensionsFollowTheirState) {
    auto camera = make<Camera>();
    auto driver = make<Driver>();
    VirtualDeviceAddOns::shared() = {camera, nullptr, driver};
    SS_PrefsController::shared().close();
    QWidget* window = openPane("HYPrefsExtensions");
    const auto button = [&](const QString& title) -> Button* {
        for (Button* each : window->findChildren<Button*>())
            if (each->isVisible() && each->text() == title) return each;
        return nullptr;
    };
    struct {
        ExtensionStatus status;
        const char *title, *text, *asks;
    } cases[] = {
        {ExtensionStatus::NotInstalled, "Install", "Virtual Camera Extension not installed", "install"},
        {ExtensionStatus::Installed, "Remove", "Virtual Camera Extension 6.2 installed", "remove"},
        {ExtensionStatus::OtherVersion, "Update",
         "Installed Virtual Camera Extension 6.1 doesn't match the required version 6.2! Please update the installed "
         "Virtual Camera Extension",
         "install"},
        {ExtensionStatus::AwaitingApproval, "Open Settings", "Virtual Camera Extension awaiting user approval",
         "approve"},
    };
    driver->installed = driver->latest = true; // its button says "Remove" and stands below
    for (const auto& [status, title, text, asks] : cases) {
        camera->asked.clear();
        camera->extensionStatus = int(status);
        ASSERT_TRUE(testing::spinUntil([&] { return button(title) != nullptr; })) << title;
        ASSERT_TRUE(testing::spinUntil([&] {
            const auto labels = window->findChildren<QLabel*>();
            return std::any_of(labels.begin(), labels.end(), [&](QLabel* label) { return label->text() == text; });
        })) << text;
        QTest::mouseClick(button(title), Qt::LeftButton);
        EXPECT_EQ(camera->asked, QStringList(asks));
    }
    testing::checkPictures(*window, "HYPrefsExtensions-full");

    driver->latest = false; // found out by looking once a second
    ASSERT_TRUE(testing::spinUntil([&] { return button("Update") != nullptr; }));
    testing::checkPictures(*window, "HYPrefsExtensions-outdated");
    QTest::mouseClick(button("Update"), Qt::LeftButton);
    QTest::mouseClick(button("Remove"), Qt::LeftButton);
    EXPECT_EQ(driver->asked, QStringList({"install", "remove"}));
    VirtualDeviceAddOns::shared() = {};
}

TEST_F(Preferences, TheOlderCameraPlugInCanBeRemovedAndThenHasGone) {
    auto plugIn = make<Driver>();
    plugIn->installed = true;
    VirtualDeviceAddOns::shared() = {nullptr, plugIn, nullptr};
    SS_PrefsController::shared().close();
    QWidget* window = openPane("HYPrefsExtensions");
    const auto isOffered = [&] {
        const auto labels = window->findChildren<QLabel*>();
        return std::any_of(labels.begin(), labels.end(), [](QLabel* label) {
            return label->isVisible() && label->text() == "Virtual Camera Plugin";
        });
    };
    EXPECT_TRUE(isOffered());
    plugIn->installed = false;
    EXPECT_TRUE(testing::spinUntil([&] { return !isOffered(); }));
    VirtualDeviceAddOns::shared() = {};
}

TEST_F(Preferences, ASignInReachesTheAccountsAndLeavesTheOpenPane) {
    openPane("HYPrefsExtensions");
    QStringList received;
    const Token token = NotificationCenter::shared().observe(NMAccountURLEventNotification, [&](Notification& event) {
        received += event.userInfo["URL"].toUrl().query();
        event.userInfo["handled"] = true;
    });
    EXPECT_TRUE(HYAppDelegate::shared()->handleURL(QUrl("velacast2://nmaccounts/twitch/oauth/redirect?code=1")));
    EXPECT_TRUE(testing::spinUntil([&] { return received == QStringList("code=1"); }));
    EXPECT_EQ(SS_PrefsController::shared().selectedPane(), "HYPrefsExtensions");

    SS_PrefsController::shared().close();
    HYAppDelegate::shared()->handleURL(QUrl("velacast2://nmaccounts/twitch/oauth/redirect?code=2"));
    EXPECT_TRUE(testing::spinUntil([&] { return received.size() == 2; }));
    EXPECT_TRUE(SS_PrefsController::shared().isVisible()) << "before the accounts get it";
}

TEST_F(Preferences, TheProfileLeavesOutWhatNamesTheApplication) {
    const auto entry = [](const char* key) { return QVariant(QVariantMap{{"key", key}, {"value", "x"}}); };
    EXPECT_EQ(HYPrefsSoftwareUpdate::withoutApplicationEntries(
                  {entry("feedtype"), entry("totalCores"), entry("lang"), entry("ID"), entry("locale")}),
              QVariantList({entry("totalCores"), entry("ID")}));
}

} // namespace
} // namespace vela
