#pragma once

#include "platform/object/Object.h"

namespace vela {

// Remembers how to take changes back. What is registered while undoing becomes redo. Registrations of one turn of the
// main event loop form one step, which one undo takes back; a group that is opened by hand may outlive a turn, and
// everything registered meanwhile joins it. Safe from any thread: others wait while one undoes.
//
// All this is about changes that are made here. For those of others see `ChangesFromElsewhere`.
class UndoManager : public Object {
public:
    using Handler = std::function<void(Object& target)>;
    // Answers whether an action has nothing left to take back, now that this subject was changed from elsewhere.
    using Overtaking = std::function<bool(const QString& subject)>;

    // Holds the target weakly; its actions are dropped when it is gone. Ends the possibility to redo. The subject names
    // what of the target is changed, if others may change it, too; an action with several brings its own `overtaking`.
    void registerUndo(const Ref<Object>& target, Handler handler, const QString& subject = {},
                      Overtaking overtaking = {});
    template <typename T>
    void registerUndo(const Ref<T>& target, std::type_identity_t<std::function<void(T&)>> handler,
                      const QString& subject = {}, Overtaking overtaking = {}) {
        registerUndo(
            Ref<Object>(target), [handler = std::move(handler)](Object& object) { handler(static_cast<T&>(object)); },
            subject, std::move(overtaking));
    }
    // The usual case: writes the old value back by its key path, and registers the way back itself. Within one step
    // only the first value of a path counts, so observers that register each change cost nothing and may do so while
    // undoing.
    void registerUndoOfValue(const Ref<Object>& target, const QString& keyPath, const QVariant& value);

    // Nothing happens while a group that was opened by hand is open. A step that was overtaken from elsewhere only
    // leaves the list, and `UndoManagerDidPassOverNotification` tells its name.
    virtual void undo();
    virtual void redo();
    bool canUndo() const;
    bool canRedo() const;
    bool isUndoing() const;
    bool isRedoing() const;
    // Undo and redo leave alone what was changed of these objects before each was first among them. Steps that have
    // changed nothing else are passed over, and come back when it is left out again.
    void protect(const QList<Ref<Object>>& targets);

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

    // 0 keeps every step. Fewer levels drop the oldest at once. Deletions from elsewhere are counted apart.
    void setLevelsOfUndo(int levels);
    int levelsOfUndo() const;

    // Disabling nests.
    void disableUndoRegistration();
    void enableUndoRegistration();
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
    friend class ChangesFromElsewhere;
    struct Action;
    struct Step;
    struct State;

    void add(Action action);
    void openTurn();
    void closeStep();
    void replay(bool undoing);
    void post(const QString& name);
    std::vector<Step> overtake(const Action& change);
    void keepDeletion();

    std::unique_ptr<State> state_;
};

// While one lives, what this thread changes was asked for by somebody elsewhere, such as a phone or a script. That is
// no step: it joins none, pushes none out, and leaves what can be redone. But a step that has changed the same thing
// before is overtaken: it can't be taken back any more.
class ChangesFromElsewhere {
public:
    // What is registered with the manager of `deletions` becomes a step all the same, so that what others delete can be
    // brought back. Its name gets " (Remote)".
    explicit ChangesFromElsewhere(const Ref<UndoManager>& deletions = nullptr);
    // Without `areOvertaking` no step is overtaken either: for what follows by itself from an edit that was made here,
    // and goes when that is taken back.
    explicit ChangesFromElsewhere(bool areOvertaking);
    ~ChangesFromElsewhere();
    ChangesFromElsewhere(const ChangesFromElsewhere&) = delete;
    // Whether one lives on this thread.
    static bool areHere();
    static bool areOvertaking();

private:
    friend class UndoManager;
    const Ref<UndoManager> deletions_;
    const bool areOvertaking_ = true;
    ChangesFromElsewhere* const outer_;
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
// The step's name is in the user info.
inline const QString UndoManagerDidPassOverNotification = QStringLiteral("VelaUndoManagerDidPassOverNotification"),
                     UndoManagerStepNameKey = QStringLiteral("stepName");

} // namespace vela
