#include "app/base/uikit/controls/kit/FigureLabel.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/ndi/output/HYNDIWriterOutputDestination.h"
#include "app/kinds/ndi/views/NDIViews.h"
#include "app/window/outputlist/OutputStatusViewController.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

class HYNDISenderStatusViewController : public OutputStatusViewController {
public:
    explicit HYNDISenderStatusViewController(const Ref<HYNDIWriterOutputDestination>& output) : output_(output) {}

private:
    QWidget* loadView() override {
        const auto settings = output_->ndiSenderSettings();
        Form form(this);
        auto* figures = new FigureGrid;
        FormRow& row = form.bindTo(settings).wide(figures);
        row.follow("connections",
                   [label = figures->add("Connections")](auto& count) { label->setText(count.toString()); });
        for (const auto& [caption, key] : {std::pair{"On program", "onProgram"}, {"On preview", "onPreview"}})
            row.follow(key,
                       [label = figures->add(caption)](auto& isOn) { label->setText(isOn.toBool() ? "Yes" : "No"); });
        frameRate_ = figures->add("Frame rate");
        droppedFrames_ = figures->add("Dropped");
        form.wide(encoderStatus_ = new StatusLine("encoderStatusMessage"));
        form.wide(levelMeter(output_->audioProvider()));
        addFailsafeChooser(form, *settings);
        form.button("NDI® Settings…", "showNDISettings:");
        return form.view();
    }

    void updateStatus() override {
        const auto dispatcher = output_->outputDispatcher();
        const double elapsed = dispatcher ? dispatcher->secondsRunning() : 0;
        const double frames = dispatcher ? double(dispatcher->frameCounter()) : 0;
        frameRate_->setText(elapsed > 0 ? QString::asprintf("%.1f FPS", frames / elapsed) : QStringLiteral("0 FPS"));
        droppedFrames_->setText(QStringLiteral("%1 Frames").arg(dispatcher ? dispatcher->droppedFramesCount() : 0));
        showState(*encoderStatus_, *output_);
    }

    const Ref<HYNDIWriterOutputDestination> output_;
    FigureLabel *frameRate_ = nullptr, *droppedFrames_ = nullptr;
    StatusLine* encoderStatus_ = nullptr;
};

const bool added = addView<HYNDIWriterOutputDestination, HYNDISenderStatusViewController>(StatusRole);

} // namespace

} // namespace vela
