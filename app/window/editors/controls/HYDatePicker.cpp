#include "app/window/editors/controls/HYDatePicker.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "platform/ui/Binding.h"
#include "platform/ui/TextField.h"

#include <QApplication>
#include <QKeyEvent>
#include <QLineEdit>

namespace vela {

namespace {

const bool isBindable = [] {
    addBindableAspect(HYDatePicker::staticMetaObject, "value",
                      {[](QWidget* picker, const QVariant& value) {
                           static_cast<HYDatePicker*>(picker)->setSeconds(value.toDouble());
                       },
                       [](QWidget* picker) { return QVariant(static_cast<HYDatePicker*>(picker)->seconds()); },
                       [](QWidget* picker, bool, std::function<void()> changed) {
                           return QObject::connect(static_cast<HYDatePicker*>(picker), &QTimeEdit::timeChanged, picker,
                                                   std::move(changed));
                       }});
    return true;
}();

} // namespace

HYDatePicker::HYDatePicker(QWidget* parent) : QTimeEdit(QTime(0, 0), parent) {
    setDisplayFormat(QStringLiteral("HH:mm:ss"));
    setFocusPolicy(Qt::StrongFocus);
    setKeyboardTracking(false);
    setHighlighted(false);
}

void HYDatePicker::setSeconds(double seconds) {
    constexpr double lastOfDay = 24 * 3600 - 1;
    const QSignalBlocker silent(this);
    const QTime wanted = QTime(0, 0).addSecs(seconds > 0 ? int(std::min(seconds, lastOfDay)) : 0);
    if (wanted != time()) setTime(wanted); // keeps the cursor while typing
    if (seconds > 0) setHighlighted(true);
}

double HYDatePicker::seconds() const {
    return QTime(0, 0).secsTo(time());
}

void HYDatePicker::setHighlighted(bool isHighlighted) {
    isHighlighted_ = isHighlighted;
    QPalette colors = palette();
    for (const auto group : {QPalette::Active, QPalette::Inactive})
        colors.setColor(group, QPalette::Text, themeFor(this).foregroundColorForState(false, isHighlighted, false));
    setPalette(colors);
}

void HYDatePicker::stepBy(int steps) {
    interpretText(); // the step begins at what was typed
    QTimeEdit::stepBy(steps);
}

bool HYDatePicker::eventFilter(QObject* receiver, QEvent* event) {
    if (event->type() == QEvent::MouseButtonPress || isOtherCommand(*event)) interpretText();
    // Digits would find no room beside those that are there.
    if (event->type() == QEvent::MouseButtonRelease && receiver == lineEdit() && !lineEdit()->hasSelectedText())
        setSelectedSection(currentSection());
    return QTimeEdit::eventFilter(receiver, event);
}

void HYDatePicker::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Escape) setTime(time()); // what was typed is none yet
    QTimeEdit::keyPressEvent(event);
}

void HYDatePicker::focusInEvent(QFocusEvent* event) {
    qApp->installEventFilter(this);
    setHighlighted(true);
    QTimeEdit::focusInEvent(event);
}

void HYDatePicker::focusOutEvent(QFocusEvent* event) {
    qApp->removeEventFilter(this);
    QTimeEdit::focusOutEvent(event);
    if (seconds() <= 0) setHighlighted(false);
}

} // namespace vela
