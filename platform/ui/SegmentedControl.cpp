#include "platform/ui/SegmentedControl.h"

#include "platform/ui/Binding.h"
#include "platform/ui/Images.h"
#include "platform/ui/ToolTips.h"

#include <QHelpEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>

namespace vela {

namespace {

constexpr int leastHeight = 22, imageSide = 14;

const bool isBindable = [] {
    auto listen = [](QWidget* widget, bool, std::function<void()> changed) {
        return QObject::connect(static_cast<SegmentedControl*>(widget), &SegmentedControl::pressed, widget,
                                [changed = std::move(changed)] { changed(); });
    };
    addBindableAspect(
        SegmentedControl::staticMetaObject, "selectedIndex",
        {[](QWidget* widget, const QVariant& value) {
             static_cast<SegmentedControl*>(widget)->selectExactlyThisSegment(value.isValid() ? value.toInt() : -1);
         },
         [](QWidget* widget) { return QVariant(static_cast<SegmentedControl*>(widget)->selectedSegment()); }, listen});
    addBindableAspect(SegmentedControl::staticMetaObject, "selectedTag",
                      {[](QWidget* widget, const QVariant& value) {
                           auto* control = static_cast<SegmentedControl*>(widget);
                           control->selectExactlyThisSegment(
                               value.isValid() ? control->indexOfSegmentWithTag(value.toInt()) : -1);
                       },
                       [](QWidget* widget) {
                           auto* control = static_cast<SegmentedControl*>(widget);
                           const int selected = control->selectedSegment();
                           return selected < 0 ? QVariant() : QVariant(control->tagOf(selected));
                       },
                       listen});
    return true;
}();

} // namespace

SegmentedControl::SegmentedControl(Tracking tracking, QWidget* parent) : QWidget(parent), tracking_(tracking) {
    setFocusPolicy(Qt::TabFocus);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
}

int SegmentedControl::addSegment(const QString& title, const QIcon& image, int tag, int width) {
    Segment segment;
    segment.title = title;
    segment.image = image;
    segment.tag = tag;
    segment.width = width;
    segments_.append(segment);
    updateGeometry();
    update();
    return segmentCount() - 1;
}

void SegmentedControl::setSegmentToolTip(int segment, const QString& text) {
    segments_[segment].toolTip = text;
}

void SegmentedControl::setSelectedColor(int segment, const QColor& color) {
    segments_[segment].selectedColor = color;
    update();
}

void SegmentedControl::setDimmed(int segment, bool dimmed) {
    segments_[segment].isDimmed = dimmed;
    update();
}

bool SegmentedControl::isSelected(int segment) const {
    return segments_[segment].isSelected;
}

void SegmentedControl::setSelected(int segment, bool selected) {
    segments_[segment].isSelected = selected;
    update();
    describeFocused();
}

int SegmentedControl::selectedSegment() const {
    for (int i = 0; i < segmentCount(); ++i)
        if (segments_[i].isSelected) return i;
    return -1;
}

void SegmentedControl::deselectAll() {
    for (Segment& segment : segments_) segment.isSelected = false;
    update();
}

void SegmentedControl::selectExactlyThisSegment(int segment) {
    deselectAll();
    if (segment >= 0 && segment < segmentCount()) segments_[segment].isSelected = true;
    describeFocused();
}

// For screen readers, to which it is one control: where its keyboard stands, and whether that is on.
void SegmentedControl::describeFocused() {
    const Segment segment = segments_.value(focused_);
    const QString title = segment.title.isEmpty() ? segment.toolTip : segment.title;
    setAccessibleDescription(title + (segment.isSelected ? ", on" : ", off"));
}

int SegmentedControl::indexOfSegmentWithTag(int tag) const {
    for (int i = segmentCount() - 1; i >= 0; --i)
        if (segments_[i].tag == tag) return i;
    return -1;
}

int SegmentedControl::tagOf(int segment) const {
    return segments_[segment].tag;
}

int SegmentedControl::widthOf(const Segment& segment) const {
    if (segment.width) return segment.width;
    const int title = segment.title.isEmpty() ? 0 : QFontMetrics(font()).horizontalAdvance(segment.title);
    const int image = segment.image.isNull() ? 0 : imageSide;
    return title + image + (title && image ? 5 : 0) + 18;
}

QSize SegmentedControl::sizeHint() const {
    int width = 0;
    for (const Segment& segment : segments_) width += widthOf(segment);
    return {width, std::max(leastHeight, QFontMetrics(font()).height() + 4)};
}

QRect SegmentedControl::rectOf(int index) const {
    int left = (width() - sizeHint().width()) / 2;
    for (int i = 0; i < index; ++i) left += widthOf(segments_[i]);
    return {left, 0, widthOf(segments_[index]), height()};
}

int SegmentedControl::segmentAt(const QPoint& place) const {
    for (int i = 0; i < segmentCount(); ++i)
        if (rectOf(i).contains(place)) return i;
    return -1;
}

void SegmentedControl::press(int index) {
    focused_ = index;
    if (tracking_ == Tracking::SelectOne)
        selectExactlyThisSegment(index);
    else
        setSelected(index, !isSelected(index));
    Q_EMIT pressed(index);
}

void SegmentedControl::mousePressEvent(QMouseEvent* event) {
    const int index = segmentAt(event->pos());
    if (event->button() != Qt::LeftButton || index < 0) return event->ignore();
    pressed_ = index;
    isInside_ = true;
    update();
}

void SegmentedControl::mouseMoveEvent(QMouseEvent* event) {
    if (pressed_ < 0) return;
    isInside_ = segmentAt(event->pos()) == pressed_;
    update();
}

void SegmentedControl::mouseReleaseEvent(QMouseEvent* event) {
    const int index = std::exchange(pressed_, -1);
    update();
    if (index >= 0 && index < segmentCount() && segmentAt(event->pos()) == index) press(index);
}

void SegmentedControl::focusInEvent(QFocusEvent* event) {
    if (selectedSegment() >= 0) focused_ = selectedSegment();
    describeFocused();
    QWidget::focusInEvent(event);
}

void SegmentedControl::keyPressEvent(QKeyEvent* event) {
    const int step = event->key() == Qt::Key_Right ? 1 : event->key() == Qt::Key_Left ? -1 : 0;
    const bool presses =
        event->key() == Qt::Key_Space || event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    if (step && focused_ + step >= 0 && focused_ + step < segmentCount()) {
        focused_ += step;
        update();
        describeFocused();
    } else if (presses && focused_ < segmentCount()) {
        press(focused_);
    } else {
        event->ignore();
    }
}

bool SegmentedControl::event(QEvent* event) {
    if (event->type() == QEvent::ToolTip) {
        auto* help = static_cast<QHelpEvent*>(event);
        const int index = segmentAt(help->pos());
        if (index >= 0 && !segments_[index].toolTip.isEmpty()) {
            showToolTip(help->globalPos(), segments_[index].toolTip, *this, rectOf(index));
            return true;
        }
    }
    return QWidget::event(event);
}

void SegmentedControl::drawSegment(QPainter& painter, const QPainterPath& shape, int index) const {
    const Segment& segment = segments_[index];
    const QRect place = rectOf(index);
    const QPalette& colors = palette();
    const bool isPressed = index == pressed_ && isInside_;
    QPainterPath own;
    own.addRect(place);
    own = own.intersected(shape);
    if (segment.isSelected)
        painter.fillPath(own,
                         segment.selectedColor.isValid() ? segment.selectedColor : colors.color(QPalette::Highlight));
    if (isPressed) painter.fillPath(own, QColor(255, 255, 255, 45));
    QColor ink = colors.color(isEnabled() ? QPalette::Active : QPalette::Disabled, QPalette::ButtonText);
    if (segment.isSelected && qGray(segment.selectedColor.rgb()) > 150) ink = Qt::black;
    if (segment.isDimmed) ink.setAlphaF(0.45f);

    const int title = segment.title.isEmpty() ? 0 : QFontMetrics(font()).horizontalAdvance(segment.title);
    const int image = segment.image.isNull() ? 0 : imageSide;
    int left = place.left() + (place.width() - title - image - (title && image ? 5 : 0)) / 2;
    if (image) {
        const QRect at(left, (height() - imageSide) / 2, imageSide, imageSide);
        drawImage(painter, at, segment.image.isMask() ? imageTintedWithColor(segment.image, ink) : segment.image);
        left += image + 5;
    }
    painter.setPen(ink);
    painter.drawText(QRect(left, 0, place.right() + 1 - left, height()), Qt::AlignVCenter | Qt::AlignLeft,
                     segment.title);
}

void SegmentedControl::paintEvent(QPaintEvent*) {
    if (segments_.isEmpty()) return;
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const QRectF all = rectOf(0).united(rectOf(segmentCount() - 1));
    QPainterPath shape;
    shape.addRoundedRect(all, 4, 4);
    painter.fillPath(shape, palette().color(QPalette::Button));
    for (int i = 0; i < segmentCount(); ++i) {
        drawSegment(painter, shape, i);
        if (i) painter.fillRect(QRect(rectOf(i).left(), 0, 1, height()), palette().color(QPalette::Window));
    }
    if (!hasFocus() || focused_ >= segmentCount()) return;
    painter.setPen(QPen(palette().color(QPalette::Highlight).lighter(150), 1.5));
    painter.drawRoundedRect(QRectF(rectOf(focused_)).adjusted(0.75, 0.75, -0.75, -0.75), 4, 4);
}

} // namespace vela
