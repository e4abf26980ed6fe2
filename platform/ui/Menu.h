#pragma once

#include "platform/ui/Actions.h"

#include <QMenu>
#include <optional>

namespace vela {

class Menu;

enum class ControlState { Off = 0, On = 1, Mixed = -1 };

// An entry of a menu or pop-up button. It names its action; who answers it decides each time whether it is enabled.
class MenuItem : public QAction {
    Q_OBJECT
public:
    MenuItem(const QString& title, const QString& action = {}, const QKeySequence& key = {}, QObject* parent = nullptr);

    // Stands for a value, which is its represented object.
    static MenuItem* withValue(const QString& title, const QVariant& value);

    QString title() const { return title_; }
    void setTitle(const QString& title);
    const QString& action() const { return action_; }
    // Goes to this responder instead of the focused view and its owners.
    void setTarget(Responder* target) { target_ = target; }
    void setAction(const QString& action, Responder* target = nullptr);
    // Without an action by name: runs this.
    void setHandler(std::function<void(MenuItem&)> handler) { handler_ = std::move(handler); }
    const QKeySequence& keyEquivalent() const { return key_; }

    ControlState state() const { return state_; }
    void setState(ControlState state);
    void setState(bool on) { setState(on ? ControlState::On : ControlState::Off); }
    bool isHidden() const { return !isVisible(); }
    void setHidden(bool hidden) { setVisible(!hidden); }
    // The application's image of that name, as high as the menu's letters.
    void addFontSizedImageWithName(const QString& name); // nobody calls it yet
    Menu* submenu() const;
    void setSubmenu(Menu* menu);

    QVariant representedObject;
    int tag = 0;

    // Asks whoever answers the action; disabled when nobody does.
    void validate();
    // As if chosen: false when it is disabled.
    bool perform();

private:
    void showTitle();
    QString title_, action_;
    QKeySequence key_;
    ResponderLink target_;
    std::function<void(MenuItem&)> handler_;
    ControlState state_ = ControlState::Off;
};

// A menu whose items are brought up to date each time before it opens and before a key is looked up in it.
class Menu : public QMenu {
    Q_OBJECT
public:
    explicit Menu(const QString& title = {}, QWidget* parent = nullptr);

    MenuItem* addItem(const QString& title, const QString& action = {}, const QKeySequence& key = {});
    // Takes the item over; at the end, or before `index`.
    virtual MenuItem* addItem(MenuItem* item, int index = -1);
    Menu* addSubmenu(const QString& title);
    // All entries that are no separators.
    QList<MenuItem*> items() const;
    MenuItem* itemWithTitle(const QString& title) const;
    MenuItem* itemWithAction(const QString& action) const;
    // Rebuilds the content before the menu opens.
    void setNeedsUpdate(std::function<void(Menu&)> update) { needsUpdate_ = std::move(update); }
    void update();

    // As if the first or last entry were chosen. False for an empty menu.
    bool selectFirstElement();
    bool selectLastElement(); // nobody calls it yet
    // Tells the editors that a command follows, so that they finish what the user is typing.
    void announceCommand(const QKeySequence& key);
    // Performs the enabled item with that key, here or in a submenu. False when none claims it.
    bool performKeyEquivalent(const QKeySequence& key);
    // Opens at the widget, the pointer's place by default, and returns when it is closed.
    void popUp(QWidget* at, std::optional<QPoint> place = {});

private:
    std::function<void(Menu&)> needsUpdate_;
};

} // namespace vela
