#include "platform/object/UndoManager.h"

#include "platform/object/ChangesByHand.h"
#include "platform/object/FirstException.h"
#include "platform/object/NotificationCenter.h"
#include "platform/object/UndoTurnHold.h"

#include <QCoreApplication>
#include <QThread>
#include <algorithm>
#include <vector>

namespace vela {

struct UndoManager::Action {
    Weak<Object> target;
    Handler handler;
    QString subject; // of a value that is written back its key path
    Overtaking overtaking = {};

    bool isOvertakenBy(const Action& change) const {
        return isSameObject(target, change.target) &&
               (overtaking ? overtaking(change.subject) : subject == change.subject);
    }
};

struct UndoManager::Step {
    QString name;
    std::vector<Action> actions;
    bool isFromElsewhere = false, isOvertaken = false;
    int64_t number = 0; // counts them
};

// An action may own an object whose end calls the manager again. So actions are moved out first and freed last.
struct UndoManager::State {
    using Steps = std::vector<Step>; // the latest last

    std::recursive_mutex mutex;
    Steps undo, redo;
    Step open;     // gathers what is registered
    Step running;  // what is still to be taken back by the present undo or redo
    Step deletion; // gathers what is deleted from elsewhere
    std::atomic<int> level = 0;
    bool hasTurn = false;    // the outermost open group is that of the turn,
    bool turnIsOver = false; // which ended while a group inside it was open
    bool isUndoing = false, isRedoing = false;
    bool groupsByEvent = true;
    int levelsOfUndo = 0, disabled = 0;
    struct Protected {
        Weak<Object> target;
        int64_t since; // the number of the first step that may change it
    };
    std::vector<Protected> protectedTargets;

    bool isRecording() const { return !isUndoing && !isRedoing; }
    bool isHeldOpen() const { return level > int(hasTurn); }

    bool isProtected(const Step& step, const Action& action) const {
        return std::ranges::any_of(protectedTargets, [&](const Protected& each) {
            return step.number < each.since && isSameObject(action.target, each.target);
        });
    }
    // Whether anything comes of taking it back now. Its targets may all be gone.
    bool isPossible(const Step& step) const {
        const auto counts = [&](const Action& a) { return !a.target.expired() && !isProtected(step, a); };
        return step.isOvertaken || std::ranges::any_of(step.actions, counts);
    }
    const Step* latest(const Steps& steps) const {
        auto found = std::find_if(steps.rbegin(), steps.rend(), [this](const Step& step) { return isPossible(step); });
        return found == steps.rend() ? nullptr : &*found;
    }
    static Step takeOut(Steps& steps, const Step* step) {
        const auto place = steps.begin() + (step - steps.data());
        Step taken = std::move(*place);
        steps.erase(place);
        return taken;
    }
    Steps dropOldest() {
        Steps dropped;
        for (const bool isFromElsewhere : {false, true}) {
            const auto counts = [=](const Step& step) { return step.isFromElsewhere == isFromElsewhere; };
            for (auto tooMany = std::ranges::count_if(undo, counts) - levelsOfUndo; levelsOfUndo > 0 && tooMany > 0;
                 --tooMany)
                dropped.push_back(takeOut(undo, &*std::ranges::find_if(undo, counts)));
        }
        return dropped;
    }
};

namespace {

// Calls the block when the main thread is back in the event loop that it is in now; not inside a modal dialog.
void atEndOfTurn(std::function<void()> block) {
    auto* application = QCoreApplication::instance();
    if (!application) return;
    if (QThread::currentThread() != application->thread()) {
        QMetaObject::invokeMethod(application, std::move(block), Qt::QueuedConnection);
        return;
    }
    auto* turn = new QObject(application);
    QObject::connect(turn, &QObject::destroyed, std::move(block));
    turn->deleteLater();
}

QString menuItemTitle(const QString& verb, const QString& name) {
    return name.isEmpty() ? verb : verb + ' ' + name;
}

} // namespace

UndoManager::UndoManager() : state_(std::make_unique<State>()) {}
UndoManager::~UndoManager() = default;

std::recursive_mutex& UndoManager::lock() const {
    return state_->mutex;
}

static thread_local ChangesFromElsewhere* elsewhere = nullptr;

void UndoManager::post(const QString& name) {
    NotificationCenter::shared().post(name, this);
}

// ---- Registering

void UndoManager::registerUndo(const Ref<Object>& target, Handler handler, const QString& subject,
                               Overtaking overtaking) {
    add({target, std::move(handler), subject, std::move(overtaking)});
}

void UndoManager::registerUndoOfValue(const Ref<Object>& target, const QString& keyPath, const QVariant& value) {
    std::lock_guard guard(lock());
    const auto isSame = [&](const Action& a) { return a.subject == keyPath && isSameObject(a.target, target); };
    if (!elsewhere && std::ranges::any_of(state_->open.actions, isSame)) return;
    add({target,
         [this, keyPath, value](Object& object) {
             const QVariant now = object.valueForKeyPath(keyPath);
             if (object.setValueForKeyPath(keyPath, value))
                 registerUndoOfValue(refOf(&object), keyPath, now);
             else
                 qWarning("Undo can't set \"%s\" of %s", qPrintable(keyPath), qPrintable(object.description()));
         },
         keyPath});
}

void UndoManager::add(Action action) {
    State::Steps dropped;
    std::lock_guard guard(lock());
    auto& s = *state_;
    if (s.disabled > 0 || action.target.expired()) return;
    if (elsewhere && s.isRecording()) {
        if (elsewhere->deletions_.get() == this) return s.deletion.actions.push_back(std::move(action));
        return void(dropped = overtake(action));
    }
    openTurn();
    s.open.isOvertaken = false;
    s.open.actions.push_back(std::move(action));
    if (s.isRecording()) {
        std::swap(dropped, s.redo);
        if (s.open.actions.size() == 1) post(UndoManagerDidOpenUndoGroupNotification);
    }
    if (s.level == 0) closeStep();
}

void UndoManager::setActionName(const QString& name) {
    std::lock_guard guard(lock());
    auto& s = *state_;
    if (elsewhere && s.isRecording()) {
        if (elsewhere->deletions_.get() == this) s.deletion.name = name;
    } else if (s.level > 0)
        s.open.name = name;
    else if (!s.undo.empty() && s.undo.back().name.isEmpty())
        s.undo.back().name = name;
}

void UndoManager::disableUndoRegistration() {
    std::lock_guard guard(lock());
    ++state_->disabled;
}

void UndoManager::enableUndoRegistration() {
    std::lock_guard guard(lock());
    if (state_->disabled > 0) --state_->disabled;
}

// ---- From elsewhere

std::vector<UndoManager::Step> UndoManager::overtake(const Action& change) {
    if (change.subject.isEmpty() || !elsewhere->areOvertaking_) return {};
    std::vector<Step> dropped(1);
    auto& s = *state_;
    const auto leave = [&](Step& step) {
        const auto overtaken = std::ranges::stable_partition(
            step.actions, [&](const Action& action) { return !action.isOvertakenBy(change); });
        if (overtaken.empty()) return;
        std::ranges::move(overtaken, std::back_inserter(dropped.front().actions));
        step.actions.erase(overtaken.begin(), overtaken.end());
        step.isOvertaken = step.actions.empty();
    };
    std::ranges::for_each(s.undo, leave);
    std::ranges::for_each(s.redo, leave);
    leave(s.open);
    return dropped;
}

void UndoManager::keepDeletion() {
    State::Steps dropped;
    std::lock_guard guard(lock());
    auto& s = *state_;
    Step step = std::exchange(s.deletion, {});
    if (step.actions.empty()) return;
    if (!step.name.isEmpty()) step.name += QStringLiteral(" (Remote)");
    step.isFromElsewhere = true;
    // What is protected from now on was changed before.
    step.number = s.open.actions.empty() ? s.open.number++ : s.open.number;
    s.undo.push_back(std::move(step));
    dropped = s.dropOldest();
    post(UndoManagerDidCloseUndoGroupNotification);
}

ChangesFromElsewhere::ChangesFromElsewhere(const Ref<UndoManager>& deletions)
    : deletions_(deletions), outer_(std::exchange(elsewhere, this)) {}

ChangesFromElsewhere::ChangesFromElsewhere(bool areOvertaking)
    : areOvertaking_(areOvertaking), outer_(std::exchange(elsewhere, this)) {}

bool ChangesFromElsewhere::areHere() {
    return elsewhere;
}

bool ChangesFromElsewhere::areOvertaking() {
    return elsewhere && elsewhere->areOvertaking_;
}

ChangesFromElsewhere::~ChangesFromElsewhere() {
    elsewhere = outer_;
    if (deletions_) deletions_->keepDeletion();
}

ChangesByHand::ChangesByHand() : interrupted_(std::exchange(elsewhere, nullptr)) {}

ChangesByHand::~ChangesByHand() {
    elsewhere = interrupted_;
}

// ---- Groups

void UndoManager::openTurn() {
    auto& s = *state_;
    if (s.level > 0 || !s.groupsByEvent) return;
    s.level = 1;
    s.hasTurn = true;
    atEndOfTurn([weak = weakOf(this)] {
        UndoTurnHold::whenReleased([weak] {
            if (auto self = weak.lock()) self->endTurn();
        });
    });
}

void UndoManager::endTurn() {
    std::lock_guard guard(lock());
    auto& s = *state_;
    if (!s.hasTurn || !s.isRecording()) return;
    s.turnIsOver = true;
    if (!s.isHeldOpen()) closeStep();
}

void UndoManager::beginUndoGrouping() {
    std::lock_guard guard(lock());
    openTurn();
    ++state_->level;
}

void UndoManager::endUndoGrouping() {
    std::lock_guard guard(lock());
    auto& s = *state_;
    if (!s.isHeldOpen()) return;
    --s.level;
    if (s.level == 0 || (s.turnIsOver && !s.isHeldOpen())) closeStep();
}

void UndoManager::closeStep() {
    State::Steps dropped;
    auto& s = *state_;
    Step step = std::exchange(s.open, Step{.number = s.open.number + 1});
    s.level = 0;
    s.hasTurn = s.turnIsOver = false;
    if (step.actions.empty() && !step.isOvertaken) return;
    (s.isUndoing ? s.redo : s.undo).push_back(std::move(step));
    dropped = s.dropOldest();
    if (s.isRecording()) post(UndoManagerDidCloseUndoGroupNotification);
}

int UndoManager::groupingLevel() const {
    return state_->level;
}

bool UndoManager::groupsByEvent() const {
    std::lock_guard guard(lock());
    return state_->groupsByEvent;
}

void UndoManager::setGroupsByEvent(bool groups) {
    std::lock_guard guard(lock());
    state_->groupsByEvent = groups;
}

// ---- Undoing

void UndoManager::undo() {
    replay(true);
}
void UndoManager::redo() {
    replay(false);
}

void UndoManager::replay(bool undoing) {
    Step taken;
    std::lock_guard guard(lock());
    auto& s = *state_;
    auto& steps = undoing ? s.undo : s.redo;
    if (!s.isRecording() || s.isHeldOpen()) return;
    closeStep();
    if (!s.latest(steps)) return;
    post(undoing ? UndoManagerWillUndoChangeNotification : UndoManagerWillRedoChangeNotification);
    closeStep(); // an editor may have registered its text first
    auto* step = s.latest(steps);
    if (!step) return;
    taken = State::takeOut(steps, step);
    if (taken.isOvertaken) {
        NotificationCenter::shared().post(UndoManagerDidPassOverNotification, this,
                                          {{UndoManagerStepNameKey, taken.name}});
        return;
    }
    s.running = std::move(taken);

    // What the actions register becomes the step of the way back.
    (undoing ? s.isUndoing : s.isRedoing) = true;
    s.open.name = s.running.name;
    s.open.isFromElsewhere = s.running.isFromElsewhere;
    s.level = 1;
    s.hasTurn = true;
    FirstException thrown;
    while (!s.running.actions.empty()) {
        const Action action = std::move(s.running.actions.back());
        s.running.actions.pop_back();
        if (auto target = action.target.lock(); target && !s.isProtected(s.running, action))
            thrown.guard([&] { action.handler(*target); });
    }
    closeStep();
    s.isUndoing = s.isRedoing = false;
    post(undoing ? UndoManagerDidUndoChangeNotification : UndoManagerDidRedoChangeNotification);
    thrown.rethrow();
}

bool UndoManager::isUndoing() const {
    std::lock_guard guard(lock());
    return state_->isUndoing;
}

bool UndoManager::isRedoing() const {
    std::lock_guard guard(lock());
    return state_->isRedoing;
}

void UndoManager::protect(const QList<Ref<Object>>& targets) {
    std::lock_guard guard(lock());
    auto& s = *state_;
    const auto before = std::exchange(s.protectedTargets, {});
    for (const auto& target : targets) {
        const auto known =
            std::ranges::find_if(before, [&](const auto& each) { return isSameObject(each.target, target); });
        const int64_t next = s.open.number + !s.open.actions.empty();
        s.protectedTargets.push_back({target, known == before.end() ? next : known->since});
    }
}

bool UndoManager::canUndo() const {
    std::lock_guard guard(lock());
    const auto& s = *state_;
    return s.isRecording() && !s.isHeldOpen() && (s.isPossible(s.open) || s.latest(s.undo));
}

bool UndoManager::canRedo() const {
    std::lock_guard guard(lock());
    const auto& s = *state_;
    return s.isRecording() && !s.isHeldOpen() && s.latest(s.redo);
}

QString UndoManager::undoActionName() const {
    std::lock_guard guard(lock());
    const auto& s = *state_;
    auto* step = s.isRecording() && s.isPossible(s.open) ? &s.open : s.latest(s.undo);
    return step ? step->name : QString();
}

QString UndoManager::redoActionName() const {
    std::lock_guard guard(lock());
    auto* step = state_->latest(state_->redo);
    return step ? step->name : QString();
}

QString UndoManager::undoMenuItemTitle() const {
    return menuItemTitle(QStringLiteral("Undo"), undoActionName());
}
QString UndoManager::redoMenuItemTitle() const {
    return menuItemTitle(QStringLiteral("Redo"), redoActionName());
}

// ---- Forgetting

void UndoManager::setLevelsOfUndo(int levels) {
    State::Steps dropped;
    std::lock_guard guard(lock());
    state_->levelsOfUndo = levels;
    dropped = state_->dropOldest();
}

int UndoManager::levelsOfUndo() const {
    std::lock_guard guard(lock());
    return state_->levelsOfUndo;
}

void UndoManager::removeAllActions() {
    State::Steps undo, redo;
    std::vector<Action> open, running;
    std::lock_guard guard(lock());
    std::swap(undo, state_->undo);
    std::swap(redo, state_->redo);
    std::swap(open, state_->open.actions);
    state_->open.isOvertaken = false;
    std::swap(running, state_->running.actions);
}

void UndoManager::removeAllActions(const Object* target) {
    std::vector<Action> dropped;
    if (!target) return;
    const auto gone = target->weak_from_this();
    std::lock_guard guard(lock());
    auto& s = *state_;
    auto forget = [&](Step& step) {
        auto from = std::stable_partition(step.actions.begin(), step.actions.end(),
                                          [&](const Action& action) { return !isSameObject(action.target, gone); });
        std::move(from, step.actions.end(), std::back_inserter(dropped));
        step.actions.erase(from, step.actions.end());
    };
    for (Step& step : s.undo) forget(step);
    for (Step& step : s.redo) forget(step);
    forget(s.open);
    forget(s.running);
    forget(s.deletion);
}

} // namespace vela
