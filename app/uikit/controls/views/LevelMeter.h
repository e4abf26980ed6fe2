#pragma once

#include "uikit/values/HYAudioMeterValues.h"

#include <QWidget>

namespace vela {

// Shows how loud channels are, one bar for each. Fed many times a second; it draws only what differs by a pixel, and
// nothing while the level stays.
class LevelMeter : public QWidget {
    Q_OBJECT
public:
    explicit LevelMeter(Qt::Orientation orientation = Qt::Horizontal, int channels = 2, QWidget* parent = nullptr);
    void setValues(const HYAudioMeterValues& values);
    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent*) override;
    void resizeEvent(QResizeEvent*) override;

private:
    QRectF barOf(int channel) const;
    QRectF part(int channel, int from, int to) const; // in device pixels along the bar
    int length() const;
    void drawBars();

    const Qt::Orientation orientation_;
    std::array<int, 12> lit_{}; // device pixels
    const int channels_;
    HYAudioMeterValues values_;
    QPixmap on_, off_; // the whole meter, loud and silent
};

} // namespace vela
