#include "app/base/files/HYMovieUtilities.h"
#include "app/kinds/writers/recording/HYRecordSettings.h"
#include "app/kinds/writers/views/FileSettingsViewController.h"
#include "app/kinds/writers/views/HYAVEncoderSettingsViewController.h"
#include "app/window/outputlist/OutputForm.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

class HYRecordSettingsViewController : public FileSettingsViewController,
                                       public HYAVEncoderSettingsViewControllerDelegate {
public:
    using FileSettingsViewController::FileSettingsViewController;
    bool allowsVideoCodec(uint32_t) const override { return true; }
    bool allowsAudioCodec(uint32_t) const override { return true; }

private:
    const HYRecordSettings& settings() const { return static_cast<const HYRecordSettings&>(*settings_); }

    QWidget* loadView() override {
        const auto encoder = make<HYAVEncoderSettingsViewController>();
        encoder->delegate = refOf(this);
        encoder->representedObject = settings().streamAdvancedSettings();
        addChild(encoder);

        Form form(this);
        addFileRows(form);
        addVideoChooser(form, settings(), true);
        addAudioChooser(form, settings());
        addShowRow(form);
        form.line();
        form.wide(makeAdvancedSection(encoder->view(), helpButton("HYHTRecordSettings")));
        return form.view();
    }

    QString capacityText() const override {
        const QString room = FileSettingsViewController::capacityText();
        const MediaTime left = settings().estimatedTimeRemaining;
        if (!left.isNumeric()) return room;
        return room + " (" + HYMovieUtilities::sharedUtilities().displayValueForEstimatedDuration(left) + " remaining)";
    }

    QString advancedSettingsSummary() const override {
        const auto& formats = HYMovieUtilities::sharedUtilities();
        const auto encoder = settings().streamAdvancedSettings();
        QStringList parts{resolvedFilename(),
                          formats.displayValueForAudioCodec(encoder->audioDataSettings->audioCodec)};
        if (settings().hasVideo())
            parts.insert(1, HYVideoEncoderSettings::nameOfCodec(encoder->videoDataSettings->videoCodecType));
        return "File Settings: " + parts.join(", ");
    }
};

const bool added = addView<HYRecordSettings, HYRecordSettingsViewController>();

} // namespace

} // namespace vela
