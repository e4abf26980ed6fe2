#pragma once

#include <QImage>
#include <QVariantAnimation>
#include <QWidget>

class QGraphicsOpacityEffect;

namespace vela {

class Button;

// A picture of a film, fitted into a well. Its play button is seen while the pointer is there, and a click anywhere
// presses it.
class MoviePreviewView : public QWidget {
public:
    explicit MoviePreviewView(Button* playButton);
    void setPicture(const QImage& picture);
    static constexpr QSize pictureSize{480, 270};

protected:
    void paintEvent(QPaintEvent*) override;
    void enterEvent(QEnterEvent*) override { fadeButtonTo(1); }
    void leaveEvent(QEvent*) override { fadeButtonTo(0); }
    void mousePressEvent(QMouseEvent* event) override;

private:
    void fadeButtonTo(double opacity);

    Button* const playButton_;
    QGraphicsOpacityEffect* const dimming_;
    QVariantAnimation fade_;
    QImage picture_;
};

} // namespace vela
