#include "app/window/editors/controls/HYThemeSRRecorderControl.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/menus/HYMenu.h"
#include "app/base/uikit/controls/menus/KeyRoute.h"
#include "platform/ui/Binding.h"
#include "platform/ui/ToolTips.h"

#include <QApplication>
#include <QKeyEvent>
#include <QMenuBar>
#include <QPainter>
#include <QPainterPath>

namespace vela {

namespace {

using Recorder = HYThemeSRRecorderControl;

const bool isBindable = [] {
    addBindableAspect(
        Recorder::staticMetaObject, "value",
        {[](QWidget* control, const QVariant& key) {
             static_cast<Recorder*>(control)->setKeyCombo(key.value<NMHotkey>());
         },
         [](QWidget* control) { return QVariant::fromValue(static_cast<Recorder*>(control)->keyCombo()); },
         [](QWidget* control, bool, std::function<void()> changed) {
             return QObject::connect(static_cast<Recorder*>(control), &Recorder::keyComboDidChange, control,
                                     std::move(changed));
         }});
    return true;
}();

const MenuItem* itemWithKey(const QWidget& menu, const QKeySequence& key) {
    for (const QAction* action : menu.actions()) {
        const auto* item = qobject_cast<const MenuItem*>(action);
        if (item && item->keyEquivalent() == key) return item;
        if (const auto* found = action->menu() ? itemWithKey(*action->menu(), key) : nullptr) return found;
    }
    return nullptr;
}

// Menus are asked first, so such a key would never reach a layer.
QString reasonIfInMenus(const QKeyEvent& event) {
    for (const QWidget* window : QApplication::topLevelWidgets())
        for (const QMenuBar* bar : window->findChildren<QMenuBar*>(Qt::FindDirectChildrenOnly))
            if (const MenuItem* item = itemWithKey(*bar, HYMenu::commandOf(event)))
                return QStringLiteral("it's already being used by the menu item “%1”").arg(item->title());
    return {};
}

void drawCircularArrow(QPainter& painter, const QRectF& square) {
    const double radius = 0.3 * square.height(), d = square.height() / 35;
    const QRectF circle(square.center() - QPointF(radius, radius), QSizeF(2 * radius, 2 * radius));
    QPainterPath arc;
    arc.arcMoveTo(circle, -115);
    const QPointF tip = arc.currentPosition();
    arc.arcTo(circle, -115, 240);
    painter.strokePath(arc, painter.pen());
    painter.setBrush(painter.pen().color());
    painter.drawPolygon(QPolygonF({{0, 0}, {-1.5 * d, 2 * d}, {-2.5 * d, -2 * d}, {1.5 * d, -2 * d}}).translated(tip));
}

void drawClearButton(QPainter& painter, const QRectF& square, const HYTheme& theme) {
    const double inset = 0.15 * square.height();
    const QRectF circle = square.adjusted(inset, inset, -inset, -inset);
    painter.setPen(Qt::NoPen);
    painter.setBrush(theme.clearTextFieldButtonColor);
    painter.drawEllipse(circle);
    const double margin = 0.3 * circle.width();
    const QRectF cross = circle.adjusted(margin, margin, -margin, -margin);
    painter.setPen(theme.foregroundColor);
    painter.drawLine(cross.topLeft(), cross.bottomRight());
    painter.drawLine(cross.bottomLeft(), cross.topRight());
}

} // namespace

HYThemeSRRecorderControl::HYThemeSRRecorderControl(QWidget* parent) : QWidget(parent) {
    setFocusPolicy(Qt::TabFocus);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    setAccessibleName(QStringLiteral("Hot key"));
}

HYThemeSRRecorderControl::~HYThemeSRRecorderControl() {
    if (!isRecording_) return;
    HYMenu::enableEventTriggers();
    holdTyping();
}

void HYThemeSRRecorderControl::setKeyCombo(const NMHotkey& hotkey) {
    hotkey_ = hotkey.isEmpty() ? NMHotkey() : hotkey;
    setToolTip(hotkey_.stringValue());
    update();
}

// ---- Recording

void HYThemeSRRecorderControl::beginRecording() {
    if (isRecording_ || !isEnabled()) return;
    setFocus(); // first, so that another recorder ends
    isRecording_ = true;
    HYMenu::disableEventTriggers();
    qApp->installEventFilter(this);
    update();
}

void HYThemeSRRecorderControl::endRecording() {
    if (isRecording_) holdTyping();
    finish();
}

void HYThemeSRRecorderControl::finish() {
    if (!std::exchange(isRecording_, false)) return;
    qApp->removeEventFilter(this);
    HYMenu::enableEventTriggers();
    showRefusal({});
    clearFocus(); // Space may be the hot key
    update();
    Q_EMIT didEndRecording();
}

bool HYThemeSRRecorderControl::eventFilter(QObject* receiver, QEvent* event) {
    switch (event->type()) {
    case QEvent::ShortcutOverride:
        event->accept();
        return true;
    case QEvent::KeyPress:
        record(static_cast<QKeyEvent&>(*event));
        return true;
    case QEvent::MouseButtonPress:
        if (receiver->isWidgetType() && receiver != this) finish();
        return false;
    default:
        return false;
    }
}

void HYThemeSRRecorderControl::record(const QKeyEvent& event) {
    if (event.isAutoRepeat()) return;
    const NMHotkey hotkey = NMHotkey::hotkeyWithEvent(event);
    const int key = event.key();
    const bool isModifier = (key >= Qt::Key_Shift && key <= Qt::Key_ScrollLock) || key == Qt::Key_AltGr ||
                            key == Qt::Key_Super_L || key == Qt::Key_Super_R;
    if (isModifier || hotkey.isEmpty()) return;
    if (!(event.modifiers() & ~Qt::KeypadModifier)) {
        if (key == Qt::Key_Escape) return finish();
        if (key == Qt::Key_Backspace || key == Qt::Key_Delete) return take({});
    }
    QString reason = reasonIfTaken && hotkey != hotkey_ ? reasonIfTaken(hotkey) : QString();
    if (reason.isEmpty()) reason = reasonIfInMenus(event);
    if (reason.isEmpty()) return take(hotkey);
    showRefusal(QStringLiteral("%1 can't be used because %2.").arg(hotkey.stringValue(), reason));
}

void HYThemeSRRecorderControl::take(const NMHotkey& hotkey) {
    finish(); // first, as whoever hears of the key may make the control anew
    if (hotkey == hotkey_) return;
    setKeyCombo(hotkey);
    Q_EMIT keyComboDidChange(hotkey);
}

void HYThemeSRRecorderControl::showRefusal(const QString& text) {
    if (std::exchange(refusal_, text).isEmpty() && text.isEmpty()) return;
    showToolTip(mapToGlobal(QPoint(0, height() / 2)), text, *this);
}

bool HYThemeSRRecorderControl::event(QEvent* event) {
    const QEvent::Type type = event->type();
    const auto* left = type == QEvent::FocusOut ? static_cast<QFocusEvent*>(event) : nullptr;
    if (left && (left->reason() == Qt::MouseFocusReason || left->reason() == Qt::ActiveWindowFocusReason))
        finish(); // the user is elsewhere, and means his next key for that
    else if (left || type == QEvent::Hide || type == QEvent::EnabledChange)
        endRecording();
    if (type == QEvent::WindowActivate || type == QEvent::WindowDeactivate) update();
    return QWidget::event(event);
}

void HYThemeSRRecorderControl::mousePressEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return event->ignore();
    if (isRecording_) return finish();
    if (!hotkey_.isEmpty() && buttonRect().contains(event->position())) return take({});
    beginRecording();
}

void HYThemeSRRecorderControl::keyPressEvent(QKeyEvent* event) {
    if (event->isAutoRepeat()) return; // of the key that was just recorded
    switch (event->key()) {
    case Qt::Key_Space:
    case Qt::Key_Return:
    case Qt::Key_Enter:
        return beginRecording();
    case Qt::Key_Backspace:
    case Qt::Key_Delete:
        return take({});
    default:
        return event->ignore();
    }
}

// ---- Drawing

QRectF HYThemeSRRecorderControl::buttonRect() const {
    return QRectF(width() - height(), 0, height(), height());
}

void HYThemeSRRecorderControl::paintEvent(QPaintEvent*) {
    const HYTheme& theme = themeFor(this);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(hasFocus() && !isRecording_ ? palette().link().color() : theme.borderColor);
    painter.setBrush(isRecording_ ? theme.shortCutRecorderRecordingColor : theme.shortCutRecorderBackgroundColor);
    painter.drawRoundedRect(QRectF(rect()).adjusted(0.5, 0.5, -0.5, -0.5), theme.cornerRadius, theme.cornerRadius);

    const bool showsKey = !isRecording_ && !hotkey_.stringValue().isEmpty(), isBare = !showsKey && !isRecording_;
    const QString title = showsKey ? hotkey_.stringValue() : isBare ? "Record Shortcut" : "Type Shortcut";
    QFont letters = themeFont(showsKey ? Font::Text : Font::Note);
    if (!showsKey && width() <= 100) letters.setPixelSize(9);
    painter.setFont(letters);
    const bool isWeak = !isEnabled() || (showsKey && !isActiveWindow());
    painter.setPen(theme.foregroundColorForState(false, false, isWeak));
    if (isBare && isEnabled()) painter.setPen(theme.secondaryTextColor);
    const QRectF room = QRectF(rect()).adjusted(3, 0, isBare ? -3 : -height(), 0);
    painter.drawText(room, Qt::AlignCenter, QFontMetricsF(letters).elidedText(title, Qt::ElideLeft, room.width()));

    if (isRecording_) drawCircularArrow(painter, buttonRect());
    if (showsKey) drawClearButton(painter, buttonRect(), theme);
}

} // namespace vela
