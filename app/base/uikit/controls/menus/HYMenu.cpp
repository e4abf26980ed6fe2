#include "app/base/uikit/controls/menus/HYMenu.h"

#include "platform/object/NotificationCenter.h"
#include "platform/ui/keyboard/KeyCodes.h"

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

bool hasSingleCommand(const Menu& menu, const QKeySequence& key) {
    return std::ranges::any_of(menu.items(), [&](const MenuItem* item) {
        if (const Menu* below = item->submenu()) return hasSingleCommand(*below, key);
        return item->keyEquivalent() == key && !item->autoRepeat();
    });
}

} // namespace

QKeySequence HYMenu::commandOf(const QKeyEvent& event) {
    const bool isForeign = event.key() > 0xff && event.key() < Qt::Key_Escape;
    const QString letter = isForeign ? KeyCodes::character(KeyCodes::keyCode(event)) : QString();
    if (letter.isEmpty()) return event.keyCombination();
    return QKeyCombination(event.modifiers(), Qt::Key(letter.front().toUpper().unicode()));
}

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

bool HYMenu::performKeyEquivalent(const QKeyEvent& event, KeyRoute route) {
    const QKeySequence key = commandOf(event);
    if (route == KeyRoute::MenuThenHolder) return hasSingleCommand(*this, key) || Menu::performKeyEquivalent(key);
    if (route == KeyRoute::MenuThenShows && Menu::performKeyEquivalent(key)) return true;
    if (!triggerHandler()) return false;
    announceCommand(key);
    return triggerHandler()(event, route == KeyRoute::MenuThenShows || route == KeyRoute::HolderThenShows);
}

MenuItem* HYMenu::addItem(MenuItem* item, int index) {
    Menu::addItem(item, index);
    NotificationCenter::shared().post(
        HYMainMenuDidChangeNotification, nullptr,
        {{"menuItem", QVariant::fromValue<QObject*>(item)}, {"index", int(actions().indexOf(item))}});
    return item;
}

} // namespace vela
