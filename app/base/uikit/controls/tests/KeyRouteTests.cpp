#include "app/base/uikit/controls/menus/KeyRoute.h"
#include "platform/ui/TextField.h"

#include <QKeySequence>
#include <QLineEdit>
#include <QTest>
#include <gtest/gtest.h>

namespace vela {

using enum KeyRoute;

TEST(KeyRoute, FollowsFromWhatHasTheKeyboard) {
    constexpr bool held = true;
    const struct {
        const char* key;
        bool isHeld;
        KeyRoute nothing, control, line, text, page, grabber; // by what has the keyboard in a show's window
    } cases[] = {
        {"2", false, HolderAndShow, Show, Holder, Holder, Holder, Holder},
        {"2", held, Holder, Nobody, Holder, Holder, Holder, Holder},
        {"Shift+A", false, HolderAndShow, Show, Holder, Holder, Holder, Holder},
        {"Space", false, HolderAndShow, Holder, Holder, Holder, Holder, Holder},
        {"Space", held, Holder, Nobody, Holder, Holder, Holder, Holder},
        {"Return", false, HolderAndShow, Holder, Holder, Holder, Holder, Holder},
        {"Return", held, Nobody, Nobody, Nobody, Holder, Holder, Nobody},
        {"Del", held, Holder, Nobody, Holder, Holder, Holder, Holder},
        {"+", false, HolderAndShow, Holder, Holder, Holder, Holder, Holder},
        {"Up", false, HolderAndShow, Holder, Holder, Holder, Holder, Holder},
        {"Up", held, Holder, Holder, Holder, Holder, Holder, Holder},
        {"PgDown", false, MenuThenShows, MenuThenShows, MenuThenShows, MenuThenShows, MenuThenShows, MenuThenShows},
        {"PgUp", held, MenuThenHolder, MenuThenHolder, MenuThenHolder, MenuThenHolder, MenuThenHolder, MenuThenHolder},
        {"Tab", held, Holder, Holder, Holder, Holder, Holder, Holder},
        {"Esc", false, Holder, Holder, Holder, Holder, Holder, Holder},
        {"Esc", held, Nobody, Nobody, Nobody, Holder, Holder, Nobody},
        {"F5", false, MenuThenShows, MenuThenShows, MenuThenShows, MenuThenShows, MenuThenShows, MenuThenShows},
        {"F5", held, MenuThenHolder, MenuThenHolder, MenuThenHolder, MenuThenHolder, MenuThenHolder, MenuThenHolder},
        {"Ctrl+Z", held, MenuThenHolder, MenuThenHolder, MenuThenHolder, MenuThenHolder, Holder, MenuThenHolder},
        {"Ctrl+S", false, MenuThenShows, MenuThenShows, MenuThenShows, MenuThenShows, MenuThenShows, MenuThenShows},
        {"Alt+2", false, MenuThenShows, MenuThenShows, MenuThenShows, MenuThenShows, MenuThenShows, MenuThenShows},
        {"Ctrl+Up", false, MenuThenShows, MenuThenShows, MenuThenShows, MenuThenShows, MenuThenShows, MenuThenShows},
        {"Ctrl+Left", false, MenuThenShows, MenuThenShows, Holder, Holder, Holder, MenuThenShows},
    };
    for (const auto& [name, isHeld, nothing, control, line, text, page, grabber] : cases) {
        const QKeyCombination key = QKeySequence(name)[0];
        for (const auto& [holder, route] : {std::pair(KeyHolder::Nothing, nothing),
                                            {KeyHolder::Control, control},
                                            {KeyHolder::Line, line},
                                            {KeyHolder::Text, text},
                                            {KeyHolder::Page, page},
                                            {KeyHolder::Grabber, grabber}})
            EXPECT_EQ(routeOfKey(key, isHeld, holder, KeyWindow::OfShow), route)
                << name << (isHeld ? " held" : "") << " while " << int(holder) << " has the keyboard";
    }
}

TEST(KeyRoute, StaysInWindowsThatBelongToNoShow) {
    const struct {
        const char* key;
        KeyRoute inQuestion, elsewhere;
    } cases[] = {{"2", Holder, Holder},
                 {"Return", Holder, Holder},
                 {"F5", HolderThenShows, MenuThenShows},
                 {"Ctrl+S", HolderThenShows, MenuThenShows}};
    for (const auto& [key, inQuestion, elsewhere] : cases)
        for (const KeyHolder holder : {KeyHolder::Nothing, KeyHolder::Control, KeyHolder::Line}) {
            EXPECT_EQ(routeOfKey(QKeySequence(key)[0], false, holder, KeyWindow::Question), inQuestion) << key;
            EXPECT_EQ(routeOfKey(QKeySequence(key)[0], false, holder, KeyWindow::Other), elsewhere) << key;
        }
    for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Escape})
        EXPECT_EQ(routeOfKey(key, true, KeyHolder::Control, KeyWindow::Question), Nobody)
            << "the press that has opened a question does not answer it";
    EXPECT_EQ(routeOfKey(Qt::Key_Control, false, KeyHolder::Nothing, KeyWindow::OfShow), Holder) << "begins a command";
}

TEST(KeyRoute, WhatIsTypedForAViewThatGoesIsHeld) {
    QWidget window;
    auto *pane = new QWidget(&window), *other = new QWidget(&window);
    auto* field = new TextField(pane);
    field->setFormatter(std::make_shared<NumberFormatter>());
    field->setObjectValue(1920);
    new QLineEdit(other);
    window.show();
    window.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    field->setFocus();
    QTest::keyClick(field, Qt::Key_5);
    endTypingIn(*other);
    EXPECT_TRUE(field->hasFocus());
    endTypingIn(*pane);
    EXPECT_FALSE(window.focusWidget());
    EXPECT_EQ(field->objectValue(), 1920) << "half a number is none";
    EXPECT_TRUE(keyHolderOf(nullptr) == KeyHolder::Missed);
    endHoldOfTyping();

    field->setFocus();
    QTest::keyPress(window.windowHandle(), Qt::Key_Control, Qt::ControlModifier);
    endTypingIn(*pane);
    EXPECT_FALSE(window.focusWidget());
    EXPECT_TRUE(keyHolderOf(nullptr) == KeyHolder::Nothing) << "after the user's own command";
    QTest::keyRelease(window.windowHandle(), Qt::Key_Control);
}

TEST(KeyRoute, ReturnAndEscapeEndTyping) {
    const struct {
        QKeyCombination key;
        KeyHolder holder;
        bool ends;
    } cases[] = {{Qt::Key_Return, KeyHolder::Line, true},  {Qt::KeypadModifier | Qt::Key_Enter, KeyHolder::Line, true},
                 {Qt::Key_Return, KeyHolder::Text, false}, // a new line
                 {Qt::Key_Escape, KeyHolder::Text, true},  {Qt::Key_Escape, KeyHolder::Control, false},
                 {Qt::Key_Escape, KeyHolder::Page, false}, // closes what the page shows
                 {Qt::Key_A, KeyHolder::Line, false}};
    for (const auto& [key, holder, ends] : cases) EXPECT_EQ(endsTyping(key, holder), ends) << int(key.key());
}

} // namespace vela
