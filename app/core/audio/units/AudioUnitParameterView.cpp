#include "app/core/audio/units/AudioUnitParameterView.h"

#include <QGridLayout>
#include <QLabel>
#include <QPointer>
#include <QSlider>
#include <cmath>

namespace vela {

namespace {

constexpr int Steps = 1000;

// Three digits tell enough, but not as a power of ten.
QString textOf(float value) {
    return std::abs(value) < 1000 ? QString::number(value, 'g', 3) : QString::number(value, 'f', 0);
}

} // namespace

AudioUnitParameterView::AudioUnitParameterView(Unit unit, const QSize& size) : unit_(std::move(unit)) {
    auto* layout = new QGridLayout(this);
    layout->setContentsMargins(10, 10, 10, 10);
    layout->setHorizontalSpacing(8);
    layout->setVerticalSpacing(6);
    layout->setColumnMinimumWidth(1, 160);
    layout->setColumnStretch(1, 1);
    for (const auto& info : unit_()->parameters()) addParameter(info);
    follow();
    resize(size.expandedTo(sizeHint()));
}

std::shared_ptr<AudioUnit> AudioUnitParameterView::follow() {
    const auto unit = unit_();
    if (!unit || unit == shown_.lock()) return unit;
    shown_ = unit;
    observations_.clear();
    for (const auto& [info, show] : rows_) {
        float now = info.initial;
        unit->parameter(info.parameter, now);
        show(now);
        observations_.push_back(unit->observeParameter(info.parameter, Queue::main(), show));
    }
    return unit;
}

void AudioUnitParameterView::addParameter(const AudioParameterInfo& info) {
    auto* layout = static_cast<QGridLayout*>(this->layout());
    auto* slider = new QSlider(Qt::Horizontal);
    auto* value = new QLabel;
    const int row = layout->rowCount();
    QString title = QString::fromUtf8(info.name);
    title.replace(0, 1, title.left(1).toUpper());
    layout->addWidget(new QLabel(title + ':'), row, 0, Qt::AlignRight);
    layout->addWidget(slider, row, 1);
    layout->addWidget(value, row, 2);
    slider->setRange(0, Steps);
    slider->setAccessibleName(title);
    value->setFixedSize(72, 24); // else the view would change its width under the pointer

    const float range = info.maximum - info.minimum;
    const auto show = [slider = QPointer(slider), value = QPointer(value), info, range](float now) {
        if (!slider || !value) return;
        value->setText(QStringLiteral("%1 %2").arg(textOf(now), info.unit));
        if (slider->isSliderDown()) return;
        const QSignalBlocker blocker(slider); // what is shown is not written back rounded
        slider->setValue(int(std::lround((now - info.minimum) / range * Steps)));
    };
    connect(slider, &QSlider::valueChanged, this, [this, info, range](int position) {
        if (const auto unit = follow())
            unit->setParameter(info.parameter, info.minimum + range * float(position) / Steps);
    });
    rows_.emplace_back(info, show);
}

} // namespace vela
