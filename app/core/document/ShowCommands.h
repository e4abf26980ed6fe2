#pragma once

#include "app/base/uikit/values/HYLiveState.h"
#include "app/base/uikit/values/HYShowStateProvider.h"
#include "app/base/uikit/values/SeenState.h"
#include "platform/object/Property.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Actions.h"

#include <QPointer>

class QWidget;

namespace vela {

class Alert;
class HYOutputDestination;
class HYTriggerEvent;
class Show;

// Starts and stops a show and its outputs, and passes triggers on. It answers the actions for these behind its
// document, and tells the show-state button what runs: the notifications about outputs are repeated with it as sender.
// Main thread.
class ShowCommands : public HYShowStateProvider, public Responder {
public:
    // The show has its layers, layer sets and outputs already.
    explicit ShowCommands(const Ref<Show>& show) : show_(show) {}

    vela::Property<HYLiveState> showState{this, "showState", HYLiveState::Off}; // the show controller's; only read
    QVariant getValueOfProperty(unsigned property, unsigned outputType) const override;
    // Whether somebody who pressed a switch at that time, in the host's seconds, had seen the present state.
    bool wasStateSeen(double pressedAt) const { return pressedAt - stateSince_ >= SeenState<HYLiveState>::reaction; }

    // During the countdown it goes live at once, or, with the Option flag, calls the countdown off.
    void startOrStopShow(uint32_t modifierFlags);
    // Warns of outputs that will not start with it; the warning holds nothing up.
    void startShow();
    void stopShow();

    // For all outputs of a type, whether or not they go with the show. When any runs, the toggle stops all.
    void startOrStopOutputs(OutputType type);
    void startOutputs(OutputType type);
    void stopOutputs(OutputType type);
    // True also while an output of the type is still starting.
    bool isRunning(OutputType type) const, isReady(OutputType type) const;
    QString whatIsMissing(OutputType type) const; // while none of them is ready

    // Offers it to all layers, then to all layer sets, between two frames; whether any acted on it.
    bool performTriggerEvent(const HYTriggerEvent& event);
    // So that what is half typed counts. Before a start half a number does not, for it would go on air: whoever gives
    // the command himself has finished it by that.
    enum class Typed { All, OnlyTexts };
    void finalizeUserInput(Typed counts = Typed::All);

protected:
    void setup() override;

private:
    void addActions();
    Ref<Show> openShow() const; // null once it closes
    // Tells it on the show's own window, which goes on: another show may be in front.
    QWidget* tellOnWindow(
        Alert alert, std::function<void(int response, bool isSuppressed)> handler = [](int, bool) {});
    std::function<void()> later(void (ShowCommands::*step)());
    void showWillGoLive();
    void enterOnceRecorded();
    void enterWithShow();
    void showWillEnd();
    void showDidEnd();
    void validateShowStart();
    void startDidFail(const HYOutputDestination& output, const Error& error);

    const Weak<Show> show_;
    std::vector<Token> tokens_;
    double stateSince_ = 0;         // in the host's seconds
    Timer entrance_;                // runs while what enters with the show waits for its recordings
    QList<const Object*> starting_; // the outputs that start with the show, only to be compared
    QStringList failedStarts_;
    QPointer<QWidget> warning_, failure_;
};

} // namespace vela
