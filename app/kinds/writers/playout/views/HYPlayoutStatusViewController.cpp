#include "app/kinds/writers/playout/HYPlayoutWriterOutputDestination.h"
#include "app/window/outputlist/OutputForm.h"
#include "app/window/outputlist/OutputStatusViewController.h"
#include "platform/ui/Views.h"

#include <QLabel>

namespace vela {

namespace {

// The settings with which the output began, and how many frames were lost on their way to the card.
class HYPlayoutStatusViewController : public OutputStatusViewController {
public:
    explicit HYPlayoutStatusViewController(const Ref<HYPlayoutWriterOutputDestination>& output) : output_(output) {}

private:
    QWidget* loadView() override {
        Form form(this);
        const auto addText = [&form](const QString& label, const QString& text) {
            auto* field = new QLabel(text.isEmpty() ? QStringLiteral("Unknown") : text);
            field->setTextFormat(Qt::PlainText);
            form.row(label, field);
            return field;
        };
        const auto settings = output_->playoutSettings();
        const auto card = settings->device();
        addText("Device:", card ? card->displayName : QString());
        addText("Video format:", formatName(settings->videoFormatDescription));
        addText("Audio format:", formatName(settings->audioFormatDescription, "None"));
        const auto own = settings->deckLinkDevice(); // which may not be able to do what was set
        addText("Keying:", own && output_->isActive() ? own->playbackSettings().keyingMode : settings->keyingMode());
        if (settings->isKeyingInternally()) addText("Video input:", settings->videoInputConnection);
        droppedFrames_ = addText("Dropped frames:", "0");
        form.help(helpButton("HYHTPlaybackSettings"));
        return form.view();
    }

    // The writer's count takes in the dispatcher's.
    void updateStatus() override {
        if (const auto writer = output_->writer())
            droppedFrames_->setText(QString::number(writer->droppedFramesCount()));
    }

    const Ref<HYPlayoutWriterOutputDestination> output_;
    QLabel* droppedFrames_ = nullptr;
};

const bool added = addView<HYPlayoutWriterOutputDestination, HYPlayoutStatusViewController>(StatusRole);

} // namespace

} // namespace vela
