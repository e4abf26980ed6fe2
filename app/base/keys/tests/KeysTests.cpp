#include "app/base/keys/HYMediaCommand.h"
#include "app/base/keys/HYTriggerEvent.h"
#include "platform/ui/keyboard/KeyCodes.h"

#include <QKeyEvent>
#include <gtest/gtest.h>

using namespace vela;
using namespace vela::KeyCodes;

TEST(Hotkeys, AKeyIsItsPlaceOnTheKeyboard) {
    const struct {
        int key;
        Qt::KeyboardModifiers modifiers;
        quint32 scanCode;
        NMHotkey expected;
    } cases[] = {{Qt::Key_Z, Qt::ControlModifier, 29, {16, Command}}, // a German keyboard has it right of T
                 {Qt::Key_End, Qt::KeypadModifier, 87, {83, 0}},      // 1 without Num Lock
                 {Qt::Key_Shift, Qt::ShiftModifier, 50, {}},
                 {Qt::Key_F1, Qt::AltModifier | Qt::MetaModifier, 0, {122, Option | Control}},
                 {Qt::Key_Exclam, Qt::ShiftModifier, 0, {18, Shift}},
                 {Qt::Key_1, Qt::KeypadModifier, 0, {83, 0}},
                 {Qt::Key_Enter, {}, 0, {76, 0}},
                 {0, {}, 0, {}}};
    for (const auto& [key, modifiers, scanCode, expected] : cases) {
        const QKeyEvent event(QEvent::KeyPress, key, modifiers, scanCode, 0, 0);
        EXPECT_EQ(NMHotkey::hotkeyWithEvent(event), expected) << key;
        const auto trigger = HYTriggerEvent::triggerEventWithEvent(event);
        EXPECT_EQ(trigger.isPressOf(expected), !expected.isEmpty());
        EXPECT_EQ(trigger.isPressOf({expected.keyCode(), expected.modifierFlags() | 0x800000}), !expected.isEmpty());
        EXPECT_FALSE(trigger.isPressOf({expected.keyCode(), expected.modifierFlags() ^ Shift}));
    }
}

TEST(Hotkeys, AreStoredShownAndSorted) {
    qunsetenv("DISPLAY"); // whose layout names the letters
    const NMHotkey key(96, 0x120108);
    EXPECT_EQ(key.dictionaryRepresentation(), (QVariantMap{{"KeyCode", 96}, {"ModifierFlags", 0x120000}}));
    EXPECT_EQ(NMHotkey::hotkeyWithDictionary(key.dictionaryRepresentation()), key);
    EXPECT_FALSE(NMHotkey::hotkeyWithDictionary({{"KeyCode", "96"}, {"ModifierFlags", 0}}));
    EXPECT_EQ(key.stringValue(), "Ctrl+Shift+F5");
    EXPECT_EQ(NMHotkey(83, 0).stringValue(), "Num 1");
    EXPECT_EQ(NMHotkey(1, 0).stringValue(), "S");
    EXPECT_EQ(NMHotkey().stringValue(), "");
    EXPECT_EQ(NMHotkey(120, 0).compare({109, 0}), -1); // F2, F10
    EXPECT_EQ(NMHotkey::keyBindingStringForKeyCode(53, Command | Control | Option | Shift), "@^~$\x1b");
    EXPECT_EQ(NMHotkey::keyBindingStringForKeyCode(80, 0), QChar(0xF716));
    EXPECT_EQ(NMHotkey::keyBindingStringForKeyCode(90, 0), "");
}

TEST(TriggerEvents, TheTwoAtTheEndAreOneGroup) {
    for (qint64 own : {1, 2, 3, 4})
        for (qint64 other : {-1, 0, 1, 2, 3, 4})
            EXPECT_EQ(HYTriggerEvent::triggerEventForTriggerEventType(own)->inSameTriggerEventGroupWithEventType(other),
                      own == other || own * other == 6);
    EXPECT_FALSE(HYTriggerEvent::triggerEventForTriggerEventType(0));
    EXPECT_FALSE(HYTriggerEvent::triggerEventForTriggerEventType(-1));
}

TEST(MediaCommands, NamesAndBits) {
    using Command = HYMediaCommand;
    QList<double> times;
    EXPECT_EQ(Command::controlsFromStrings({" PLAY\n", "plays", "", " SeekToTime: 12.5 ", "seektotime:nan", "repeat"},
                                           &times),
              (QList{Command::Play, Command::SeekToTime, Command::SeekToTime, Command::Repeat}));
    EXPECT_EQ(times, (QList{12.5, 0.0}));
    EXPECT_EQ(Command::stringsFromControls({3, 16384, 0, 8192, 256}), (QStringList{"seektotime:", "skipback"}));
    EXPECT_EQ(Command::stringsFromBitmask(0x10005), (QStringList{"play", "stop"}));
}
