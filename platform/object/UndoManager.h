#pragma once

#include "platform/object/Object.h"

namespace vela {

// Remembers how to take changes back. What is registered while undoing becomes redo. Registrations of one turn of the
// main event loop form one step, which one undo takes back; a group that is opened by hand may outlive a turn, and
// everything registered meanwhile joins it. Safe from any thread: others wait while one undoes.
class UndoManager : public Object {
public:
    using Handler = std::function<void(Object& target)>;

    // Holds the target weakly; its actions are dropped when it is gone. Ends the possibility to redo.
    void registerUndo(const Ref<Object>& target, Handler handler);
    template <typename T>
    void registerUndo(const Ref<T>& target, std::type_identity_t<std::function<void(T&)>> handler) {
        registerUndo(Ref<Object>(target),
                     [handler = std::move(handler)](Object& object) { handler(static_cast<T&>(object)); });
    }
    // The usual case: writes the old value back by its key path, and registers the way back itself. Within one step
    // only the first value of a path counts, so observers that register each change cost nothing and may do so while
    // undoing.
    void registerUndoOfValue(const Ref<Object>& target, const QString& keyPath, const QVariant& value);

    // Nothing happens while a group that was opened by hand is open.
    virtual void undo();
    virtual void redo();
    bool canUndo() const;
    bool canRedo() const;
    bool isUndoing() const;
    bool isRedoing() const;

    void beginUndoGrouping();
    // Without a beginning nothing happens.
    void endUndoGrouping();
    // 0 when nothing was registered in this turn and no group is open. The group of the turn counts as one. Never
    // waits.
    int groupingLevel() const;
    // Without groups by event, what is registered outside of a group is a step of its own.
    bool groupsByEvent() const;
    void setGroupsByEvent(bool groups);

    // Names the step that is open, or the last one as long as it has no name: "Undo Move Layer" in the menu.
    void setActionName(const QString& name);
    QString undoActionName() const;
    QString redoActionName() const;
    QString undoMenuItemTitle() const;
    QString redoMenuItemTitle() const;

    // 0 keeps every step. Fewer levels drop the oldest at once.
    void setLevelsOfUndo(int levels);
    int levelsOfUndo() const;

    // Disabling nests.
    void disableUndoRegistration();
    void enableUndoRegistration();
    bool isUndoRegistrationEnabled() const;
    void removeAllActions();
    void removeAllActions(const Object* target);

    UndoManager();
    ~UndoManager() override;

protected:
    // Held by whoever registers, undoes or asks. Recursive, so that a group can be made under it.
    std::recursive_mutex& lock() const;
    // Completes what this turn has registered, unless a group that was opened by hand is open.
    void endTurn();

private:
    struct Action;
    struct Step;
    struct State;

    void add(Action action);
    void openTurn();
    void closeStep();
    void replay(bool undoing);
    void post(const QString& name);

    std::unique_ptr<State> state_;
};

// Posted with the manager as sender, on the thread that registers, undoes or redoes.
inline const QString UndoManagerDidUndoChangeNotification = QStringLiteral("NSUndoManagerDidUndoChangeNotification");
inline const QString UndoManagerDidRedoChangeNotification = QStringLiteral("NSUndoManagerDidRedoChangeNotification");
inline const QString UndoManagerWillUndoChangeNotification = QStringLiteral("NSUndoManagerWillUndoChangeNotification");
inline const QString UndoManagerWillRedoChangeNotification = QStringLiteral("NSUndoManagerWillRedoChangeNotification");
// The first action of a step is registered; the step is complete. Not while undoing and redoing.
inline const QString UndoManagerDidOpenUndoGroupNotification =
    QStringLiteral("NSUndoManagerDidOpenUndoGroupNotification");
inline const QString UndoManagerDidCloseUndoGroupNotification =
    QStringLiteral("NSUndoManagerDidCloseUndoGroupNotification");

} // namespace vela
