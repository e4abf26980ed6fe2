#include "app/base/uikit/controls/fields/HYColorWell.h"
#include "app/kinds/calls/tests/CallShow.h"
#include "app/kinds/calls/views/CallWindows.h"
#include "app/window/outputlist/OutputStatusViewController.h"
#include "platform/ui/Views.h"
#include "platform/ui/WindowController.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QLineEdit>
#include <QTest>

namespace vela::testing {
namespace {

void press(QWidget* view, const QString& action) {
    view->findChild<QAbstractButton*>(action)->click();
}

TEST_F(CallShow, ThePaneCopiesAndRenewsTheLink) {
    const auto source = addGuest();
    const auto pane = viewFor(source);
    const QString first = source->call->link();
    press(pane->view(), "copyLink:");
    EXPECT_EQ(QGuiApplication::clipboard()->text(), first);
    press(pane->view(), "renewLink:");
    EXPECT_TRUE(eventually([&] { return !source->call->link().isEmpty() && source->call->link() != first; }));
}

// Somebody may just be about to press a button in that card, or in one below it.
TEST_F(CallShow, APartnerWhoComesMovesNoControl) {
    const auto source = addGuest();
    const auto pane = viewFor(source);
    QWidget* view = pane->view();
    view->resize(248, 900);
    view->show();
    for (int turn = 0; turn < 10; ++turn) endTurn(); // a row learns its height one turn after what lies in it
    const auto* last = view->findChild<QAbstractButton*>("reconnect:");
    const auto place = [&] { return last->mapTo(view, QPoint()); };
    const QPoint before = place();
    const int height = view->sizeHint().height();
    source->call->isConnected = true;
    EXPECT_FALSE(spinUntil([&] { return place() != before || view->sizeHint().height() != height; }, 200));
    source->call->isConnected = false;
}

TEST_F(CallShow, TheEditorChangesTheSkin) {
    const auto windows = show->attachment<CallWindows>();
    const auto skin = show->attachment<CallPageSkin>();
    windows->showVelaDialSettings();
    QWidget* window = windows->velaDialDefaultsWindowController->window();
    QTest::keyClicks(window->findChild<QLineEdit*>("title"), "Harbour\r");
    auto* well = window->findChild<HYColorWell*>("textColor");
    well->setColor(Qt::yellow);
    Q_EMIT well->colorPicked(Qt::yellow);
    QImage large(2000, 1000, QImage::Format_RGB32);
    large.fill(Qt::green);
    ASSERT_TRUE(large.save(chosenPath = folder.filePath("logo.png")));
    press(window, "chooseLogo:");
    EXPECT_TRUE(eventually([&] { return skin->pageRepresentation()["logo"] != ""; }));

    const QVariantMap page = skin->pageRepresentation();
    EXPECT_EQ(page["title"], "Harbour");
    EXPECT_EQ(page["textColor"], "#ffff00");
    EXPECT_EQ(QImage::fromData(QByteArray::fromBase64(page["logo"].toByteArray())).size(), QSize(192, 96));
    press(window, "removeLogo:");
    EXPECT_EQ(skin->pageRepresentation()["logo"], "");
}

TEST_F(CallShow, TheHostWindowGoesWhenItsOutputStops) {
    const auto output = addOutput();
    output->title_backingStore = "Producer";
    output->start();
    const auto status = viewFor(output, StatusRole);
    press(status->view(), "showHostWindow:");
    const auto exists = [] {
        return std::ranges::any_of(existingWindowsInCurrentProcess(),
                                   [](const QWidget* window) { return window->windowTitle() == "Producer"; });
    };
    EXPECT_TRUE(exists());
    output->stop();
    EXPECT_TRUE(eventually([&] {
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        return !exists();
    }));
}

} // namespace
} // namespace vela::testing
