#include "app/base/uikit/controls/kit/FigureLabel.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/writers/uploader/HYFileUploaderOutputDestination.h"
#include "app/window/outputlist/OutputStatusViewController.h"
#include "platform/ui/Views.h"

#include <QProgressBar>

namespace vela {

namespace {

class HYFileUploaderStatusViewController : public OutputStatusViewController {
public:
    explicit HYFileUploaderStatusViewController(const Ref<HYFileUploaderOutputDestination>& output)
        : settings_(output->fileUploaderSettings()) {}

private:
    QWidget* loadView() override {
        auto* figures = new FigureGrid;
        size_ = figures->add("Size");
        speed_ = figures->add("Speed");
        remainingTime_ = figures->add("Time left");
        path_ = new Label;
        path_->setElideMode(Qt::ElideMiddle);
        Form form(this);
        form.wide(figures);
        form.wide(progress_ = new QProgressBar);
        progress_->setTextVisible(false);
        form.row("File:", path_);
        return form.view();
    }

    void updateStatus() override {
        size_->setText(settings_->currentUploadFileSizeString);
        speed_->setText(settings_->currentUploadSpeedString);
        remainingTime_->setText(settings_->remainingTimeString);
        progress_->setValue(qRound(settings_->fractionCompleted() * 100));
        path_->setText(settings_->currentlyUploadingURL().toLocalFile());
    }

    const Ref<HYFileUploaderSettings> settings_;
    FigureLabel *size_ = nullptr, *speed_ = nullptr, *remainingTime_ = nullptr;
    QProgressBar* progress_ = nullptr;
    Label* path_ = nullptr;
};

const bool added = addView<HYFileUploaderOutputDestination, HYFileUploaderStatusViewController>(StatusRole);

} // namespace

} // namespace vela
