#include "app/base/uikit/controls/menus/HYMenu.h"

#include "platform/object/NotificationCenter.h"

#include <QKeyEvent>
#include <atomic>

namespace vela {

namespace {

std::atomic<bool> triggersDisabled{false};

HYMenu::TriggerHandler& triggerHandler() {
    static HYMenu::TriggerHandler handler;
    return handler;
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
    if (Menu::performKeyEquivalent(QKeySequence(event.keyCombination()))) return true;
    if (event.type() != QEvent::KeyPress || !triggerHandler()) return false;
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
