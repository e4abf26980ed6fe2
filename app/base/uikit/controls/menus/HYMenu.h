#pragma once

#include "app/base/uikit/controls/menus/KeyRoute.h"
#include "platform/ui/Menu.h"

class QKeyEvent;

namespace vela {

// The main menu. Keys that no item claims go to the shows, whose layers have hot keys.
class HYMenu : public Menu {
    Q_OBJECT
public:
    using Menu::Menu;

    // Offers the key to all open shows or to the one in front; whether any took it.
    using TriggerHandler = std::function<bool(const QKeyEvent&, bool toAll)>;
    static void setTriggerHandler(TriggerHandler handler);
    // Off while a shortcut is recorded. Safe from any thread.
    static void enableEventTriggers();
    static void disableEventTriggers();
    static bool eventTriggersEnabled();

    // The key as menus name it. A layout without Latin letters types others, but commands stay where they are.
    static QKeySequence commandOf(const QKeyEvent& event);

    using Menu::performKeyEquivalent;
    // Takes the key as far as its route leads through menu and shows; whether somebody there took it. A held key runs
    // only items that repeat (`autoRepeat`).
    bool performKeyEquivalent(const QKeyEvent& event, KeyRoute route);
    // Posts HYMainMenuDidChangeNotification, too.
    using Menu::addItem;
    MenuItem* addItem(MenuItem* item, int index = -1) override;
};

// With the entries "menuItem" (a QObject*) and "index".
inline const QString HYMainMenuDidChangeNotification = QStringLiteral("HYMainMenuDidChangeNotification");

} // namespace vela
