#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/capture/HYTestVideoAudioSource.h"
#include "app/window/sourcelist/HYSourceSettingsViewController.h"
#include "platform/ui/Views.h"

namespace vela {

// How long the sync test is white and black, and what is heard while it is white.
class HYTestVideoAudioSettingsViewController : public HYSourceSettingsViewController {
    QWidget* loadView() override {
        QList<Choice> sounds;
        for (const QString& name : HYTestVideoAudioSource::soundNames()) sounds.append({name, name});
        Form form(this, Form::Style::SourceCard);
        form.number("White:", "durationWhite", 0, INFINITY, "s", "0.0##");
        form.number("Black:", "durationBlack", 0, INFINITY, "s", "0.0##");
        form.choiceOf("Signal:", "selectedTestSoundName", sounds);
        return form.view();
    }
};

static const bool added = addView<HYTestVideoAudioSource, HYTestVideoAudioSettingsViewController>();

} // namespace vela
