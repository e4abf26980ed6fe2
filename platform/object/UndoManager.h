#pragma once

#include "object/Object.h"

namespace vela {

// Remembers how to take changes back. What is registered while undoing becomes redo. Registrations of one turn of the
// main event loop form one group, which one undo takes back; explicit groups may outlive a turn. Not locked here: a
// subclass adds that.
class UndoManager : public Object {
public:
    using Handler = std::function<void(Object& target)>;

    // Holds the target weakly; its actions are dropped when it is gone.
    virtual void registerUndo(const Ref<Object>& target, Handler handler);
    // The usual case: writes the old value back by name.
    void registerUndoOfValue(const Ref<Object>& target, const QString& key, const QVariant& value);

    virtual void undo();
    virtual void redo();
    bool canUndo() const;
    bool canRedo() const;
    virtual bool isUndoing() const;
    bool isRedoing() const;

    virtual void beginUndoGrouping();
    virtual void endUndoGrouping();
    virtual int groupingLevel() const;
    bool groupsByEvent() const;
    void setGroupsByEvent(bool groups);

    // The name of the group that is open or was closed last: "Undo Move Layer" in the menu.
    virtual void setActionName(const QString& name);
    QString undoActionName() const;
    QString redoActionName() const;
    QString undoMenuItemTitle() const;
    QString redoMenuItemTitle() const;

    // 0 keeps every group. Fewer levels drop the oldest at once.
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

private:
    struct State;
    std::unique_ptr<State> state_;
};

// Posted with the manager as sender.
inline const QString UndoManagerDidUndoChangeNotification = QStringLiteral("NSUndoManagerDidUndoChangeNotification");
inline const QString UndoManagerDidRedoChangeNotification = QStringLiteral("NSUndoManagerDidRedoChangeNotification");
inline const QString UndoManagerWillUndoChangeNotification = QStringLiteral("NSUndoManagerWillUndoChangeNotification");
inline const QString UndoManagerWillRedoChangeNotification = QStringLiteral("NSUndoManagerWillRedoChangeNotification");
inline const QString UndoManagerDidOpenUndoGroupNotification =
    QStringLiteral("NSUndoManagerDidOpenUndoGroupNotification");
inline const QString UndoManagerDidCloseUndoGroupNotification =
    QStringLiteral("NSUndoManagerDidCloseUndoGroupNotification");
inline const QString UndoManagerCheckpointNotification = QStringLiteral("NSUndoManagerCheckpointNotification");

} // namespace vela
