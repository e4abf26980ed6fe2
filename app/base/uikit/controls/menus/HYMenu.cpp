#include "app/base/uikit/controls/menus/HYMenu.h"

#include "platform/object/NotificationCenter.h"

#include <QKeyEvent>
#include <algorithm>
#include <atomic>

namespace vela {

namespace {

std::atomic<bool> triggersDisabled{false};

HYMenu::TriggerHandler& triggerHandler() {
    static HYMenu::TriggerHandler handler;
    return handler;
}

// A modifier key that is pressed alone begins a command and is none.
bool isModifier(const QKeyEvent& event) {
    static constexpr int keys[] = {Qt::Key_Shift, Qt::Key_Control, Qt::Key_Meta,    Qt::Key_Alt,
                                   Qt::Key_AltGr, Qt::Key_Super_L, Qt::Key_Super_R, Qt::Key_CapsLock};
    return std::ranges::count(keys, event.key());
}

} // namespace

void HYMenu::setTriggerHandler(TriggerHandler handler) {
    triggerHandler() = std::move(handler);
}

void HYMenu::enableEventTriggers() {
    triggersDisabled = false;
}

void HYMenu::disableEventTriggers() {
    triggersDisabled = true;
}

bool HYMenu::eventTriggersEnabled() {
    return !triggersDisabled;
}

bool HYMenu::performKeyEquivalent(const QKeyEvent& event) {
    if (triggersDisabled) return false; // a key that is being recorded runs no command either
    const QKeySequence key(event.keyCombination());
    if (Menu::performKeyEquivalent(key)) return true;
    // A key that is held down would switch a layer on and off again and again.
    if (event.type() != QEvent::KeyPress || event.isAutoRepeat() || !triggerHandler() || isModifier(event))
        return false;
    announceCommand(key);
    return triggerHandler()(event);
}

MenuItem* HYMenu::addItem(MenuItem* item, int index) {
    Menu::addItem(item, index);
    NotificationCenter::shared().post(
        HYMainMenuDidChangeNotification, nullptr,
        {{"menuItem", QVariant::fromValue<QObject*>(item)}, {"index", int(actions().indexOf(item))}});
    return item;
}

} // namespace vela
