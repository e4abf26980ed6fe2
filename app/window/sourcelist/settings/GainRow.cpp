#include "app/window/sourcelist/settings/GainRow.h"

#include "app/base/uikit/controls/kit/Form.h"
#include "app/core/sources/AudibleSource.h"
#include "app/window/mixer/HYAudioControl.h"

namespace vela {

HYAudioMeterValues atOwnGain(HYAudioMeterValues values) {
    values.filteredPeak.heard = values.filteredPeak.own;
    return values;
}

FormRow& addGainRow(Form& form, const Ref<AudibleSource>& source) {
    auto* fader = new HYAudioControl;
    fader->setObjectName("gain");
    fader->setMaxValue(AudibleSource::gainMax);
    fader->setFixedHeight(FormRow::controlHeight);
    fader->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    fader->setLevelSource([source] { return atOwnGain(source->levelMeterAverageForMasterMix()); });

    const auto beforeDrag = std::make_shared<double>();
    QObject::connect(fader, &HYAudioControl::trackingStarted, fader, [=] { *beforeDrag = source->gain(); });
    QObject::connect(fader, &HYAudioControl::valueChanged, fader, [=](double value) {
        std::optional<SourceUndoDisabled> undoDisabled;
        if (fader->isTracking()) undoDisabled.emplace(*source);
        source->gain = value;
    });
    QObject::connect(fader, &HYAudioControl::trackingStopped, fader, [=] {
        const double value = source->gain();
        source->gain.storeSilently(*beforeDrag);
        source->gain = value;
    });

    FormRow& row = form.row("Gain:").addCheck({}, "gainActive");
    row.control()->setToolTip("Apply the gain");
    row.control()->setAccessibleName("Apply the gain");
    return row.add(fader)
        .follow("gain", [fader](const QVariant& gain) { fader->setValue(gain.toDouble()); })
        .follow("gainActive", [fader](const QVariant& isActive) { fader->setKnobEnabled(isActive.toBool()); });
}

} // namespace vela
