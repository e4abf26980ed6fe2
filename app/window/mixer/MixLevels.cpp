#include "app/window/mixer/MixLevels.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Card.h"
#include "app/base/uikit/controls/kit/FormRow.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/mixes/HYAudioMixConfiguration.h"

#include <QVBoxLayout>

namespace vela {

std::function<HYAudioMeterValues()> levelSourceForMix(const Ref<HYAudioGraph>& engine, uint32_t bus) {
    const Weak<HYAudioMixConfiguration> weakMix = engine ? engine->configurationForMix(bus) : nullptr;
    return [weakEngine = Weak<HYAudioGraph>(engine), weakMix] {
        const auto engine = weakEngine.lock();
        const auto mix = weakMix.lock();
        const uint32_t now = mix ? mix->mixID() : HYAudioNoMix;
        return engine && now != HYAudioNoMix && engine->isRunning() ? engine->outputLevelsAverageForMix(now)
                                                                    : HYAudioMeterValues();
    };
}

QWidget* meterWell(QWidget* meter) {
    auto* well = new Card;
    well->setColor(HYTheme::sharedTheme().wellColor);
    well->setFixedHeight(FormRow::controlHeight);
    well->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    well->column()->setContentsMargins(3, 4, 3, 3);
    meter->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
    well->column()->addWidget(meter);
    return well;
}

} // namespace vela
