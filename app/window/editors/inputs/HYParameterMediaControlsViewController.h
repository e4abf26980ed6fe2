#pragma once

#include "app/core/sources/SourceControls.h"
#include "app/window/editors/inputs/HYParameterViewController.h"

#include <atomic>

namespace vela {

class Button;
class HYPlayheadControl;

// The transport of the source that an input has at the time: buttons for what it can do now, and a playhead. Whoever
// shows it calls `rendererDidChange` when the input has got another source.
class HYParameterMediaControlsViewController : public HYParameterViewController, public HYMediaControllableDelegate {
public:
    using HYParameterViewController::HYParameterViewController;

    void rendererDidChange() override;
    void detach() override;

    // From any thread.
    void availableMediaControlsDidChange(HYMediaControllable&) override { scheduleUpdate(); }
    void playbackTimeDidChange(HYMediaControllable&) override { scheduleUpdate(); }

protected:
    QWidget* loadView() override;
    // A source tells only one delegate: the one that is seen.
    void viewDidAppear() override { rendererDidChange(); }
    void viewDidDisappear() override { letGo(); }

private:
    Ref<HYMediaControllable> mediaSource() const;
    Button* makeButton(quint64 command, const QString& image, const QString& toolTip);
    void makePlayhead();
    void press(quint64 command);
    void release();
    void beginScrubbing(double seconds);
    void showFrameAt(double seconds);
    void endScrubbing();
    // Ends what the user holds, when no release will come: the film may be on air.
    void letGo();
    void scheduleUpdate();
    void updateControls();

    QMap<quint64, Button*> buttons_; // the one of Play pauses too
    HYPlayheadControl* playheadControl_ = nullptr;
    Weak<HYMediaControllable> pressed_, scrubbed_; // the input may get another source meanwhile
    quint64 lastSelectedMediaControl_ = 0;
    bool offersPlay_ = true, movieWasPlaying_ = false;
    std::atomic<bool> isUpdateDue_ = false;
};

} // namespace vela
