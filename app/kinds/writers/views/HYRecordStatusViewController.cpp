#include "app/base/files/HYMovieUtilities.h"
#include "app/base/uikit/controls/kit/FigureLabel.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/writers/recording/HYFileWriterOutputDestination.h"
#include "app/kinds/writers/views/FileStatusViewController.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

class HYRecordStatusViewController : public FileStatusViewController {
public:
    explicit HYRecordStatusViewController(const Ref<HYFileWriterOutputDestination>& output) : output_(output) {
        addAction("openURL:", [this](auto&) { revealFiles({output_->lastFileRecordingURL().toLocalFile()}); });
    }

private:
    QWidget* loadView() override {
        auto* figures = new FigureGrid;
        duration_ = figures->add("Duration");
        fileSize_ = figures->add("File size");
        availableSpace_ = figures->add("Free space");
        timeRemaining_ = figures->add("Time left");
        frameRate_ = figures->add("Frame rate");
        droppedFrames_ = figures->add("Dropped");
        Form form(this);
        form.wide(figures);
        addPath(form.wide(encoderStatus_ = new StatusLine("encoderStatusMessage")));
        if (output_->audioProvider()->hasAudio()) form.wide(levelMeter(output_->audioProvider()));
        return form.view();
    }

    void updateStatus() override {
        const auto dispatcher = output_->outputDispatcher();
        if (!dispatcher) return;
        const auto& formats = HYMovieUtilities::sharedUtilities();
        const auto settings = output_->recordSettings();
        const MediaTime left = settings->estimatedTimeRemaining;

        showPath(dispatcher->URL(), {});
        duration_->setText(formats.displayValueForTimeInterval(dispatcher->secondsRunning()));
        fileSize_->setText(formats.displayValueForFileSize(dispatcher->writtenSize));
        availableSpace_->setText(availableSpace(*settings));
        timeRemaining_->setText(left.isNumeric() ? formats.displayValueForEstimatedDuration(left) : "unknown");
        frameRate_->setText(QString::asprintf("%.1f FPS", dispatcher->writer()->encoderRateFPS()));
        // The dispatcher tells the writer of those that it drops.
        droppedFrames_->setText(QStringLiteral("%1 Frames").arg(dispatcher->writer()->droppedFramesCount()));
        showState(*encoderStatus_, *output_);
    }

    const Ref<HYFileWriterOutputDestination> output_;
    FigureLabel *duration_ = nullptr, *fileSize_ = nullptr, *availableSpace_ = nullptr, *timeRemaining_ = nullptr,
                *frameRate_ = nullptr, *droppedFrames_ = nullptr;
    StatusLine* encoderStatus_ = nullptr;
};

const bool added = addView<HYFileWriterOutputDestination, HYRecordStatusViewController>(StatusRole);

} // namespace

} // namespace vela
