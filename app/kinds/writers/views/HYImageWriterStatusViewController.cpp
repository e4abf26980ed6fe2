#include "app/base/files/HYMovieUtilities.h"
#include "app/base/uikit/controls/kit/FigureLabel.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/writers/imagesequence/HYImageWriterOutputDestination.h"
#include "app/kinds/writers/views/FileStatusViewController.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

class HYImageWriterStatusViewController : public FileStatusViewController {
public:
    explicit HYImageWriterStatusViewController(const Ref<HYImageWriterOutputDestination>& output) : output_(output) {
        addAction("openURL:", [this](auto&) { output_->imageWriterSettings()->showRecordFolderInFinder(); });
    }

private:
    QWidget* loadView() override {
        auto* figures = new FigureGrid;
        fileCount_ = figures->add("Images");
        writtenSize_ = figures->add("Written");
        availableSpace_ = figures->add("Free space");
        droppedFrames_ = figures->add("Dropped");
        Form form(this);
        form.wide(figures);
        addPath(form.row("Last image:"));
        return form.view();
    }

    void updateStatus() override {
        showPath(output_->lastImageURL, "n/a");
        fileCount_->setText(QString::number(output_->writtenFileCount()));
        writtenSize_->setText(HYMovieUtilities::sharedUtilities().displayValueForFileSize(output_->writtenSize));
        availableSpace_->setText(availableSpace(*output_->imageWriterSettings()));
        droppedFrames_->setText(QString::number(output_->droppedFileCount()));
    }

    const Ref<HYImageWriterOutputDestination> output_;
    FigureLabel *fileCount_ = nullptr, *writtenSize_ = nullptr, *availableSpace_ = nullptr, *droppedFrames_ = nullptr;
};

const bool added = addView<HYImageWriterOutputDestination, HYImageWriterStatusViewController>(StatusRole);

} // namespace

} // namespace vela
