#include "app/window/outputlist/OutputStatusViewController.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/outputs/providers/HYAudioProvider.h"
#include "app/window/mixer/HYAudioControl.h"
#include "app/window/mixer/MixLevels.h"

#include <QHBoxLayout>
#include <QPainter>

namespace vela {

void OutputStatusViewController::viewWillAppear() {
    updateStatus();
    timer_ = Timer(Queue::main(), Seconds(1), [weak = weakOf(this)] {
        if (const auto self = weak.lock(); self && self->isViewLoaded()) self->updateStatus();
    });
}

QWidget* OutputStatusViewController::levelMeter(const Ref<HYAudioProvider>& provider) {
    HYAudioControl* meter = HYAudioControl::meter();
    meter->setLevelSource([weak = Weak<HYAudioProvider>(provider)] {
        const auto provider = weak.lock();
        const auto engine = provider ? provider->audioEngine() : nullptr;
        const uint32_t mix = engine && engine->isRunning() ? provider->playedMix() : HYAudioNoMix;
        return mix == HYAudioNoMix ? HYAudioMeterValues() : engine->outputLevelsAverageForMix(mix);
    });
    return meterWell(meter);
}

StatusLine::StatusLine(const QString& name) : message_(wrappingLabel({}, Font::Text, Tone::Primary)) {
    message_->setObjectName(name);
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(16, 0, 0, 0);
    row->addWidget(message_);
}

void StatusLine::setStatus(State state, const QString& message) {
    message_->setText(message);
    if (std::exchange(state_, state) != state) update();
}

void StatusLine::paintEvent(QPaintEvent*) {
    const HYTheme& theme = themeFor(this);
    const QColor colors[] = {theme.liveStateOffColor, theme.liveStatePreviewColor, theme.liveStateLiveStartUpColor,
                             theme.liveStateLiveColor};
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(colors[int(state_)]);
    painter.drawEllipse(QPointF(4, height() / 2.0), 4, 4);
}

} // namespace vela
