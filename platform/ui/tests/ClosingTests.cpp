#include "platform/object/NotificationCenter.h"
#include "platform/testing/Testing.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Button.h"
#include "platform/ui/OutlineView.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Popover.h"
#include "platform/ui/SegmentedControl.h"
#include "platform/ui/TextField.h"
#include "platform/ui/WindowController.h"

#include <QApplication>
#include <QPushButton>
#include <QTest>
#include <QVBoxLayout>
#include <QWindow>
#include <gtest/gtest.h>
#include <thread>

// Windows, popovers and menus that go while they are in use. Most of these faults show under the address sanitizer.

namespace vela {
namespace {

class Closing : public ::testing::Test {
protected:
    void SetUp() override { setHasDisplay(true); }
    void TearDown() override { setHasDisplay(false); }
};

TEST_F(Closing, APopoverThatWaitsForItsEndHearsNoClicks) {
    QPushButton button("Mix");
    button.show();
    auto popover = make<Popover>(make<ViewController>(), Popover::Behavior::Transient);
    popover->show(&button, Popover::Edge::Bottom);
    popover->close();
    popover.reset();
    QTest::mouseClick(&button, Qt::LeftButton);
    button.hide();
    QApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}

TEST_F(Closing, ADetachedPopoverGoesWithItsWindowAndTells) {
    auto window = std::make_unique<QWidget>();
    auto* button = new QPushButton("Mix", window.get());
    window->show();
    auto content = make<ViewController>();
    auto popover = make<Popover>(content);
    int closed = 0;
    popover->onClose = [&] { ++closed; };
    popover->show(button, Popover::Edge::Bottom);
    popover->detach();
    const QPointer<QWidget> view = content->view();
    window.reset();
    EXPECT_FALSE(popover->isShown());
    EXPECT_TRUE(testing::spinUntil([&] { return closed > 0; }));
    QApplication::processEvents();
    EXPECT_EQ(closed, 1);
    EXPECT_TRUE(view); // the content can be shown again
}

// A window with one of each control, whose owner drops it at a use of any.
struct Panel : WindowController, OutlineSource {
    QList<Ref<Object>> childrenOf(const Ref<Object>& item) override {
        return item ? QList<Ref<Object>>() : QList<Ref<Object>>{make<Object>()};
    }
    QWidget* viewFor(const Ref<Object>&, OutlineView&) override { return new QWidget; }
    QWidget* loadWindow() override {
        auto* window = new QWidget;
        auto* column = new QVBoxLayout(window);
        for (QWidget* control : std::initializer_list<QWidget*>{button, segments, popUp, field, list})
            column->addWidget(control);
        segments->addSegment("Off");
        popUp->addItem("One");
        popUp->addItem("Two");
        for (auto* control : {static_cast<QWidget*>(button), static_cast<QWidget*>(segments)})
            control->resize(control->sizeHint());
        button->setAction("drop:");
        QObject::connect(segments, &SegmentedControl::pressed, segments, [this] { drop(); });
        popUp->setAction("drop:");
        list->setSource(this);
        return window;
    }
    Panel() {
        addAction("drop:", [this](const ActionSender&) { drop(); });
    }
    std::function<void()> drop;
    Button* button = new Button("Drop");
    SegmentedControl* segments = new SegmentedControl;
    PopUpButton* popUp = new PopUpButton;
    TextField* field = new TextField;
    OutlineView* list = new OutlineView;
};

TEST_F(Closing, AWindowMayGoWhileOneOfItsControlsIsUsed) {
    const std::pair<const char*, std::function<void(Panel&)>> uses[] = {
        {"button",
         [](Panel& panel) {
             QTest::mouseClick(panel.window()->windowHandle(), Qt::LeftButton, {},
                               panel.button->mapTo(panel.window(), panel.button->rect().center()));
         }},
        {"button by key", [](Panel& panel) { QTest::keyClick(panel.button, Qt::Key_Space); }},
        {"segment", [](Panel& panel) { QTest::mouseClick(panel.segments, Qt::LeftButton); }},
        {"segment by key", [](Panel& panel) { QTest::keyClick(panel.segments, Qt::Key_Space); }},
        {"pop-up", [](Panel& panel) { QTest::keyClick(panel.popUp, Qt::Key_Down); }},
        {"text", [](Panel& panel) { QTest::keyClick(panel.field, Qt::Key_A); }},
        {"return", [](Panel& panel) { QTest::keyClick(panel.field, Qt::Key_Return); }},
        {"list",
         [](Panel& panel) {
             QTest::mouseClick(panel.list->viewport(), Qt::LeftButton, {}, {5, 5});
         }},
        {"list by key", [](Panel& panel) { QTest::keyClick(panel.list, Qt::Key_Down); }},
        {"close", [](Panel& panel) { panel.close(); }},
        {"window system", [](Panel& panel) { panel.window()->windowHandle()->close(); }},
    };
    for (const auto& [name, use] : uses) {
        SCOPED_TRACE(name);
        auto panel = make<Panel>();
        const Weak<Panel> left = panel;
        panel->drop = [&panel] { panel.reset(); };
        const Token token =
            NotificationCenter::shared().observe(WindowWillCloseNotification, [&](Notification&) { panel.reset(); });
        panel->showWindow();
        QApplication::processEvents();
        QObject::connect(panel->field, &TextField::valueEdited, [&panel] { panel.reset(); });
        QObject::connect(panel->field, &QLineEdit::returnPressed, [&panel] { panel.reset(); });
        QObject::connect(panel->list, &OutlineView::selectionChanged, [&panel] { panel.reset(); });
        use(*panel);
        QApplication::processEvents();
        EXPECT_TRUE(panel == nullptr && left.expired());
    }
}

// As the window system sends it: to the window, which is still busy with it when the view has answered.
void send(QWidget& view, const std::function<void(QWindow*, const QPoint&)>& event) {
    event(view.window()->windowHandle(), view.mapTo(view.window(), view.rect().center()));
}

TEST_F(Closing, ASheetEndsByItsOwnButton) {
    QWidget parent;
    parent.show();
    auto sheet = make<WindowController>();
    auto* button = new QPushButton("Save", sheet->window());
    QObject::connect(button, &QPushButton::clicked, [&] { sheet->endSheet(WindowController::SheetAccepted); });
    for (int round = 0; round < 2; ++round) {
        int answer = -1;
        sheet->beginSheet(&parent, [&](int response) { answer = response; });
        QApplication::processEvents();
        send(*button, [](QWindow* window, const QPoint& at) { QTest::mouseClick(window, Qt::LeftButton, {}, at); });
        EXPECT_EQ(answer, WindowController::SheetAccepted);
        QApplication::processEvents();
        EXPECT_FALSE(sheet->isVisible());
    }
}

TEST_F(Closing, APopoverIsDraggedOffByItsOwnWindow) {
    QPushButton button("Mix");
    button.show();
    auto content = make<ViewController>();
    content->setPreferredContentSize({200, 100});
    auto popover = make<Popover>(content);
    popover->setDetachable(true, "Mix 1");
    popover->show(&button, Popover::Edge::Bottom);
    QApplication::processEvents();
    send(*content->view(), [&](QWindow* window, const QPoint& at) {
        QTest::mousePress(window, Qt::LeftButton, {}, at);
        QTest::mouseMove(window, at + QPoint(40, 40));
    });
    QApplication::processEvents();
    EXPECT_TRUE(popover->isDetached());
    EXPECT_TRUE(content->view()->isVisible());
}

TEST_F(Closing, AnItemMayGoWhileItRuns) {
    for (bool isClicked : {false, true}) {
        Menu menu("Sources");
        QStringList done;
        const QString title = "Remove All";
        menu.addItem(title)->setHandler([&, title](MenuItem&) {
            menu.clear();
            done += title; // the copy that the handler owns
        });
        if (isClicked) {
            menu.popup({0, 0});
            QTest::mouseClick(&menu, Qt::LeftButton, {}, menu.actionGeometry(menu.items()[0]).center());
        } else {
            menu.selectFirstElement();
        }
        EXPECT_EQ(done, QStringList(title));
    }
}

TEST_F(Closing, AnItemMayOutliveItsTarget) {
    auto panel = make<Panel>();
    int calls = 0;
    panel->drop = [&] { ++calls; };
    panel->showWindow();
    Menu menu;
    MenuItem* item = menu.addItem("Drop", "drop:");
    item->setTarget(panel.get());
    EXPECT_TRUE(item->perform());
    panel.reset();
    EXPECT_FALSE(item->perform());
    EXPECT_EQ(calls, 1);
}

TEST_F(Closing, AMenuMayGoWhileItIsOpen) {
    auto window = std::make_unique<QWidget>();
    window->show();
    auto* menu = new Menu("Layers", window.get());
    int updates = 0;
    menu->setNeedsUpdate([&](Menu& menu) {
        menu.clear();
        for (const char* title : {"One", "Two"}) menu.addItem(title);
        ++updates;
    });
    auto remove = Timer::once(Queue::main(), Seconds(0.05), [&] {
        menu->update();
        window.reset();
    });
    menu->popUp(window.get(), QPoint());
    EXPECT_EQ(updates, 2);
    EXPECT_FALSE(window);
}

TEST_F(Closing, AClosedWindowGoesAfterTheEventInWhichItsOwnerDropsIt) { // such as hiding the window below
    QWidget below;
    auto panel = make<WindowController>();
    const QPointer<QWidget> window = panel->window();
    window->setParent(&below, Qt::Window);
    panel->showWindow();
    panel->close();
    panel.reset();
    EXPECT_TRUE(window);
    QApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_FALSE(window);
}

TEST_F(Closing, AControllerEndsOnTheMainThread) {
    struct Watched : ViewController {
        explicit Watched(std::atomic<int>& endedOnMain) : endedOnMain(endedOnMain) {}
        ~Watched() override { endedOnMain = isMainThread(); }
        std::atomic<int>& endedOnMain;
    };
    std::atomic<int> endedOnMain{-1};
    auto controller = make<Watched>(endedOnMain);
    QWidget window;
    new QVBoxLayout(&window);
    window.layout()->addWidget(controller->view());
    window.show();
    std::thread([&] { controller.reset(); }).join();
    EXPECT_TRUE(testing::spinUntil([&] { return endedOnMain >= 0; }));
    EXPECT_EQ(endedOnMain, 1);
    EXPECT_EQ(window.layout()->count(), 0);
}

TEST_F(Closing, AWindowMayGoWhileItMoves) {
    auto* window = new QWidget;
    window->show();
    shakeWindow(window, 0.1, 0.2, 3);
    QTest::qWait(30);
    delete window;
    QTest::qWait(30);
}

TEST_F(Closing, AListMayOutliveItsSource) {
    struct Source : OutlineSource {
        QList<Ref<Object>> items{make<Object>(), make<Object>()};
        QList<Ref<Object>> childrenOf(const Ref<Object>& item) override { return item ? QList<Ref<Object>>() : items; }
        QWidget* viewFor(const Ref<Object>&, OutlineView&) override { return new QWidget; }
    };
    auto source = std::make_unique<Source>();
    OutlineView list;
    list.setSource(source.get());
    list.show();
    list.selectRows({1});
    source->items.removeFirst();
    list.updateChildren(); // the rows glide
    source.reset();
    QTest::qWait(50);
    QTest::mouseClick(list.viewport(), Qt::LeftButton, {}, {5, 5});
    QTest::keyClick(&list, Qt::Key_Down);
    EXPECT_EQ(list.rowCount(), 0);
}

} // namespace
} // namespace vela
