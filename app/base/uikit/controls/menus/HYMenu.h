#pragma once

#include "platform/ui/Menu.h"

class QKeyEvent;

namespace vela {

// The main menu. Keys that no item claims go to all open shows, so that the hot keys of layers work from anywhere.
class HYMenu : public Menu {
    Q_OBJECT
public:
    using Menu::Menu;

    // Offers the key to every open show; whether any took it.
    using TriggerHandler = std::function<bool(const QKeyEvent&)>;
    static void setTriggerHandler(TriggerHandler handler);
    // Off while a shortcut is recorded. Safe from any thread.
    static void enableEventTriggers();
    static void disableEventTriggers();
    static bool eventTriggersEnabled();

    using Menu::performKeyEquivalent;
    bool performKeyEquivalent(const QKeyEvent& event);
    // Posts HYMainMenuDidChangeNotification, too.
    using Menu::addItem;
    MenuItem* addItem(MenuItem* item, int index = -1) override;
};

// With the entries "menuItem" (a QObject*) and "index".
inline const QString HYMainMenuDidChangeNotification = QStringLiteral("HYMainMenuDidChangeNotification");

} // namespace vela
