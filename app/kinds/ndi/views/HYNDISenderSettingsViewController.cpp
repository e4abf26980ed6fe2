#include "app/base/files/HYMovieUtilities.h"
#include "app/base/uikit/controls/panes/HYHeightCollapsibleViewController.h"
#include "app/kinds/ndi/output/HYNDISenderSettings.h"
#include "app/kinds/ndi/views/NDIViews.h"
#include "app/window/outputlist/OutputForm.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

const QString sameAsSource = QStringLiteral("Same as Video Source");
const QString sameAsProgram = QStringLiteral("Same as Program Output");

QList<Choice> frameRateChoices() {
    const auto& formats = HYMovieUtilities::sharedUtilities();
    QList<Choice> choices{{sameAsSource, 0}, {sameAsProgram, 1}, {}};
    for (const MediaTime& duration : formats.frameRates)
        choices.append({formats.displayValueForFrameRate(duration), int(duration.timescale / duration.value)});
    return choices;
}

class HYNDISenderSettingsViewController : public HYHeightCollapsibleViewController {
public:
    explicit HYNDISenderSettingsViewController(const Ref<HYNDISenderSettings>& settings) : settings_(settings) {}

private:
    QWidget* loadView() override {
        Form form(this);
        addVideoChooser(form, *settings_);
        addAudioChooser(form, *settings_);
        addFailsafeChooser(form, *settings_);
        form.gap();
        addSizeRows(form);
        form.choiceOf("Frame rate:", "frameRateOption", frameRateChoices());
        addShowOptions(form);
        form.button("NDI® Settings…", "showNDISettings:");
        form.help(helpButton("HYHTNDISenderSettings"));
        return form.view();
    }

    static void addSizeRows(Form& form) {
        using enum HYNDISenderSettings::VideoSizeType;
        const auto& limits = HYMovieUtilities::sharedUtilities();
        form.choiceOf(
            "Video size:", "videoSizeType",
            {{sameAsSource, int(SameAsSource)}, {sameAsProgram, int(SameAsProgram)}, {}, {"Custom", int(Custom)}});
        FormRow& size = form.number("", "videoSizeWidth", 0, limits.maxWidth)
                            .addUnit("×")
                            .addNumber("videoSizeHeight", 0, limits.maxHeight)
                            .addUnit("px");
        size.follow("videoSizeType", [&size](const QVariant& type) { size.setEnabled(type.toLongLong() == Custom); });
    }

    const Ref<HYNDISenderSettings> settings_;
};

const bool added = addView<HYNDISenderSettings, HYNDISenderSettingsViewController>();

} // namespace

} // namespace vela
