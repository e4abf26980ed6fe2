#pragma once

#include "app/base/uikit/controls/views/DragWatch.h"
#include "app/base/uikit/values/HYAudioMeterValues.h"
#include "platform/object/Object.h"
#include "platform/object/UndoTurnHold.h"

#include <QWidget>

namespace vela {

// Shows two channels as bars that hold their peak for a second, with a fader over them; or as a ring around a rotary
// knob. A linear one is vertical when it is taller than wide. A bar that was overloaded has a red end until the control
// is clicked. While the user changes the volume, it is shown in dB. Bind "value" and "muted". Main thread, unless it
// says otherwise.
class HYAudioControl : public QWidget {
    Q_OBJECT
public:
    enum Style { Linear = 0, Circular = 1 };
    explicit HYAudioControl(Style style = Linear, QWidget* parent = nullptr);
    // Bars alone: no knob and no background.
    static HYAudioControl* meter(QWidget* parent = nullptr);
    ~HYAudioControl() override;

    // From any thread, but not while the level source changes. Dropped while the record before has not been shown.
    void updateAudioLevels(const HYAudioMeterValues& values);
    // Has the display link hand it what `levels` answers, on the link's thread, while the control is shown. Empty for
    // none.
    void setLevelSource(std::function<HYAudioMeterValues()> levels);
    // Channel 0 is the left one; levels go from 0 to 1, and above when it is overloaded.
    void updateChannelLevel(int channel, double level);
    double leftVolume() const { return channels_[0].level; }
    double rightVolume() const { return channels_[1].level; }
    double peakVolume(int channel) const { return channels_[channel != 0].peak; }
    bool wasOverloaded(int channel) const { return channels_[channel != 0].wasOverloaded; }

    // Of the fader or knob, from 0 to `maxValue`.
    double value() const { return value_; }
    void setValue(double value);
    void setMaxValue(double maxValue);
    bool isTracking() const { return isTracking_; }
    // The volume at a value, which is the value itself unless this is set.
    void setVolumeAtValue(double (*volume)(double)) { volumeAtValue_ = volume; }
    QString volumeText() const; // in dB

    void setMuted(bool muted);
    bool isMuted() const { return isMuted_; }
    void setMutedColor(const QColor& color); // an invalid one is the theme's; nobody calls it yet
    void setKnobEnabled(bool enabled);
    void setDrawBackground(bool draws);
    void setHideExterior(bool hides); // nobody calls it yet
    void setDrawDBTicks(bool draws);  // beside vertical bars

    struct Tick {
        int dbValue;
        QColor color;
        int tickOffset;
        QString label;
        double yPosition;
    };
    static const QList<Tick>& decibelTicksArray();

    QSize sizeHint() const override;

Q_SIGNALS:
    // Only for what the user does. A drag lies between the other two, and is one step of undo.
    void valueChanged(double value);
    void trackingStarted();
    void trackingStopped();

protected:
    void paintEvent(QPaintEvent*) override;
    void showEvent(QShowEvent*) override;
    void hideEvent(QHideEvent*) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    struct Inlet;
    struct Channel {
        double level = 0, peak = 0, peakResetTime = 0;
        bool wasOverloaded = false;
    };

    void followLevelSource(bool isShown);
    void changeValue(double value);
    void showVolume();
    void stopTracking();
    bool isVertical() const { return height() > width(); }
    QRectF canvas() const;
    QRectF barRect(int channel) const;
    QRectF knobRect() const;
    QColor backgroundColor() const;
    void drawLinear(QPainter& painter) const;
    void drawBar(QPainter& painter, int channel) const;
    void drawFaderKnob(QPainter& painter) const;
    void drawOverload(QPainter& painter, int channel) const;
    void drawTicks(QPainter& painter) const;
    void drawScale(QPainter& painter) const;
    void drawCircular(QPainter& painter) const;

    const Style style_;
    std::shared_ptr<Inlet> inlet_; // a new one for each level source
    std::function<HYAudioMeterValues()> levelSource_;
    Token displayLink_;
    Channel channels_[2];
    double value_ = 0, maxValue_ = 1, grip_ = 0;
    double (*volumeAtValue_)(double) = nullptr;
    QPointF lastPlace_;
    std::optional<UndoTurnHold> undoHold_; // while tracking
    DragWatch drag_{this, [this] { stopTracking(); }};
    QColor mutedColor_;
    bool isMuted_ = false, isKnobEnabled_ = true, isTracking_ = false;
    bool drawBackground_ = true, hideExterior_ = false, drawDBTicks_ = false;
};

} // namespace vela
