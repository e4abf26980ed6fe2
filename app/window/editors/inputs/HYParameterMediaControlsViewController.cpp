#include "app/window/editors/inputs/HYParameterMediaControlsViewController.h"

#include "app/base/keys/HYMediaCommand.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/window/editors/controls/HYPlayheadControl.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Button.h"
#include "platform/ui/Images.h"

#include <QHBoxLayout>

namespace vela {

using Command = HYMediaCommand;

Ref<HYMediaControllable> HYParameterMediaControlsViewController::mediaSource() const {
    const auto edited = renderer();
    return edited ? std::dynamic_pointer_cast<HYMediaControllable>(edited->sourceForInputKey(key())) : nullptr;
}

QWidget* HYParameterMediaControlsViewController::loadView() {
    auto* transport = new QWidget;
    transport->setFixedWidth(Form::labelWidth);
    auto* buttons = new QHBoxLayout(transport);
    buttons->setContentsMargins(0, 0, 0, 0);
    buttons->setSpacing(1);
    buttons->addWidget(makeButton(Command::SkipToStart, "TransportPrevious", QStringLiteral("Skip to Start")));
    buttons->addWidget(makeButton(Command::Rewind, "TransportRewind", QStringLiteral("Rewind")));
    buttons->addWidget(makeButton(Command::Play, "TransportPlay", QStringLiteral("Play or Pause")));
    buttons->addWidget(makeButton(Command::FastForward, "TransportFastForward", QStringLiteral("Fast Forward")));
    buttons->addWidget(makeButton(Command::SkipToEnd, "TransportNext", QStringLiteral("Skip to End")));
    makePlayhead();

    auto* row = new QWidget;
    auto* line = new QHBoxLayout(row);
    line->setContentsMargins(0, 0, 0, 0);
    line->setSpacing(FormRow::gap);
    line->addWidget(transport);
    line->addWidget(playheadControl_);
    return row;
}

Button* HYParameterMediaControlsViewController::makeButton(quint64 command, const QString& image,
                                                           const QString& toolTip) {
    Button* button = symbolButton(image, {}, toolTip, 20);
    button->setIconSize({12, 12});
    QObject::connect(button, &Button::pressed, [weak = weakOf(this), command] {
        if (const auto self = weak.lock()) self->press(command);
    });
    QObject::connect(button, &Button::released, [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->release();
    });
    return buttons_[command] = button;
}

void HYParameterMediaControlsViewController::press(quint64 command) {
    const auto source = mediaSource();
    if (!source) return;
    if (command == Command::Play && !offersPlay_) command = Command::Pause;
    pressed_ = source;
    if (source->activateMediaControls(command)) lastSelectedMediaControl_ = command;
    rendererDidChange();
}

void HYParameterMediaControlsViewController::release() {
    const quint64 command = std::exchange(lastSelectedMediaControl_, 0);
    if (const auto source = pressed_.lock(); source && command) source->deactivateMediaControls(command);
}

// ---- Scrubbing

void HYParameterMediaControlsViewController::makePlayhead() {
    playheadControl_ = new HYPlayheadControl;
    playheadControl_->playheadWidth = 3;
    playheadControl_->mouseDownHandler = [weak = weakOf(this)](double seconds) {
        if (const auto self = weak.lock()) self->beginScrubbing(seconds);
    };
    playheadControl_->mouseDraggedHandler = [weak = weakOf(this)](double seconds) {
        if (const auto self = weak.lock()) self->showFrameAt(seconds);
    };
    playheadControl_->mouseUpHandler = [weak = weakOf(this)](double) {
        if (const auto self = weak.lock()) self->endScrubbing();
    };
}

void HYParameterMediaControlsViewController::beginScrubbing(double seconds) {
    const auto source = mediaSource();
    scrubbed_ = source;
    if (!source) return;
    movieWasPlaying_ = source->isPlaying();
    source->activateMediaControls(Command::Pause);
    showFrameAt(seconds);
}

void HYParameterMediaControlsViewController::showFrameAt(double seconds) {
    const auto source = scrubbed_.lock();
    if (!source) return;
    source->activateMediaControls(Command::SeekToTime, {{"time", seconds}});
    source->activateMediaControls(Command::PauseAfterNextFrame);
    source->activateMediaControls(Command::Play);
}

void HYParameterMediaControlsViewController::endScrubbing() {
    const auto source = std::exchange(scrubbed_, {}).lock();
    if (!source) return;
    if (!movieWasPlaying_) source->activateMediaControls(Command::PauseAfterNextFrame);
    source->activateMediaControls(Command::Play);
}

void HYParameterMediaControlsViewController::letGo() {
    release();
    endScrubbing();
}

void HYParameterMediaControlsViewController::detach() {
    letGo();
    HYParameterViewController::detach();
}

// ---- Following the source

void HYParameterMediaControlsViewController::rendererDidChange() {
    if (const auto source = mediaSource()) source->setMediaControllableDelegate(refOf(this));
    updateControls();
}

void HYParameterMediaControlsViewController::scheduleUpdate() {
    if (isUpdateDue_.exchange(true)) return;
    Queue::main().async([weak = weakOf(this)] {
        const auto self = weak.lock();
        if (!self) return;
        self->isUpdateDue_ = false;
        self->updateControls();
    });
}

void HYParameterMediaControlsViewController::updateControls() {
    if (!isViewLoaded()) return;
    const auto source = mediaSource();
    playheadControl_->setEnabled(bool(source));
    playheadControl_->setDuration(source ? source->playbackDuration().seconds() : 0);
    playheadControl_->setPlayheadPosition(source ? source->playbackTime().seconds() : 0);

    const quint64 available = source ? source->availableMediaControls() : 0;
    const bool offersPlay = available & Command::Play;
    if (std::exchange(offersPlay_, offersPlay) != offersPlay)
        buttons_[Command::Play]->setIcon(imageNamed(offersPlay ? "TransportPlay" : "TransportPause"));
    for (const auto& [command, button] : buttons_.asKeyValueRange())
        button->setEnabled(available & (command == Command::Play ? Command::Play | Command::Pause : command));
}

} // namespace vela
