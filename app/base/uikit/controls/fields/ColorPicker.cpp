#include "app/base/uikit/controls/fields/ColorPicker.h"

#include "app/base/uikit/controls/kit/Fonts.h"
#include "platform/ui/Button.h"
#include "platform/ui/Images.h"
#include "platform/ui/TextField.h"

#include <QApplication>
#include <QKeyEvent>
#include <QPainter>
#include <QRegularExpressionValidator>
#include <QScreen>
#include <QVBoxLayout>

namespace vela {

// Sets one or two parts of the colour, from 0 to 1, by mouse or arrow keys.
class ColorPicker::Pad : public QWidget {
public:
    float *x = nullptr, *y = nullptr;
    std::function<void(QPainter&, const QRectF&)> draw;
    std::function<void()> didChange;

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        draw(painter, track());
        const QPointF knob = track().topLeft() + QPointF(*x * track().width(), (y ? *y : 0.5f) * track().height());
        painter.setBrush(Qt::NoBrush);
        painter.setPen(QPen(Qt::black, 3));
        painter.drawEllipse(knob, 4.5, 4.5);
        painter.setPen(QPen(hasFocus() ? palette().link().color() : QColor(Qt::white), 1.5));
        painter.drawEllipse(knob, 4.5, 4.5);
    }
    void mousePressEvent(QMouseEvent* event) override { mouseMoveEvent(event); }
    void mouseMoveEvent(QMouseEvent* event) override {
        const QPointF place = event->position() - track().topLeft();
        moveTo(place.x() / track().width(), place.y() / track().height());
    }
    void keyPressEvent(QKeyEvent* event) override {
        const int right = (event->key() == Qt::Key_Right) - (event->key() == Qt::Key_Left);
        const int down = (event->key() == Qt::Key_Down) - (event->key() == Qt::Key_Up);
        if (!right && !down) return event->ignore();
        moveTo(*x + right / 100.0, (y ? *y : 0) + down / 100.0);
    }

private:
    QRectF track() const { return QRectF(rect()).adjusted(6, 6, -6, -6); }
    void moveTo(double toX, double toY) {
        *x = float(std::clamp(toX, 0.0, 1.0));
        if (y) *y = float(std::clamp(toY, 0.0, 1.0));
        didChange();
    }
};

// A button that takes the colour of the place that is clicked next, wherever on the screen. Escape gives up.
class ColorPicker::Dropper : public Button {
public:
    Dropper() : Button(imageNamed("Dropper")) {
        setObjectName("dropper");
        setToolTip(QStringLiteral("Take a color from the screen"));
        connect(this, &Button::clicked, this, [this] {
            grabMouse(Qt::CrossCursor);
            grabKeyboard();
        });
    }
    std::function<void(const QColor&)> didPick;

protected:
    void mousePressEvent(QMouseEvent* event) override {
        if (mouseGrabber() != this) Button::mousePressEvent(event);
    }
    void mouseReleaseEvent(QMouseEvent* event) override {
        if (mouseGrabber() != this) return Button::mouseReleaseEvent(event);
        letGo();
        didPick(colorAt(event->globalPosition().toPoint()));
    }
    void keyPressEvent(QKeyEvent* event) override {
        if (mouseGrabber() != this) return Button::keyPressEvent(event);
        if (event->key() == Qt::Key_Escape) letGo();
    }
    void hideEvent(QHideEvent*) override { letGo(); }

private:
    void letGo() {
        if (mouseGrabber() != this) return;
        releaseMouse();
        releaseKeyboard();
    }
    // Our own windows are read by themselves: under Wayland the screen can't be.
    static QColor colorAt(const QPoint& place) {
        const QWidget* window = QApplication::topLevelAt(place);
        QScreen* screen = window ? window->screen() : QGuiApplication::screenAt(place);
        if (!screen) return {};
        const QPoint at = place - (window ? window->geometry() : screen->geometry()).topLeft();
        const QImage picture = screen->grabWindow(window ? window->winId() : 0, at.x(), at.y(), 1, 1).toImage();
        return picture.isNull() ? QColor() : QColor(picture.pixel(0, 0));
    }
};

static QLinearGradient gradient(QPointF from, QPointF to, const QList<QColor>& colors) {
    QLinearGradient result(from, to);
    for (int index = 0; index < colors.size(); ++index) result.setColorAt(index / (colors.size() - 1.0), colors[index]);
    return result;
}

ColorPicker::ColorPicker(QWidget* parent)
    : QWidget(parent),
      number_(new TextField),
      refusal_(new Label("Must be #RRGGBB or #RRGGBBAA.", Font::Note, Tone::Error)) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(4, 4, 4, 10);
    column->setSpacing(0);
    addPad(152, &saturation_, &darkness_, [this](QPainter& painter, const QRectF& rect) {
        painter.fillRect(rect, gradient(rect.topLeft(), rect.topRight(), {Qt::white, QColor::fromHsvF(hue_, 1, 1)}));
        painter.fillRect(rect, gradient(rect.topLeft(), rect.bottomLeft(), {QColor(0, 0, 0, 0), Qt::black}));
    })->setAccessibleName(QStringLiteral("Saturation and brightness"));
    addPad(24, &hue_, nullptr, [](QPainter& painter, const QRectF& rect) {
        painter.fillRect(rect, gradient(rect.topLeft(), rect.topRight(),
                                        {Qt::red, Qt::yellow, Qt::green, Qt::cyan, Qt::blue, Qt::magenta, Qt::red}));
    })->setAccessibleName(QStringLiteral("Hue"));
    addPad(24, &alpha_, nullptr, [this](QPainter& painter, const QRectF& rect) {
        drawSwatch(painter, rect,
                   gradient(rect.topLeft(), rect.topRight(),
                            {QColor::fromHsvF(hue_, saturation_, 1 - darkness_, 0), QColor(color().rgb())}));
    })->setAccessibleName(QStringLiteral("Opacity"));

    number_->setValidator(new QRegularExpressionValidator(QRegularExpression("#?[0-9a-fA-F]{0,8}"), number_));
    number_->setToolTip(QStringLiteral("Red, green, blue and opacity, as #RRGGBB or #RRGGBBAA"));
    connect(number_, &TextField::valueCommitted, this, &ColorPicker::takeNumber);
    auto* row = new QHBoxLayout;
    row->setContentsMargins(6, 4, 6, 0);
    row->addWidget(number_);
    auto* dropper = new Dropper;
    dropper->didPick = [this](QColor picked) {
        if (!picked.isValid()) return;
        picked.setAlphaF(alpha_ > 0 ? alpha_ : 1);
        setColor(picked);
        Q_EMIT colorPicked(picked);
    };
    row->addWidget(dropper);
    column->addLayout(row);
    auto* below = new QHBoxLayout;
    below->setContentsMargins(6, 3, 6, 0);
    below->addWidget(refusal_);
    column->addLayout(below);
    QSizePolicy place = refusal_->sizePolicy();
    place.setRetainSizeWhenHidden(true);
    refusal_->setSizePolicy(place);
    refusal_->hide();
    connect(number_, &TextField::textEdited, refusal_, &QWidget::hide);
    showColor();
}

ColorPicker::Pad* ColorPicker::addPad(int height, float* x, float* y,
                                      std::function<void(QPainter&, const QRectF&)> draw) {
    auto* pad = new Pad;
    pad->x = x;
    pad->y = y;
    pad->draw = std::move(draw);
    pad->didChange = [this] {
        showColor();
        Q_EMIT colorPicked(color());
    };
    pad->setFixedSize(232, height);
    pad->setFocusPolicy(Qt::StrongFocus);
    layout()->addWidget(pad);
    return pad;
}

QColor ColorPicker::color() const {
    return QColor::fromHsvF(hue_, saturation_, 1 - darkness_, alpha_).toRgb();
}

void ColorPicker::setColor(const QColor& wanted) {
    if (wanted == color()) return;
    if (wanted.hsvHueF() >= 0) hue_ = wanted.hsvHueF();
    saturation_ = wanted.hsvSaturationF();
    darkness_ = 1 - wanted.valueF();
    alpha_ = wanted.alphaF();
    showColor();
}

void ColorPicker::takeNumber() {
    const QString digits = number_->text().remove(u'#');
    const QColor typed(u'#' + (digits.size() == 8 ? digits.right(2) + digits.left(6) : digits));
    refusal_->setVisible(!typed.isValid());
    if (!typed.isValid()) return showColor();
    setColor(typed);
    Q_EMIT colorPicked(typed);
}

void ColorPicker::showColor() {
    const QString opacity = color().alpha() < 255 ? color().name(QColor::HexArgb).mid(1, 2) : QString();
    number_->setObjectValue((color().name() + opacity).toUpper());
    update();
}

void ColorPicker::drawSwatch(QPainter& painter, const QRectF& rect, const QBrush& color) {
    constexpr int cell = 4;
    QImage tile(2 * cell, 2 * cell, QImage::Format_RGB32);
    for (int y = 0; y < tile.height(); ++y)
        for (int x = 0; x < tile.width(); ++x) tile.setPixel(x, y, (x / cell + y / cell) % 2 ? 0xff999999 : 0xff666666);
    painter.setPen(Qt::NoPen);
    for (const QBrush& brush : {QBrush(tile), color}) {
        painter.setBrush(brush);
        painter.drawRoundedRect(rect, 2, 2);
    }
}

} // namespace vela
