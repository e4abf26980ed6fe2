#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/base/uikit/controls/panes/HYHeightCollapsibleViewController.h"
#include "app/base/uikit/controls/panes/HYUserInfoViewController.h"
#include "app/base/uikit/controls/tables/HYTableView.h"
#include "app/base/uikit/controls/views/HYThemeView.h"
#include "app/base/uikit/controls/windows/Panels.h"
#include "platform/object/Property.h"
#include "platform/testing/Pictures.h"
#include "platform/testing/Testing.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Alert.h"
#include "platform/ui/FilePanels.h"
#include "platform/ui/Menu.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/SegmentedControl.h"
#include "platform/ui/TextField.h"

#include <QApplication>
#include <QCheckBox>
#include <QFormLayout>
#include <QGraphicsEffect>
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QRadioButton>
#include <QTest>
#include <gtest/gtest.h>

// Whole windows in the dark look. With VELA_GALLERY set, their pictures are kept in that folder.

namespace vela {
namespace {

class WindowGallery : public ::testing::Test {
protected:
    static void SetUpTestSuite() {
        HYTheme::sharedTheme().applyToApplication();
        setHasDisplay(true);
    }
    static void TearDownTestSuite() { setHasDisplay(false); }
};

TEST_F(WindowGallery, Alert) {
    auto close = Timer::once(Queue::main(), Seconds(0.1), [] {
        QWidget* alert = QApplication::activeModalWidget();
        testing::checkPictures(*alert, "alert");
        alert->close();
    });
    Alert alert("The recording \"Evening Show\" could not be written.",
                "The disk is full. Free some space, or choose another folder for recordings.",
                {"Choose Folder…", "Cancel", "Show in Files"});
    alert.style = Alert::Critical;
    alert.showsSuppressionButton = true;
    EXPECT_EQ(alert.runModal(), Alert::SecondButton);
}

TEST_F(WindowGallery, OpenPanel) {
    QWidget window;
    window.show();
    OpenPanel panel;
    panel.title = "Add Media";
    panel.message = "Choose films, pictures or playlists.";
    panel.folder = qEnvironmentVariable("VELA_SOURCE_DIR");
    panel.begin(&window, [](const QStringList&) {});
    QWidget* shown = QApplication::activeModalWidget();
    EXPECT_FALSE(testing::spinUntil([&] { return !shown->isVisible(); }, 300));
    testing::checkPictures(*shown, "openpanel");
}

TEST_F(WindowGallery, Menu) {
    Menu menu;
    menu.addItem("New Show…", {}, QKeySequence("Ctrl+N"))->setHandler([](MenuItem&) {});
    menu.addSeparator();
    for (int i = 1; i <= 3; ++i) {
        MenuItem* item = menu.addItem(QString("Camera %1").arg(i));
        item->setHandler([](MenuItem&) {});
        item->setIcon(numberedImage(i, HYImageCameraType, HYImageLayerSettingPurpose));
        item->setState(i == 2);
    }
    menu.addItem("Nobody answers", "nobody:");
    menu.addSubmenu("Outputs")->addItem("Recording");
    menu.popup({100, 100});
    menu.setActiveAction(menu.actions()[4]);
    testing::checkPictures(menu, "menu");
}

struct StreamSettings : HYSettingsWithAdvancedSectionViewController {
    QWidget* loadView() override {
        auto* view = new HYThemeView(HYTheme::sharedTheme().windowFrameBackgroundColor);
        auto* form = new QFormLayout(view);
        auto* service = new PopUpButton;
        service->addItem("Custom RTMP");
        auto* address = new TextField;
        address->setPlaceholderText("rtmp://server/live");
        auto* quality = new SegmentedControl;
        for (const char* title : {"Low", "Medium", "High"}) quality->addSegment(title);
        quality->selectExactlyThisSegment(1);
        auto* record = new QCheckBox("Start with the show");
        record->setChecked(true);
        auto* progress = new QProgressBar;
        progress->setTextVisible(false);
        progress->setValue(40);
        form->addRow("Service:", service);
        form->addRow("Address:", address);
        form->addRow("Quality:", quality);
        form->addRow("", record);
        form->addRow("", new QRadioButton("Keep the connection"));
        form->addRow("Upload:", progress);
        auto* advanced = new QWidget;
        auto* more = new QFormLayout(advanced);
        more->addRow("Key frames:", new TextField);
        form->addRow(makeAdvancedSection(advanced));
        view->setFixedWidth(360);
        return view;
    }
    QString advancedSettingsSummary() const override { return "H.264, 6000 kbit/s, key frame every 2 s"; }
};

TEST_F(WindowGallery, SettingsPane) {
    auto pane = make<StreamSettings>();
    pane->view()->show();
    pane->discloseAdvancedSettings();
    EXPECT_TRUE(testing::spinUntil([&] { return !pane->view()->findChild<QGraphicsEffect*>(); }));
    testing::checkPictures(*pane->view(), "pane");
}

TEST_F(WindowGallery, InfoPopover) {
    QPushButton button("?");
    button.move(300, 300);
    button.show();
    auto info = make<HYUserInfoViewController>();
    info->labelString =
        "Shows the picture of a camera that is connected to this computer, with its sound when it has any.";
    info->helpURL = QUrl("https://nemba.example/help");
    auto popover = make<Popover>(info);
    popover->show(&button, Popover::Edge::Bottom);
    testing::checkPictures(*popover->window(), "popover");
    popover->close();
}

struct Layer : Object {
    vela::Property<QString> name{this, "name"};
};

TEST_F(WindowGallery, Table) {
    struct Source : OutlineSource {
        QList<Ref<Object>> rows;
        QList<Ref<Object>> childrenOf(const Ref<Object>& item) override { return item ? QList<Ref<Object>>() : rows; }
        QWidget* viewFor(const Ref<Object>& item, OutlineView&) override {
            return new QLabel(item->valueForKey("name").toString());
        }
    } source;
    for (int i = 1; i <= 40; ++i) {
        auto layer = make<Layer>();
        layer->name = QString("Layer %1").arg(i);
        source.rows.append(layer);
    }
    HYTableView table;
    table.resize(260, 200);
    table.setSource(&source);
    table.show();
    table.selectRows({1, 2});
    testing::checkPictures(table, "table");
}

// A panel is always as large as its content, and comes back where it was.
TEST_F(WindowGallery, PanelFollowsItsContent) {
    QPoint place;
    for (int time : {1, 2}) {
        auto* content = new QLabel("Dynamics");
        content->setFixedSize(150, 100);
        HYAutoResizingPanel panel(nullptr, content, "Program Mix Dynamics", "HYMixDynamics");
        panel.show();
        QApplication::processEvents();
        if (time == 2) {
            EXPECT_EQ(panel.pos(), place);
        }
        panel.move(120, 90);
        place = panel.pos();
        content->setFixedSize(220, 140);
        EXPECT_TRUE(testing::spinUntil([&] { return panel.size() == QSize(220, 140); }));
        EXPECT_EQ(panel.pos(), place);
    }
}

} // namespace
} // namespace vela
