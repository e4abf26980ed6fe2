#include "app/base/uikit/controls/views/NMDisclosureView.h"

#include "app/base/uikit/controls/views/Fading.h"
#include "platform/ui/Binding.h"
#include "platform/ui/Images.h"

#include <QPainter>

namespace vela {

namespace {

constexpr int triangleSide = 10, gap = 4, turnMilliseconds = 150;
constexpr double closed = 0, open = 90; // degrees

QFont titleFont(QFont font) {
    font.setPixelSize(qRound(QFontInfo(font).pixelSize() * 1.7));
    return font;
}

const bool isBindable = [] {
    addBindableAspect(NMDisclosureView::staticMetaObject, "value",
                      {[](QWidget* view, const QVariant& value) {
                           static_cast<NMDisclosureView*>(view)->setExpanded(value.toBool());
                       },
                       {},
                       {}});
    return true;
}();

} // namespace

NMDisclosureButton::NMDisclosureButton(const QString& title, QWidget* parent) : Button(title, {}, parent) {
    setIsToggle(true);
    setBordered(false);
    if (!title.isEmpty()) setFont(titleFont(font()));
    turning_.setDuration(turnMilliseconds);
    turning_.setEasingCurve(QEasingCurve::InOutQuad);
    connect(&turning_, &QVariantAnimation::valueChanged, this, qOverload<>(&QWidget::update));
    connect(this, &QAbstractButton::clicked, this, [this] {
        const bool isOpen = state() == ControlState::On;
        turning_.stop();
        turning_.setStartValue(isOpen ? closed : open);
        turning_.setEndValue(isOpen ? open : closed);
        turning_.start();
    });
}

QSize NMDisclosureButton::sizeHint() const {
    const QFontMetrics metrics(font());
    const int width = title().isEmpty() ? 0 : gap + metrics.horizontalAdvance(title());
    return {triangleSide + width + 8, metrics.height() + 4};
}

void NMDisclosureButton::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const QColor color = palette().color(QPalette::WindowText);
    const bool isTurning = turning_.state() == QAbstractAnimation::Running;
    painter.save();
    painter.translate(4 + triangleSide / 2, height() / 2);
    painter.rotate(isTurning ? turning_.currentValue().toDouble() : state() == ControlState::On ? open : closed);
    drawImage(painter, QRectF(-triangleSide / 2, -triangleSide / 2, triangleSide, triangleSide),
              imageNamed("DisclosureTriangleRight", {}, color));
    painter.restore();
    painter.setPen(color);
    painter.drawText(rect().adjusted(4 + triangleSide + gap, 0, 0, 0), Qt::AlignVCenter | Qt::AlignLeft, title());
    drawFocusRing(painter, 3);
}

NMDisclosureView::NMDisclosureView(QWidget* header, std::function<QWidget*()> makeBody, QWidget* parent)
    : QWidget(parent),
      makeBody_(std::move(makeBody)),
      column_(new QVBoxLayout(this)),
      dimming_(new QGraphicsOpacityEffect(this)) {
    column_->setContentsMargins(0, 0, 0, 0);
    column_->setSpacing(12);
    column_->addWidget(header, 0, Qt::AlignLeft);
    dimming_->setOpacity(0.33);
    header->setGraphicsEffect(dimming_);
    if (auto* button = qobject_cast<NMDisclosureButton*>(header))
        connect(button, &QAbstractButton::clicked, this, [this, button] {
            setExpanded(button->state() == ControlState::On);
            if (isExpanded_) fadeIn(body_, turnMilliseconds);
        });
}

void NMDisclosureView::setExpanded(bool expanded) {
    isExpanded_ = expanded;
    dimming_->setEnabled(!expanded);
    if (expanded && !body_) column_->addWidget(body_ = makeBody_(), 0, Qt::AlignLeft);
    if (body_) body_->setVisible(expanded);
}

} // namespace vela
