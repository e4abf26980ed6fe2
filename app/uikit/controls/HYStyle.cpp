/*
 * A Qt style that paints buttons, check boxes, fields, combo boxes, sliders, menus, progress bars
 * and scroll bars itself and leaves the rest to Fusion. Qt calls the overrides with an element and
 * an option; they cast the option to its real type and hand it to the drawing helpers, or pass the
 * call on when the cast fails or the case isn't theirs. Measuring and painting depend on each
 * other: menu columns, indicator sizes and scroll bar parts have to agree, or text is cut and
 * clicks miss what is seen. Colours come from the option's palette, with a few from the theme.
 */
#include "controls/HYStyle.h"

#include "controls/HYTheme.h"
#include "ui/Images.h"

#include <QAbstractButton>
#include <QPainter>
#include <QPainterPath>
#include <QStyleFactory>
#include <QStyleOption>

namespace vela {

namespace {

constexpr double radius = 4;
// The columns serve both drawMenuItem and sizeFromContents, and the scroll bar's width both
// pixelMetric and the rounding of its handle, so a change here reaches both sides.
constexpr int scrollBarWidth = 12, leastHandle = 28, knobSide = 14, checkColumn = 18, iconColumn = 22;

bool is(const QStyleOption& option, QStyle::StateFlag flag) {
    return option.state & flag;
}

// The face of buttons: lighter under the pointer and while pressed, fainter when disabled.
QColor face(const QStyleOption& option, QPalette::ColorRole role = QPalette::Button) {
    // Pressed goes before hovered, and a disabled control doesn't react to the pointer.
    // lighter(140) multiplies the brightness by 1.4, so 100 becomes 140, and hovering gives 115.
    // Alpha stays as it was.
    QColor color = option.palette.color(role);
    if (!is(option, QStyle::State_Enabled)) color.setAlphaF(0.45f);
    if (is(option, QStyle::State_Sunken)) return color.lighter(140);
    return is(option, QStyle::State_MouseOver) && is(option, QStyle::State_Enabled) ? color.lighter(115) : color;
}

QColor focusColor(const QStyleOption& option) {
    return option.palette.color(QPalette::Highlight).lighter(150);
}

void drawRound(QPainter& painter, const QRectF& rect, const QColor& fill, double corner = radius,
               const QColor& line = {}) {
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    // A default QColor is invalid, which is how callers ask for no outline.
    painter.setPen(line.isValid() ? QPen(line, 1) : Qt::NoPen);
    painter.setBrush(fill);
    // The line is one pixel wide and centred on its path, so the path moves in by half a pixel. In
    // a rectangle from 0 to 20 it runs from 0.5 to 19.5, and the line covers exactly 0 to 1 and 19
    // to 20. Without this it would be blurred over two pixels and partly outside.
    painter.drawRoundedRect(line.isValid() ? rect.adjusted(0.5, 0.5, -0.5, -0.5) : rect, corner, corner);
    painter.restore();
}

void drawLines(QPainter& painter, const QColor& color, double width, std::initializer_list<QPointF> points) {
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    // Round caps reach half the width beyond the end points, so marks come out slightly larger
    // than their coordinates.
    painter.setPen(QPen(color, width, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.drawPolyline(points.begin(), int(points.size()));
    painter.restore();
}

void drawBox(QPainter& painter, const QStyleOption& option, bool isRound) {
    // The largest square that fits, centred, so an oblong rectangle doesn't distort the box.
    const double side = std::min(option.rect.width(), option.rect.height());
    QRectF box(0, 0, side, side);
    box.moveCenter(QRectF(option.rect).center());
    const bool isOn = is(option, QStyle::State_On), isMixed = is(option, QStyle::State_NoChange);
    // A mixed box is filled like one that is on; only the mark tells them apart.
    const QColor fill = face(option, isOn || isMixed ? QPalette::Highlight : QPalette::Base);
    const QColor line = is(option, QStyle::State_HasFocus) ? focusColor(option) : face(option, QPalette::Mid);
    drawRound(painter, box, fill, isRound ? side / 2 : 3, line);
    QColor mark = option.palette.color(QPalette::HighlightedText);
    if (!is(option, QStyle::State_Enabled)) mark.setAlphaF(0.5f);
    // Marks are placed on a grid of 14 units, whatever the size of the box. With a side of 14 a
    // unit is one pixel; with 28 the point (4, 7) lies at (8, 14) from the corner, and line widths
    // grow along.
    const double unit = side / 14;
    auto at = [&](double x, double y) { return box.topLeft() + QPointF(x, y) * unit; };
    if (isMixed)
        drawLines(painter, mark, 2 * unit, {at(4, 7), at(10, 7)});
    else if (isOn && isRound)
        drawRound(painter, QRectF(at(4.5, 4.5), at(9.5, 9.5)), mark, 2.5 * unit);
    else if (isOn)
        drawLines(painter, mark, 2 * unit, {at(3.5, 7.25), at(6, 9.75), at(10.5, 4.5)});
}

void drawComboBox(QPainter& painter, const QStyleOptionComboBox& option) {
    const QRectF rect = option.rect;
    const bool hasFocus = is(option, QStyle::State_HasFocus);
    drawRound(painter, rect, face(option, option.editable ? QPalette::Base : QPalette::Button), radius,
              hasFocus ? focusColor(option) : QColor());
    // The colour group is named here, so the arrows follow the state of the control and not the
    // group the palette happens to be set to.
    const QColor arrows = option.palette.color(
        is(option, QStyle::State_Enabled) ? QPalette::Normal : QPalette::Disabled, QPalette::ButtonText);
    const QPointF middle(rect.right() - 11, rect.center().y());
    // For -1 the heights are -2.5, -5.5 and -2.5, an arrow pointing up above the middle; 1 mirrors
    // it below.
    for (int way : {-1, 1})
        drawLines(painter, arrows, 1.5,
                  {middle + QPointF(-3, 2.5 * way), middle + QPointF(0, 5.5 * way), middle + QPointF(3, 2.5 * way)});
}

void drawSlider(QPainter& painter, const QStyleOptionSlider& option, const QRect& knob) {
    const bool isFlat = option.orientation == Qt::Horizontal;
    // QRect::center() rounds down, which the offset of -1 makes up for. A knob from 0 to 14 has
    // its centre at 6, so the groove of 4 goes from 5 to 9, around the true middle 7, where the
    // round knob is centred as well.
    QRectF groove = option.rect;
    if (isFlat)
        groove = QRectF(groove.left() + 2, knob.center().y() - 1, groove.width() - 4, 4);
    else
        groove = QRectF(knob.center().x() - 1, groove.top() + 2, 4, groove.height() - 4);
    drawRound(painter, groove, option.palette.color(QPalette::Base), 2);
    // upsideDown means that the least value is at the right or at the bottom. A vertical slider
    // that grows upwards has it set, so there the filled part goes from the knob down to the end.
    QRectF below = groove; // from the least value to the knob
    if (isFlat)
        option.upsideDown ? below.setLeft(knob.center().x()) : below.setRight(knob.center().x());
    else
        option.upsideDown ? below.setTop(knob.center().y()) : below.setBottom(knob.center().y());
    drawRound(painter, below, face(option, QPalette::Highlight), 2);
    QStyleOption plain = option;
    plain.state &= ~QStyle::State_MouseOver;
    QColor color = HYTheme::sharedTheme().controlKnobColor;
    if (!is(option, QStyle::State_Enabled)) color = color.darker(180);
    if (is(option, QStyle::State_Sunken)) color = color.lighter(120);
    // The circle has its own size and only takes its centre from the handle's rectangle.
    QRectF round(0, 0, knobSide, knobSide);
    round.moveCenter(QRectF(knob).center());
    drawRound(painter, round, color, knobSide / 2.0,
              is(option, QStyle::State_HasFocus) ? focusColor(option) : option.palette.color(QPalette::Dark));
}

// From the left: the check mark, the icon, the title, and at the right its key or the arrow of a submenu.
void drawMenuItem(QPainter& painter, const QStyleOptionMenuItem& option) {
    // Qt can select a disabled item too; it then gets no highlight and keeps the disabled text
    // colour.
    const bool isEnabled = is(option, QStyle::State_Enabled),
               isActive = is(option, QStyle::State_Selected) && isEnabled;
    if (isActive) painter.fillRect(option.rect, option.palette.color(QPalette::Highlight));
    const QColor ink = option.palette.color(isEnabled ? QPalette::Active : QPalette::Disabled,
                                            isActive ? QPalette::HighlightedText : QPalette::Text);
    // What is left of the row. Each column below takes its width off the left side, so their order
    // matters.
    QRect rest = option.rect.adjusted(6, 0, -10, 0);
    const QPointF middle(rest.left() + checkColumn / 2.0 - 1, rest.center().y() + 0.5);
    if (option.checked)
        drawLines(painter, ink, 1.75, {middle + QPointF(-4, 0), middle + QPointF(-1, 3), middle + QPointF(4, -3.5)});
    // The column is dropped only in a menu that has icons but nothing to check. Titles then start
    // at 6 + 22 = 28, in a menu without icons at 6 + 18 = 24, and with both columns at 46.
    if (option.menuHasCheckableItems || !option.maxIconWidth) rest.setLeft(rest.left() + checkColumn);
    if (!option.icon.isNull()) {
        const QSizeF size = imageSize(option.icon).boundedTo({16, 16});
        drawImage(painter, QRectF({double(rest.left()), rest.center().y() + 0.5 - size.height() / 2}, size),
                  option.icon, isEnabled ? 1 : 0.4);
    }
    // Depends on the widest icon of the menu and not on this item's own, so titles line up when
    // some items have no icon.
    if (option.maxIconWidth) rest.setLeft(rest.left() + iconColumn);
    const int flags = Qt::AlignVCenter | Qt::TextSingleLine | Qt::TextHideMnemonic;
    painter.setPen(ink);
    painter.setFont(option.font);
    // Title and key come in one string with a tab between: "Save\tCtrl+S" gives "Save" here and
    // "Ctrl+S" below. Without a tab the second part is empty and nothing is drawn at the right.
    painter.drawText(rest, flags | Qt::AlignLeft, option.text.section('\t', 0, 0));
    if (option.menuItemType == QStyleOptionMenuItem::SubMenu) {
        // The arrow takes the place of the key, so a submenu's key text is not drawn.
        const QPointF end(rest.right() + 2, rest.center().y() + 0.5);
        drawLines(painter, ink, 1.5, {end + QPointF(-4, -4), end, end + QPointF(-4, 4)});
        return;
    }
    QColor faint = ink;
    faint.setAlphaF(ink.alphaF() * 0.7f);
    painter.setPen(faint);
    painter.drawText(rest, flags | Qt::AlignRight, option.text.section('\t', 1));
}

} // namespace

// The proxy owns the Fusion style, which does whatever the overrides pass on.
HYStyle::HYStyle() : QProxyStyle(QStyleFactory::create("Fusion")) {}

void HYStyle::drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                            const QWidget* widget) const {
    switch (element) {
    case PE_PanelButtonCommand: {
        const auto* button = qstyleoption_cast<const QStyleOptionButton*>(option);
        const bool isDefault = button && button->features & QStyleOptionButton::DefaultButton;
        const bool isOn = is(*option, State_On);
        return drawRound(*painter, option->rect,
                         face(*option, isDefault || isOn ? QPalette::Highlight : QPalette::Button), radius,
                         is(*option, State_HasFocus) ? focusColor(*option) : QColor());
    }
    // Nothing to draw, as the highlight colour of the button's face already marks the default
    // button.
    case PE_FrameDefaultButton:
        return;
    case PE_FrameFocusRect:
        if (qobject_cast<const QAbstractButton*>(widget)) return; // its box or face shows it
        return drawRound(*painter, option->rect, Qt::transparent, 3, focusColor(*option));
    case PE_IndicatorCheckBox:
        return drawBox(*painter, *option, false);
    case PE_IndicatorRadioButton:
        return drawBox(*painter, *option, true);
    case PE_PanelLineEdit: {
        const auto* frame = qstyleoption_cast<const QStyleOptionFrame*>(option);
        // A field without a frame has a line width of 0 and is left to the base style, so no
        // second box appears inside a control that draws its own.
        if (!frame || frame->lineWidth <= 0) break;
        // A read-only field can have the focus, to select text, but doesn't show it as one that
        // takes typing.
        const bool hasFocus = is(*option, State_HasFocus) && !is(*option, State_ReadOnly);
        return drawRound(*painter, option->rect, face(*option, QPalette::Base), radius,
                         hasFocus ? focusColor(*option) : option->palette.color(QPalette::Button));
    }
    default:
        break;
    }
    QProxyStyle::drawPrimitive(element, option, painter, widget);
}

void HYStyle::drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                          const QWidget* widget) const {
    // Separators go to the base style both here and in sizeFromContents, so their height fits
    // their drawing.
    if (element == CE_MenuItem)
        if (const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
            item && item->menuItemType != QStyleOptionMenuItem::Separator)
            return drawMenuItem(*painter, *item);
    if (element == CE_HeaderSection) {
        painter->fillRect(option->rect, option->palette.color(QPalette::Window));
        // QRect::right() is the last pixel inside, so a section from 0 with a width of 100 has its
        // line at 99 and not in the next section.
        return painter->fillRect(option->rect.right(), option->rect.top() + 4, 1, option->rect.height() - 8,
                                 option->palette.color(QPalette::Mid));
    }
    if (element == CE_Splitter) return; // the views on either side show where it is
    // Null for other elements, hence the test before it is used.
    const auto* bar = qstyleoption_cast<const QStyleOptionProgressBar*>(option);
    if (element == CE_ProgressBarGroove) {
        QRectF groove = option->rect;
        // At most 6 thick and centred in the given height. Contents below are reckoned the same
        // way, so they cover the groove exactly.
        const double thickness = std::min(6.0, groove.height());
        groove = QRectF(groove.left(), groove.center().y() - thickness / 2, groove.width(), thickness);
        return drawRound(*painter, groove, option->palette.color(QPalette::Base), thickness / 2);
    }
    // A bar whose minimum and maximum are equal shows that it is busy; it goes to the base style,
    // as do vertical bars. This also keeps the division below from having a zero divisor.
    if (element == CE_ProgressBarContents && bar && bar->maximum > bar->minimum && bar->state & State_Horizontal) {
        QRectF done = option->rect;
        const double thickness = std::min(6.0, done.height());
        // With 30 of 0 to 120 the part is 0.25, and a bar 200 wide is filled for 50. With 1 of 120
        // it would be less than 2, so it is raised to the thickness, which keeps the ends round. A
        // bar that was reset stands below its minimum, so its part is negative and nothing is
        // drawn.
        const double part = double(bar->progress - bar->minimum) / (bar->maximum - bar->minimum);
        if (part <= 0) return;
        done =
            QRectF(done.left(), done.center().y() - thickness / 2, std::max(thickness, done.width() * part), thickness);
        return drawRound(*painter, done, focusColor(*option), thickness / 2);
    }
    QProxyStyle::drawControl(element, option, painter, widget);
}

void HYStyle::drawComplexControl(ComplexControl control, const QStyleOptionComplex* option, QPainter* painter,
                                 const QWidget* widget) const {
    if (control == CC_ComboBox)
        if (const auto* box = qstyleoption_cast<const QStyleOptionComboBox*>(option))
            return drawComboBox(*painter, *box);
    const auto* slider = qstyleoption_cast<const QStyleOptionSlider*>(option);
    // Tick marks are not drawn by drawSlider, so sliders that have them stay with the base style.
    if (control == CC_Slider && slider && slider->tickPosition == QSlider::NoTicks)
        return drawSlider(*painter, *slider, subControlRect(CC_Slider, option, SC_SliderHandle, widget));
    if (control == CC_ScrollBar && slider) {
        // Asks the override below, which also answers Qt's hit tests, so the handle is grabbed
        // where it is seen.
        QRectF handle = subControlRect(CC_ScrollBar, option, SC_ScrollBarSlider, widget);
        painter->fillRect(option->rect, option->palette.color(QPalette::Base));
        const bool isActive = option->activeSubControls & SC_ScrollBarSlider;
        const QColor color = option->palette.color(QPalette::Mid);
        // Three pixels off each side leave 6 of the 12, and half of that as the corner makes the
        // ends round. The part that takes clicks keeps the full width.
        handle.adjust(3, 3, -3, -3);
        return drawRound(*painter, handle, isActive ? color.lighter(130) : color, (scrollBarWidth - 6) / 2.0);
    }
    QProxyStyle::drawComplexControl(control, option, painter, widget);
}

// Scroll bars have no arrows: the handle has the whole length.
QRect HYStyle::subControlRect(ComplexControl control, const QStyleOptionComplex* option, SubControl part,
                              const QWidget* widget) const {
    const auto* bar = qstyleoption_cast<const QStyleOptionSlider*>(option);
    if (control != CC_ScrollBar || !bar) return QProxyStyle::subControlRect(control, option, part, widget);
    const bool isFlat = bar->orientation == Qt::Horizontal;
    const QRect all = bar->rect;
    const int length = isFlat ? all.width() : all.height();
    // In 64 bits, since the distance between two ints can be more than an int holds.
    const qint64 range = qint64(bar->maximum) - bar->minimum;
    // With nothing to scroll the handle fills the bar. Otherwise its share is that of the page in
    // the whole content: a length of 200, values 0 to 300 and a page of 100 give 200 * 100 / 400 =
    // 50. For 0 to 9900 it would be 2, so it becomes 28, or the full length of a bar shorter than
    // that.
    int handle = length;
    if (range > 0)
        handle = std::max(std::min(leastHandle, length), int(length * qint64(bar->pageStep) / (range + bar->pageStep)));
    // The handle travels over what it leaves free, so at the maximum it ends with the bar. In the
    // example the position 150 of 300 puts it at 75 of 150; the page areas are then 0 to 75 and
    // 125 to 200, without a gap or an overlap. The slider's position is used because it follows a
    // drag even while the value waits for the release.
    const int start =
        sliderPositionFromValue(bar->minimum, bar->maximum, bar->sliderPosition, length - handle, bar->upsideDown);
    auto along = [&](int from, int size) {
        return isFlat ? QRect(all.left() + from, all.top(), size, all.height())
                      : QRect(all.left(), all.top() + from, all.width(), size);
    };
    switch (part) {
    case SC_ScrollBarGroove:
        return all;
    case SC_ScrollBarSlider:
        return along(start, handle);
    case SC_ScrollBarSubPage:
        return along(0, start);
    case SC_ScrollBarAddPage:
        return along(start + handle, length - start - handle);
    default:
        // Arrow buttons get an empty rectangle, so they take no room and no clicks.
        return {};
    }
}

QSize HYStyle::sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& contents,
                                const QWidget* widget) const {
    const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
    if (type != CT_MenuItem || !item || item->menuItemType == QStyleOptionMenuItem::Separator)
        return QProxyStyle::sizeFromContents(type, option, contents, widget);
    // The check column is counted even where drawMenuItem drops it. A title 80 wide in a menu with
    // icons, and with a key, gets 80 + 18 + 22 + 24 + 22 = 166; the last 22 holds the side margins
    // of 6 and 10 and a little room.
    const int columns = checkColumn + (item->maxIconWidth ? iconColumn : 0);
    const int key = item->text.contains('\t') ? 24 : 0; // a gap before it
    return {contents.width() + columns + key + 22, std::max(22, item->fontMetrics.height() + 5)};
}

QRect HYStyle::subElementRect(SubElement part, const QStyleOption* option, const QWidget* widget) const {
    const QRect rect = QProxyStyle::subElementRect(part, option, widget);
    return part == SE_LineEditContents ? rect.adjusted(3, 0, -3, 0) : rect;
}

int HYStyle::pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const {
    switch (metric) {
    case PM_ScrollBarExtent:
        return scrollBarWidth;
    case PM_ScrollBarSliderMin:
        return leastHandle;
    case PM_IndicatorWidth:
    case PM_IndicatorHeight:
    case PM_ExclusiveIndicatorWidth:
    case PM_ExclusiveIndicatorHeight:
        // The grid of drawBox, so its marks are drawn unscaled.
        return 14;
    default:
        return QProxyStyle::pixelMetric(metric, option, widget);
    }
}

QIcon HYStyle::standardIcon(StandardPixmap which, const QStyleOption* option, const QWidget* widget) const {
    // Built once, as it holds only image names. The message box pictures are kept out of it
    // because their colours are read from the theme at each call.
    static const QHash<int, QString> symbols{{SP_FileDialogBack, "Back"},
                                             {SP_ArrowBack, "Back"},
                                             {SP_ArrowForward, "Forward"},
                                             {SP_FileDialogToParent, "Up"},
                                             {SP_FileDialogNewFolder, "SourceGroupTemplateIcon"},
                                             {SP_FileDialogListView, "Grid"},
                                             {SP_FileDialogDetailedView, "List"},
                                             {SP_DirIcon, "ManualSourceGroupIcon"},
                                             {SP_DirHomeIcon, "Home"},
                                             {SP_FileIcon, "File"},
                                             {SP_ComputerIcon, "Computer"},
                                             {SP_DriveHDIcon, "Computer"}};
    const HYTheme& theme = HYTheme::sharedTheme();
    switch (which) {
    case SP_MessageBoxCritical:
        return imageNamed("Warning", {48, 48}, theme.errorRed);
    case SP_MessageBoxWarning:
        return imageNamed("Warning", {48, 48}, theme.liveStateLiveStartUpColor);
    case SP_MessageBoxInformation:
        return imageNamed("Info", {48, 48}, theme.muteColor());
    case SP_MessageBoxQuestion:
        return imageNamed("Help", {48, 48}, theme.muteColor());
    default:
        break;
    }
    const auto symbol = symbols.find(which);
    return symbol == symbols.end() ? QProxyStyle::standardIcon(which, option, widget) : imageNamed(*symbol);
}

int HYStyle::styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                       QStyleHintReturn* answer) const {
    if (hint == SH_EtchDisabledText) return 0;
    if (hint == SH_LineEdit_PasswordCharacter) return 0x2022; // as small as in fields that hide their text
    if (hint == SH_ComboBox_Popup) return 1; // opens over the button, with the chosen item in its place
    return QProxyStyle::styleHint(hint, option, widget, answer);
}

} // namespace vela
