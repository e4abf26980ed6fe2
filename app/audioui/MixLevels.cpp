#include "audioui/MixLevels.h"

#include "audio/graph/HYAudioGraph.h"
#include "audio/mixes/HYAudioMixConfiguration.h"
#include "controls/HYTheme.h"
#include "controls/kit/Card.h"
#include "controls/kit/FormRow.h"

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
