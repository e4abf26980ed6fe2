#include "app/base/uikit/controls/HYTheme.h"
#include "app/remote/control/tests/ControlTest.h"
#include "platform/ui/Views.h"

#include <QComboBox>

using namespace vela;
using namespace vela::testing;

TEST_F(ControlTest, ThePopoverGivesAPanelItsSurface) {
    HYTheme::sharedTheme().applyToApplication();
    const auto controller = viewFor(show, "remoteDeviceSetup");
    QWidget* view = controller->view();
    EXPECT_FALSE(view->findChild<QComboBox*>());

    const VirtualPanel panel("XK-24", 1029);
    const auto desk = storeSurface("desk", {{"title", "Desk"}});
    server->setEnabled(false);
    auto* choice = view->findChildren<QComboBox*>().last();
    ASSERT_EQ(choice->itemText(1), "Desk");
    EXPECT_EQ(choice->currentText(), "None");
    if (const QString gallery = qEnvironmentVariable("VELA_GALLERY"); !gallery.isEmpty())
        view->grab().save(gallery + "/devices.png");
    for (const int index : {1, 0}) {
        choice->setCurrentIndex(index);
        Q_EMIT choice->activated(index);
        EXPECT_EQ(setupOf(*show, "XK-24")->remoteSurface(), index ? desk : nullptr);
    }
}

TEST_F(ControlTest, ThePopoverTellsWhyAPanelDoesNothing) {
    HYTheme::sharedTheme().applyToApplication();
    const auto second = blank();
    const auto controller = viewFor(show, "remoteDeviceSetup"), other = viewFor(second, "remoteDeviceSetup");
    const auto says = [](const Ref<ViewController>& each, const QString& text) {
        return std::ranges::any_of(each->view()->findChildren<QLabel*>(),
                                   [&](const QLabel* label) { return label->text().contains(text); });
    };
    const VirtualPanel panel("XK-24", 1029);
    const auto desk = storeSurface("desk");
    setupOf(*show, "XK-24")->remoteSurface = desk;
    EXPECT_TRUE(says(controller, "Connected") && says(other, "Connected"));
    setupOf(*second, "XK-24")->remoteSurface = desk;
    EXPECT_TRUE(says(other, "Used by “" + show->displayName()));
    setupOf(*show, "XK-24")->remoteSurface = nullptr;
    EXPECT_TRUE(eventually([&] { return says(other, "Connected"); }));
    setupOf(*show, "XK-24")->remoteSurface = desk;
    ask("DELETE", D + Prefix + "desk");
    EXPECT_EQ(controller->view()->findChildren<QComboBox*>().last()->currentText(), "Missing");

    XkeysServer::shared().onRefusalsChange({"XK-60"});
    EXPECT_TRUE(says(controller, "XK-60") && says(controller, "permission"));
    XkeysServer::shared().onRefusalsChange({});
    EXPECT_FALSE(says(controller, "XK-60"));
}
