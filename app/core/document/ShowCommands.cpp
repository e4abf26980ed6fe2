#include "app/core/document/ShowCommands.h"

#include "app/base/keys/HYTriggerEvent.h"
#include "app/core/document/ShowStartValidation.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/layers/sets/HYLayerSetManager.h"
#include "app/core/outputs/HYOutputDestinationError.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/outputs/UserStops.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/Show.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/ChangesByHand.h"
#include "platform/object/NotificationCenter.h"
#include "platform/object/UndoManager.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThreadChecks.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Menu.h"
#include "platform/ui/TextField.h"
#include "platform/ui/keyboard/KeyCodes.h"
#include "platform/ui/windows/OperatorsWindow.h"

#include <QAbstractSpinBox>
#include <algorithm>

namespace vela {

namespace {

constexpr Seconds LongestStartOfRecordings(1);

const QString SuppressWarningKey = QStringLiteral("HYSuppressOutputDestinationNotReadyAlert");

// Window managers take Alt with the mouse, so on a button Ctrl stands in for it.
uint32_t modifierFlagsOf(const ActionSender& sender) {
    const uint32_t flags = KeyCodes::currentModifierFlags();
    return sender.as<QWidget>() && (flags & KeyCodes::Command) ? flags | KeyCodes::Option : flags;
}

} // namespace

void ShowCommands::setup() {
    const auto show = show_.lock();
    auto& center = NotificationCenter::shared();
    tokens_.push_back(show->showController->showState.observe(
        this,
        [this](HYLiveState state) {
            stateSince_ = hostSeconds();
            showState = state;
        },
        New | Initial));
    for (const QString& name : {HYShowControllerOutputDestinationStateDidChangeNotification,
                                HYShowControllerOutputDestinationStartStopOptionsDidChangeNotification})
        tokens_.push_back(center.observe(this, name, show->showController.get(), [this, name](Notification&) {
            NotificationCenter::shared().post(name, this);
        }));
    tokens_.push_back(
        center.observe(this, HYOutputDestinationDidStartNotification, nullptr, [this](Notification& notice) {
            if (entrance_.isActive()) enterOnceRecorded();
            const auto open = openShow();
            if (!open) return;
            const Error error = notice.userInfo.value("error").value<Error>();
            for (const auto& output : open->outputDestinationManager->toArray()) {
                if (notice.sender != output) continue;
                if (starting_.removeOne(output.get()) && error) startDidFail(*output, error);
            }
        }));
    addActions();
}

void ShowCommands::addActions() {
    // Each output hears beforehand that it is the user who stops it.
    const auto tell = [this](const std::function<bool(const HYOutputDestination&)>& isMeant) {
        if (const auto show = openShow())
            for (const auto& output : show->outputDestinationManager->toArray())
                if (output->isWanted() && isMeant(*output))
                    NotificationCenter::shared().post(UserWillStopNotification, output.get());
    };
    const auto endsShow = [this, tell](Run run) -> Run {
        return [this, tell, run](const ActionSender& sender) {
            if (isOnAir(showState())) tell(&HYOutputDestination::shouldStopOnBatchEnd);
            run(sender);
        };
    };
    const auto endsOutputs = [this, tell](OutputType type, Run run) -> Run {
        return [this, tell, type, run](const ActionSender& sender) {
            if (isRunning(type)) tell([type](const auto& output) { return output.outputType() == type; });
            run(sender);
        };
    };
    addAction(
        "startOrStopShow:", endsShow([this](const ActionSender& sender) { startOrStopShow(modifierFlagsOf(sender)); }),
        [this](MenuItem& item) {
            item.setTitle(isOnAir(showState()) ? "Stop Show" : "Start Show");
            return true;
        });
    addAction("startShow:", [this](auto&) { startShow(); });
    addAction("stopShow:", endsShow([this](auto&) { stopShow(); }));

    const struct {
        OutputType type;
        QString name, title;
    } families[] = {{Recording, "Recording:", "Recording"},
                    {Stream, "Streaming:", "Streaming"},
                    {Playout, "Playback:", "Playout"},
                    {Fullscreen, "Fullscreen:", "Fullscreen"},
                    {NDISender, "NDISender:", "NDI Sender"}};
    for (const auto& [type, name, title] : families) {
        addAction("startOrStop" + name, endsOutputs(type, [this, type = type](auto&) { startOrStopOutputs(type); }),
                  [this, type = type, title = title](MenuItem& item) {
                      item.setTitle((isRunning(type) ? "Stop " : "Start ") + title);
                      const bool isPossible = isRunning(type) || isReady(type);
                      item.setToolTip(isPossible ? QString() : whatIsMissing(type));
                      return isPossible;
                  });
        addAction("start" + name, [this, type = type](auto&) { startOutputs(type); });
        addAction("stop" + name, endsOutputs(type, [this, type = type](auto&) { stopOutputs(type); }));
    }
}

Ref<Show> ShowCommands::openShow() const {
    const auto show = show_.lock();
    return show && !show->documentIsClosing() ? show : nullptr;
}

QWidget* ShowCommands::tellOnWindow(Alert alert, std::function<void(int, bool)> handler) {
    alert.holdsUp = false;
    const auto isOurs = [this](QWidget* window) { return Actions::target("startShow:", window) == this; };
    return alert.beginSheet(operatorsWindow(isOurs), std::move(handler));
}

QVariant ShowCommands::getValueOfProperty(unsigned property, unsigned outputType) const {
    const auto show = show_.lock();
    return show ? show->outputDestinationManager->getValueOfProperty(property, outputType) : QVariant();
}

// ---- The show

void ShowCommands::startOrStopShow(uint32_t modifierFlags) {
    requireMainThread();
    const bool callsOff = showState() == HYLiveState::Preview && (modifierFlags & KeyCodes::Option);
    callsOff || isOnAir(showState()) ? stopShow() : startShow();
}

std::function<void()> ShowCommands::later(void (ShowCommands::*step)()) {
    return [weak = weakOf(this), step] {
        if (const auto self = weak.lock()) (*self.*step)();
    };
}

void ShowCommands::startShow() {
    requireMainThread();
    const auto show = openShow();
    if (!show) return;
    finalizeUserInput(Typed::OnlyTexts); // else the warning would be about what has just been typed
    validateShowStart();
    show->showController->start(later(&ShowCommands::showWillGoLive), later(&ShowCommands::stopShow));
}

void ShowCommands::stopShow() {
    requireMainThread();
    if (const auto show = openShow())
        show->showController->stopWithWillStopBlock(later(&ShowCommands::showWillEnd),
                                                    later(&ShowCommands::showDidEnd));
}

void ShowCommands::showWillGoLive() {
    finalizeUserInput(Typed::OnlyTexts);
    if (const auto show = openShow()) {
        starting_.clear();
        failedStarts_.clear();
        Alert::withdraw(failure_); // that of the show before
        for (const auto& output : show->outputDestinationManager->toArray())
            if (output->shouldStartOnBatchStart() && !output->isWanted() && output->canBegin())
                starting_.append(output.get());
        show->outputDestinationManager->startAll();
    }
    entrance_ = Timer::once(Queue::main(), LongestStartOfRecordings, later(&ShowCommands::enterWithShow));
    enterOnceRecorded();
}

// Recordings take a moment to start, and would miss the beginning of what enters meanwhile.
void ShowCommands::enterOnceRecorded() {
    const auto isStarting = [](const auto& output) { return output->isActive() && !output->isLive(); };
    const auto show = openShow();
    if (!show || std::ranges::none_of(show->outputDestinationManager->outputDestinationsOfType(Recording), isStarting))
        enterWithShow();
}

void ShowCommands::enterWithShow() {
    entrance_ = {};
    performTriggerEvent(HYTriggerEvent::triggerEventForStartAtShowDidStart());
}

void ShowCommands::showWillEnd() {
    entrance_ = {};
    performTriggerEvent(HYTriggerEvent::triggerEventForStartAtShowWillEnd());
    performTriggerEvent(HYTriggerEvent::triggerEventForStopAtShowWillEnd());
}

void ShowCommands::showDidEnd() {
    if (const auto show = openShow()) show->outputDestinationManager->stopAll();
    performTriggerEvent(HYTriggerEvent::triggerEventForStopAtShowDidEnd());
}

void ShowCommands::validateShowStart() {
    Alert::withdraw(warning_); // that of an earlier start
    const auto show = openShow();
    const auto error =
        validateShowStartFor(show->outputDestinationManager->toArray(), ShowTroubles::beforeOutputs(*show),
                             UserDefaults::standard().boolValue(SuppressWarningKey));
    if (!error) return;
    Alert alert(error->title, error->reason + "\n\n" + error->recoverySuggestion);
    alert.showsSuppressionButton = error->isOfChoice;
    alert.suppressionTitle = "Do not tell again what is not set to start with the show";
    warning_ = tellOnWindow(alert, [](int, bool isSuppressed) {
        if (!isSuppressed) return;
        UserDefaults::standard().setValue(SuppressWarningKey, true);
        UserDefaults::standard().synchronize();
    });
}

// Who has just started the show looks at the program, and not at the list of outputs.
void ShowCommands::startDidFail(const HYOutputDestination& output, const Error& error) {
    if (error.is(HYOutputDestinationError::domain, HYOutputDestinationError::NotActive)) return; // it was stopped
    const Trouble told = output.troubles->gravest();
    NamedTrouble failed{{output.title()}, told};
    if (told.text.isEmpty()) failed.trouble.text = error.localizedDescription();
    failedStarts_.append(failed.text());
    Alert::withdraw(failure_);
    failure_ = tellOnWindow({"Not everything has gone live with the show", failedStarts_.join(u'\n')});
}

// ---- Outputs

bool ShowCommands::isRunning(OutputType type) const {
    const auto show = show_.lock();
    return show && std::ranges::any_of(show->outputDestinationManager->outputDestinationsOfType(type),
                                       &HYOutputDestination::isWanted);
}

bool ShowCommands::isReady(OutputType type) const {
    const auto show = openShow();
    return show && show->outputDestinationManager->outputDestinationsAreReadyToGoLiveWithType(type);
}

QString ShowCommands::whatIsMissing(OutputType type) const {
    const auto show = openShow();
    if (!show) return {};
    const auto outputs = show->outputDestinationManager->outputDestinationsOfType(type);
    if (outputs.isEmpty()) return "There is none yet: press + at Output Destinations.";
    return outputs.first()->title() + ": " + outputs.first()->settings->missing().text;
}

void ShowCommands::startOrStopOutputs(OutputType type) {
    requireMainThread();
    isRunning(type) ? stopOutputs(type) : startOutputs(type);
}

void ShowCommands::startOutputs(OutputType type) {
    requireMainThread();
    if (type == Recording || type == Stream) finalizeUserInput(Typed::OnlyTexts);
    if (const auto show = openShow())
        for (const auto& output : show->outputDestinationManager->outputDestinationsOfType(type)) output->start();
}

void ShowCommands::stopOutputs(OutputType type) {
    requireMainThread();
    if (const auto show = openShow())
        for (const auto& output : show->outputDestinationManager->outputDestinationsOfType(type)) output->stop();
}

// ---- Input

bool ShowCommands::performTriggerEvent(const HYTriggerEvent& event) {
    requireMainThread();
    const auto show = openShow();
    if (!show) return false;
    velaLog(LogTriggers, 4,
            QString::asprintf("%s <%p> - Document handling trigger event: ", __func__, static_cast<void*>(show.get())) +
                event.debugDescription());
    std::optional<ChangesFromElsewhere> byItself; // a moment of the show is no step of the operator's
    if (!event.representedEvent()) byItself.emplace();
    const LiveSwitches::Together oneFrame(*show->layers);
    const bool byLayer = show->layers->performTriggerEvent(event);
    return show->layerSetManager->performTriggerEvent(event) || byLayer;
}

void ShowCommands::finalizeUserInput(Typed counts) {
    requireMainThread();
    const QPointer<QWidget> view = Actions::focusedView();
    if (!view || Actions::target("startShow:", view) != this) return;
    const ChangesByHand own; // whoever starts the show
    // The user may be in the middle of a word: the field stays, and no letter of it becomes a hot key.
    auto* field = qobject_cast<TextField*>(view.data());
    const bool isNumber = field ? field->isNumber() : qobject_cast<QAbstractSpinBox*>(view.data()) != nullptr;
    if (isNumber && counts == Typed::OnlyTexts) return;
    if (field) return field->commitSoFar();
    if (!view->testAttribute(Qt::WA_InputMethodEnabled)) return; // no text, such as a hot key that is being recorded
    view->clearFocus();
    if (view && view->isVisible()) view->setFocus();
}

} // namespace vela
