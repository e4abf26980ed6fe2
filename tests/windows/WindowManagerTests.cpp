#include "app/base/uikit/controls/menus/HYMenu.h"
#include "app/base/uikit/controls/windows/Panels.h"
#include "app/launch/HYApplication.h"
#include "platform/testing/Testing.h"
#include "platform/testing/VirtualDesktop.h"
#include "platform/ui/Alert.h"
#include "platform/ui/DragAndDrop.h"
#include "platform/ui/FilePanels.h"
#include "platform/ui/MeantClicks.h"
#include "platform/ui/windows/AspectLock.h"
#include "platform/web/WebEngine.h"

#include <QClipboard>
#include <QDropEvent>
#include <QFileDialog>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QScrollArea>
#include <QSpinBox>
#include <QTimer>
#include <QVBoxLayout>
#include <QWindow>
#include <gtest/gtest.h>

namespace vela {

std::unique_ptr<QApplication> testing::makeApplication(int& argc, char** argv) {
    static const VirtualDesktop desktop;
    return std::make_unique<HYApplication>(argc, argv);
}

namespace {

using User = testing::VirtualDesktop;

bool soon(const std::function<bool()>& condition) {
    return testing::spinUntil(condition, 10000);
}

// Stands for the window of a show, which pastes and undoes by itself, and whose layers have keys.
class Windows : public ::testing::Test, public Responder {
protected:
    void SetUp() override {
        auto* column = new QVBoxLayout(&window);
        for (QWidget* view : std::initializer_list<QWidget*>{button, field, number, canvas}) column->addWidget(view);
        button->setFocusPolicy(Qt::NoFocus);
        canvas->setFocusPolicy(Qt::StrongFocus);
        canvas->setFocus();
        setWidget(&window);
        for (auto [action, key] : {std::pair("paste:", "Ctrl+V"), {"undo:", "Ctrl+Z"}, {"startShow:", "Ctrl+G"}}) {
            addAction(action, [this, name = QString(action)](const ActionSender&) { done += name; });
            menu.addItem(action, action, QKeySequence(key));
        }
        HYMenu::setTriggerHandler([this](const QKeyEvent& key, bool) {
            const bool isHotKey = key.key() == Qt::Key_2 || key.key() == Qt::Key_F5;
            if (isHotKey) done += "on air";
            return isHotKey;
        });
        application().setKeyHandler(
            [this](const QKeyEvent& key, KeyRoute route) { return menu.performKeyEquivalent(key, route); });
        qApp->installEventFilter(&releases);
        ASSERT_TRUE(User::open(&window, {100, 100, 800, 500}));
        isMeantFor(window, QEvent(QEvent::Wheel)); // nothing has surprised the hand, which rests from the last test
    }
    void TearDown() override {
        application().setKeyHandler({});
        HYMenu::setTriggerHandler({});
    }
    static HYApplication& application() { return *static_cast<HYApplication*>(qApp); }

    // Press keys or click, and return when the application has had that.
    void press(const QString& keys) {
        const int expected = releases.count + int(keys.count('+')) + 1;
        User::press(keys);
        EXPECT_TRUE(soon([&] { return releases.count >= expected; })) << qPrintable(keys);
    }
    void click(const QWidget* view) {
        const int before = releases.count;
        User::click(view);
        EXPECT_TRUE(soon([&] { return releases.count > before; }));
    }

    struct Releases : QObject {
        bool eventFilter(QObject* receiver, QEvent* event) override {
            count += receiver->isWindowType() &&
                     (event->type() == QEvent::KeyRelease || event->type() == QEvent::MouseButtonRelease);
            return false;
        }
        int count = 0;
    } releases;

    QWidget window;
    QPushButton* const button = new QPushButton("Add");
    QLineEdit* const field = new QLineEdit;
    QSpinBox* const number = new QSpinBox;
    QWidget* const canvas = new QScrollArea; // as the list of layers
    HYMenu menu;
    QStringList done;
};

TEST_F(Windows, ALockedWindowKeepsItsProportionsAlsoAfterItWasPlaced) {
    (new AspectLock(&window))->setAspect({2, 1}, {0, 20});
    window.setGeometry(50, 50, 800, 420);
    EXPECT_TRUE(soon([&] {
        User::act({"windowsize", QString::number(window.winId()), "600", "600"});
        return window.size() == QSize(600, 320);
    })) << window.width()
        << " x " << window.height();
}

TEST_F(Windows, KeepTheirFontWhenTheDesktopsThemeSetsTheUsers) {
    QApplication::setFont(QFont("DejaVu Serif", 20));
    EXPECT_EQ(QApplication::font().family(), "Inter");
    EXPECT_TRUE(soon([&] { return field->font().family() == "Inter"; })) << field->font().family().toStdString();
}

TEST_F(Windows, AFocusedTextFieldEditsBeforeItsWindow) {
    QApplication::clipboard()->setText("42");
    for (QLineEdit* editor : {field, number->findChild<QLineEdit*>()}) {
        const QString before = editor->text();
        editor->setFocus();
        editor->selectAll();
        press("ctrl+v");
        EXPECT_EQ(editor->text(), "42");
        EXPECT_TRUE(menu.itemWithAction("undo:")->perform());
        EXPECT_EQ(editor->text(), before);
    }
    press("ctrl+z"); // nothing typed is left, so this is about the show
    press("ctrl+g");
    canvas->setFocus();
    press("ctrl+v");
    EXPECT_EQ(done, QStringList({"undo:", "startShow:", "paste:"}));
}

TEST_F(Windows, BehindAQuestionOnlyLayersGetFunctionKeys) {
    for (const bool isSheet : {true, false}) {
        auto* answer = new QLineEdit;
        const auto tryKeys = [&] {
            EXPECT_TRUE(User::hasKeyboard(answer->window()));
            QApplication::clipboard()->setText("Take 2");
            press("ctrl+v");
            EXPECT_EQ(answer->text(), "Take 2");
            press("ctrl+g");
            answer->clearFocus();
            press("2");
            press("F5");
            answer->window()->close();
        };
        Alert alert("Name?", {}, {"OK", "Cancel"});
        alert.accessoryView = answer;
        if (isSheet) {
            alert.beginSheet(&window, [](int, bool) {});
            tryKeys();
        } else {
            QTimer::singleShot(0, tryKeys);
            alert.runModal();
        }
        EXPECT_EQ(std::exchange(done, {}).join(' ').toStdString(), "on air") << isSheet;
        ASSERT_TRUE(User::hasKeyboard(&window));
    }
    press("ctrl+g");
    press("2");
    EXPECT_EQ(done, QStringList({"startShow:", "on air"}));
}

TEST_F(Windows, TypingSwitchesNoLayerUntilItEnds) {
    HYMenu::setTriggerHandler([this](const QKeyEvent& key, bool) {
        done += QKeySequence(key.keyCombination()).toString();
        return true;
    });
    const std::function<void()> ends[] = {[&] { press("Return"); }, [&] { press("Escape"); }, [&] { click(button); }};
    for (QWidget* typedInto : std::initializer_list<QWidget*>{field, number})
        for (const auto& end : ends) {
            typedInto->setFocus();
            for (const char* keys : {"1", "Up", "ctrl+Left", "ctrl+BackSpace", "F5"}) press(keys);
            end();
            press("1");
            EXPECT_EQ(std::exchange(done, {}).join(' ').toStdString(), "F5 1") << &end - ends;
        }
    canvas->setFocus();
    for (const char* keys : {"Return", "Up", "space", "1"}) press(keys);
    EXPECT_EQ(done, QStringList("1")) << "lists keep the others";
}

// Also a password, for which the toolkit wants no input method, and keys that move a scoreboard.
TEST_F(Windows, APageGetsWhatIsTypedThere) {
    const auto page = WebEngine::shared()->makePage({.isPrivate = true});
    bool isLoaded = false;
    page->onFinish = [&] { isLoaded = true; };
    page->load(Granted<QUrl>::ofProgram(
        QUrl("data:text/html,<body onkeydown='pressed += event.key[0]'><script>pressed = ''</script>"
             "<input type=password style='position:fixed; inset:0; width:100%25; height:100%25'>")));
    page->view()->setMinimumHeight(200);
    window.layout()->addWidget(page->view());
    ASSERT_TRUE(testing::spinUntil([&] { return isLoaded; }, 60000));
    const auto is = [&](const char* script, const QString& wanted) {
        return soon([&] {
            std::optional<QVariant> value;
            page->evaluate(script, [&](const QVariant& answer, const QString&) { value = answer; });
            return soon([&] { return value.has_value(); }) && *value == wanted;
        });
    };
    QApplication::clipboard()->setText("42");
    click(page->view());
    for (const char* keys : {"2", "ctrl+v", "Escape", "2", "ctrl+z"}) press(keys);
    EXPECT_TRUE(is("document.querySelector('input').value", "242"));
    page->evaluate("document.activeElement.blur(); pressed = ''");
    press("2");
    EXPECT_TRUE(is("pressed", "2"));
    EXPECT_EQ(done.join(' ').toStdString(), "");
    press("ctrl+g");
    click(button);
    press("2");
    EXPECT_EQ(done, QStringList({"startShow:", "on air"}));
}

TEST_F(Windows, AKeyThatIsBeingRecordedRunsNoCommand) {
    HYMenu::disableEventTriggers();
    press("ctrl+g");
    HYMenu::enableEventTriggers();
    EXPECT_TRUE(done.isEmpty());
}

TEST_F(Windows, APopoverTakesTheKeyboardAndGivesItBack) {
    auto *picker = new QWidget, *settings = new QWidget;
    auto* search = new QLineEdit(picker);
    new QLineEdit(settings); // which nobody has asked for
    picker->setFocusProxy(search);
    for (QWidget* content : {picker, settings}) {
        content->setFixedSize(200, 40);
        const auto popover = HYPopover::autoResizingPopoverWithContentView(content);
        popover->show(button, Popover::Edge::Bottom);
        press("2"); // sooner than the window manager may be
        EXPECT_TRUE(User::hasKeyboard(popover->window()));
        press("2");
        EXPECT_EQ(std::exchange(done, {}).size(), content == picker ? 0 : 2);
        if (content == picker) {
            EXPECT_EQ(search->text(), "22");
        }
        User::press("Escape"); // its release may go to the window that is closing
        EXPECT_TRUE(soon([&] { return !popover->isShown(); }));
        EXPECT_TRUE(User::hasKeyboard(&window));
    }
    User::press("2");
    EXPECT_TRUE(soon([&] { return done == QStringList("on air"); }));
}

TEST_F(Windows, ASecondClickOnItsButtonClosesAPopover) {
    const auto popover = HYPopover::autoResizingPopoverWithContentView(new QLineEdit);
    QObject::connect(button, &QPushButton::clicked, [&] { popover->show(button, Popover::Edge::Bottom); });
    for (const int pause : {0, 0, 600}) { // as a double click, and as two
        click(button);
        ASSERT_TRUE(popover->isShown());
        ASSERT_TRUE(User::hasKeyboard(popover->window()));
        User::act({"sleep", QString::number(pause / 1000.0)});
        click(button);
        ASSERT_FALSE(popover->isShown());
    }
}

TEST_F(Windows, APopoverMovesWithItsWindow) {
    const auto popover = HYPopover::autoResizingPopoverWithContentView(new QLineEdit);
    popover->show(button, Popover::Edge::Bottom);
    ASSERT_TRUE(User::hasKeyboard(popover->window()));
    const auto distance = [&] { return popover->window()->pos() - button->mapToGlobal(button->rect().center()); };
    const QPoint before = distance();
    User::act({"windowmove", QString::number(window.winId()), "300", "200"});
    EXPECT_TRUE(soon([&] { return window.x() > 200 && distance() == before; }));
    User::act({"windowsize", QString::number(window.winId()), "600", "500"});
    EXPECT_TRUE(soon([&] { return window.width() == 600 && distance() == before; }));
}

TEST_F(Windows, PanelsStayAboveTheirWindow) {
    HYAutoResizingPanel panel(&window, new QLineEdit, "Dynamics");
    panel.move(500, 120);
    panel.show();
    ASSERT_TRUE(soon([&] { return User::isAbove(&panel, &window); }));
    const auto popover = HYPopover::autoResizingPopoverWithContentView(new QLineEdit);
    popover->show(button, Popover::Edge::Bottom);
    ASSERT_TRUE(User::hasKeyboard(popover->window()));
    popover->detach();
    ASSERT_TRUE(soon([&] { return popover->window()->windowHandle()->isExposed(); }));
    ASSERT_TRUE(soon([&] { return User::isAbove(popover->window(), &window); }));
    ASSERT_TRUE(soon([&] { // the new window may get the keyboard later than our first click
        click(canvas);
        return QApplication::activeWindow() == &window;
    }));
    EXPECT_TRUE(User::isAbove(&panel, &window));
    EXPECT_TRUE(User::isAbove(popover->window(), &window));
}

// Such as a show on air beside the one that asks.
TEST_F(Windows, AQuestionHoldsUpItsOwnWindowAlone) {
    QWidget other;
    QPushButton live("Live", &other);
    int presses = 0;
    QObject::connect(&live, &QPushButton::clicked, [&] { ++presses; });
    ASSERT_TRUE(User::open(&other, {960, 100, 300, 400}));

    Alert alert("Save?", {}, {"Save", "Cancel"});
    SavePanel panel;
    const auto findPanel = [&]() -> QWidget* { return window.findChild<QFileDialog*>(); };
    const struct {
        const char* name;
        std::function<QWidget*()> show;
        bool holdsUp;
    } cases[] = {{"sheet", [&] { return alert.beginSheet(&window, [](int, bool) {}); }, true},
                 {"file panel", [&] { return panel.begin(&window, [](auto&) {}), findPanel(); }, true},
                 {"by itself", [&] { return alert.beginSheet(nullptr, [](int, bool) {}); }, false}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        const QPointer<QWidget> question = each.show();
        ASSERT_TRUE(soon([&] { return question && question->windowHandle()->isExposed(); }));
        EXPECT_TRUE(User::hasKeyboard(&other)) << "where the user works";
        const int before = presses;
        User::click(&live);
        EXPECT_TRUE(soon([&] { return presses == before + 1; }));

        User::click(window.mapToGlobal(QPoint(4, window.height() - 4)));
        EXPECT_TRUE(User::hasKeyboard(each.holdsUp ? question.data() : &window));
        EXPECT_TRUE(soon([&] { return User::isAbove(question, &window); }));
        Alert::withdraw(question);
        EXPECT_TRUE(soon([&] { return !question; }));
        User::click(&live);
        EXPECT_TRUE(User::hasKeyboard(&other));
    }
}

TEST_F(Windows, ADoubleClickOnAnAnswerPressesNothingBelowTheQuestion) {
    QPushButton live("Live", canvas);
    live.setGeometry(300, 200, 120, 60);
    live.show();
    int presses = 0;
    QObject::connect(&live, &QPushButton::clicked, [&] { ++presses; });
    const QPointer<QWidget> question =
        Alert("Delete it?", "", {"Cancel", "Delete"}).beginSheet(&window, [](int, bool) {});
    ASSERT_TRUE(User::hasKeyboard(question));
    const auto* answer = question->findChild<QPushButton*>();
    const auto middleOf = [](const QWidget& view) { return view.mapToGlobal(view.rect().center()); };
    question->move(question->pos() + middleOf(live) - middleOf(*answer));
    testing::spinUntil([] { return false; }, 300); // the window manager has its say
    const QPoint place = middleOf(*answer);
    ASSERT_TRUE(live.rect().contains(live.mapFromGlobal(place)));
    User::act({"mousemove", QString::number(place.x()), QString::number(place.y()), "click", "--repeat", "2", "--delay",
               "150", "1"});
    EXPECT_TRUE(soon([&] { return !question; }));
    EXPECT_FALSE(testing::spinUntil([&] { return presses > 0; }, 500));
    User::click(&live);
    EXPECT_TRUE(soon([&] { return presses == 1; }));
}

TEST_F(Windows, WhoDropsInAnotherWindowGoesOnThere) {
    struct List : QWidget {
        List() { setAcceptDrops(true); }
        void mouseMoveEvent(QMouseEvent*) override { runDrag(this, {{{"text", "Names"}}}); }
        void dragEnterEvent(QDragEnterEvent* event) override { event->acceptProposedAction(); }
    } from;
    struct Row : List {
        void dropEvent(QDropEvent* event) override {
            event->acceptProposedAction();
            delete this; // as where the list is made anew for what it takes
        }
    };
    QWidget to;
    const QPointer<QWidget> row = new Row;
    row->setParent(&to);
    row->resize(200, 200);
    ASSERT_TRUE(User::open(&to, {950, 100, 200, 200}));
    ASSERT_TRUE(User::open(&from, {950, 400, 200, 200}));
    QStringList way{"mousemove", "1000", "500", "mousedown", "1"};
    for (const char* y : {"480", "400", "300", "200", "190"})
        way << "mousemove"
            << "1000" << y << "sleep"
            << "0.1";
    User::act(way << "mouseup"
                  << "1");
    EXPECT_TRUE(soon([&] { return !row; }));
    EXPECT_TRUE(User::hasKeyboard(&to)) << "what the next key is about is there";
}

// As when a phone deletes a source while one of its items is dragged.
TEST_F(Windows, ADragGoesOnWhenTheViewWhereItBeganGoes) {
    struct Row : QWidget {
        using QWidget::QWidget;
        void mouseMoveEvent(QMouseEvent*) override {
            QTimer::singleShot(500, this, &QObject::deleteLater);
            runDrag(this, {{{"text", "Names"}}});
        }
    };
    struct Target : QWidget {
        Target() { setAcceptDrops(true); }
        void dragEnterEvent(QDragEnterEvent* event) override { event->acceptProposedAction(); }
        void dropEvent(QDropEvent* event) override {
            const DragInfo info = dragInfo(*event);
            dropped = dragValues(*info.data, "text").value(0).toString();
            hasSource = !info.source.isNull();
            event->acceptProposedAction();
        }
        QString dropped;
        bool hasSource = true;
    } to;
    QWidget from;
    const QPointer<QWidget> row = new Row(&from);
    row->resize(200, 200);
    ASSERT_TRUE(User::open(&to, {950, 100, 200, 200}));
    ASSERT_TRUE(User::open(&from, {950, 400, 200, 200}));
    QStringList way{"mousemove", "1000", "500", "mousedown", "1"};
    for (const char* y : {"480", "470", "300", "200", "190"})
        way << "mousemove"
            << "1000" << y << "sleep"
            << "0.4";
    User::act(way << "mouseup"
                  << "1");
    EXPECT_TRUE(soon([&] { return to.dropped == "Names"; }));
    EXPECT_FALSE(row);
    EXPECT_FALSE(to.hasSource);
}

TEST_F(Windows, EscapeReachesAQuestionAfterAClickBesideIt) {
    const auto clickBesideAndEscape = [&] {
        const QPointer<QWidget> question = QApplication::activeModalWidget();
        const auto isAnswered = [&] { return !question || !question->isVisible(); };
        EXPECT_TRUE(User::hasKeyboard(question));
        User::click(window.mapToGlobal(QPoint(4, window.height() - 4)));
        for (int tries = 0; tries < 10 && !isAnswered(); ++tries) { // the keyboard may still be on its way back
            User::act({"sleep", "0.1", "key", "Escape"});
            testing::spinUntil(isAnswered, 1000);
        }
        EXPECT_TRUE(isAnswered());
        if (question) question->close();
    };
    Alert alert("Stop the show?", {}, {"Stop", "Cancel"});
    alert.beginSheet(&window, [](int, bool) {});
    clickBesideAndEscape();
    ASSERT_TRUE(User::hasKeyboard(&window));
    QTimer::singleShot(0, clickBesideAndEscape);
    EXPECT_EQ(alert.runModal(), Alert::SecondButton);
}

} // namespace
} // namespace vela
