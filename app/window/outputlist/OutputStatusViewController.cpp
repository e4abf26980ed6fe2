#include "app/window/outputlist/OutputStatusViewController.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/outputs/HYWriterOutputDestination.h"
#include "app/window/mixer/HYAudioControl.h"
#include "app/window/mixer/MixLevels.h"
#include "platform/ui/Binding.h"

#include <QHBoxLayout>
#include <QPainter>

namespace vela {

void OutputStatusViewController::viewWillAppear() {
    updateStatus();
    timer_ = Timer(Queue::main(), Seconds(1), [weak = weakOf(this)] {
        if (const auto self = weak.lock(); self && self->isViewLoaded()) self->updateStatus();
    });
}

static StatusLine::State stateOf(const Trouble& trouble) {
    return trouble.weight == Trouble::Weight::Error ? StatusLine::State::Unavailable
                                                    : StatusLine::State::PartiallyAvailable;
}

void OutputStatusViewController::showTrouble(StatusLine& line, const HYWriterOutputDestination& output,
                                             const QString& subject) {
    const auto all = output.troubles->shown();
    const auto found = std::ranges::find(all, subject, &Trouble::subject);
    if (found == all.end()) return line.setStatus(StatusLine::State::Available, QStringLiteral("Normal"));
    line.setStatus(stateOf(*found), found->advice.isEmpty() ? found->text : found->text + '\n' + found->advice);
}

void OutputStatusViewController::showState(StatusLine& line, const HYWriterOutputDestination& output) {
    using State = StatusLine::State;
    const Trouble trouble = output.troubles->gravest();
    const auto dispatcher = output.outputDispatcher();
    if (!trouble.text.isEmpty())
        line.setStatus(stateOf(trouble), trouble.text);
    else if (!dispatcher || dispatcher->outputPerformanceState() == HYOutputDispatcher::Collecting)
        line.setStatus(State::None, QStringLiteral("Collecting data..."));
    else
        line.setStatus(State::Available, QStringLiteral("Normal."));
}

QWidget* OutputStatusViewController::levelMeter(const Ref<HYAudioProvider>& provider) {
    HYAudioControl* meter = HYAudioControl::meter();
    meter->setLevelSource([weak = Weak<HYAudioProvider>(provider)] {
        const auto provider = weak.lock();
        const auto engine = provider ? provider->audioEngine() : nullptr;
        const uint32_t mix = engine && engine->isRunning() ? provider->playedMix() : HYAudioNoMix;
        return mix == HYAudioNoMix ? HYAudioMeterValues() : engine->outputLevelsAverageForMix(mix);
    });
    bindControl(meter, "muted", provider, "mixConfiguration.mute");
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
