#include "app/base/uikit/controls/kit/HeaderStrip.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "platform/ui/Button.h"
#include "platform/ui/Images.h"

#include <QHBoxLayout>
#include <QMouseEvent>
#include <QPainter>

namespace vela {

namespace {
constexpr int titleInset = 10, rightInset = 5;
}

Button* symbolButton(const QString& image, const QString& action, const QString& toolTip, int side) {
    auto* button = new Button(imageNamed(image), action);
    button->setObjectName(action);
    button->setBordered(false);
    button->setIconSize({14, 14});
    button->setFixedSize(side, side);
    button->setToolTip(toolTip);
    button->setAccessibleName(toolTip);
    return button;
}

HeaderStrip::HeaderStrip(const QString& title, QWidget* parent)
    : QWidget(parent), row_(new QHBoxLayout(this)), title_(new Label(title, Font::Header)) {
    setFixedHeight(stripHeight);
    row_->setContentsMargins(titleInset, 0, rightInset, 0);
    row_->setSpacing(0);
    row_->addWidget(title_);
    row_->addStretch();
}

Button* HeaderStrip::addButton(const QString& image, const QString& action, const QString& toolTip) {
    Button* button = symbolButton(image, action, toolTip);
    addWidget(button);
    return button;
}

void HeaderStrip::addWidget(QWidget* widget) {
    row_->addWidget(widget);
}

void HeaderStrip::addBadge(QWidget* widget) {
    row_->insertSpacing(1, 6);
    row_->insertWidget(2, widget);
}

void HeaderStrip::setColor(const QColor& color) {
    if (std::exchange(color_, color) != color) update();
}

void HeaderStrip::setClosed(bool isClosed) {
    isClosable_ = true;
    isClosed_ = isClosed;
    setFocusPolicy(Qt::TabFocus);
    row_->setContentsMargins(titleInset, 0, rightInset + (isClosed ? stripHeight : 0), 0);
    update();
}

void HeaderStrip::paintEvent(QPaintEvent*) {
    const HYTheme& theme = themeFor(this);
    QPainter painter(this);
    painter.fillRect(rect(), color_.isValid() ? color_ : theme.windowFrameBackgroundColor);
    if (isClosed_)
        drawImage(painter, {width() - rightInset - 17.0, 5, 12, 12},
                  imageNamed("DisclosureTriangleRight", {}, theme.secondaryTextColor));
    if (!hasFocus()) return;
    painter.setPen(theme.selectionColor.lighter(150));
    painter.drawRect(rect().adjusted(0, 0, -1, -1));
}

void HeaderStrip::mousePressEvent(QMouseEvent* event) {
    event->setAccepted(isClosable_ && event->button() == Qt::LeftButton);
}

void HeaderStrip::mouseReleaseEvent(QMouseEvent* event) {
    if (!isClosable_ || event->button() != Qt::LeftButton) return event->ignore();
    if (rect().contains(event->position().toPoint())) Q_EMIT clicked();
}

void HeaderStrip::keyPressEvent(QKeyEvent* event) {
    if (!isClosable_ || (event->key() != Qt::Key_Space && event->key() != Qt::Key_Return)) return event->ignore();
    Q_EMIT clicked();
}

QWidget* emptyListNote(const QString& text, QWidget* helpButton) {
    auto* view = new QWidget;
    auto* row = new QHBoxLayout(view);
    row->setContentsMargins(helpButton ? 20 : 10, 16, 10, 10);
    row->setSpacing(4);
    QLabel* label = wrappingLabel(text, Font::Text);
    label->setAlignment(Qt::AlignHCenter | Qt::AlignTop);
    row->addWidget(label, 1);
    if (helpButton) row->addWidget(helpButton, 0, Qt::AlignTop);
    return view;
}

} // namespace vela
