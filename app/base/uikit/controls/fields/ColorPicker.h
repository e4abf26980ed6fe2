#pragma once

#include <QColor>
#include <QWidget>
#include <functional>

namespace vela {

class TextField;

// Picks a colour by saturation and brightness, hue and opacity, by its hexadecimal number, or from the screen.
class ColorPicker : public QWidget {
    Q_OBJECT
public:
    explicit ColorPicker(QWidget* parent = nullptr);

    void setColor(const QColor& color);
    QColor color() const;

    // The colour over a checkerboard, which shows how much shines through.
    static void drawSwatch(QPainter& painter, const QRectF& rect, const QBrush& color);

Q_SIGNALS:
    void colorPicked(const QColor& color);

private:
    class Pad;
    class Dropper;
    Pad* addPad(int height, float* x, float* y, std::function<void(QPainter&, const QRectF&)> draw);
    void takeNumber();
    void showColor();

    // Kept apart, since a grey does not know its hue.
    float hue_ = 0, saturation_ = 0, darkness_ = 1, alpha_ = 1;
    TextField* const number_;
    QWidget* const refusal_;
};

} // namespace vela
