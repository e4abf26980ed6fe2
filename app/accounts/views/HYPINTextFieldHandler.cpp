#include "app/accounts/views/HYPINTextFieldHandler.h"

#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/FormRow.h"
#include "platform/ui/PlainSigns.h"

#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLineEdit>
#include <QTimer>

namespace vela {

namespace {

constexpr int fieldSide = 32;

QString digitsOf(QString text) {
    return text.removeIf([](QChar each) { return each < u'0' || each > u'9'; });
}

} // namespace

HYPINTextFieldHandler::HYPINTextFieldHandler(int digits) : digits_(digits, QString()) {
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(FormRow::gap);
    for (int index = 0; index < digits; ++index) {
        auto* field = new QLineEdit;
        field->setAccessibleName(QStringLiteral("Digit %1").arg(index + 1));
        field->setFont(themeFont(Font::Figure));
        field->setAlignment(Qt::AlignCenter);
        field->setFixedSize(fieldSide, fieldSide);
        field->installEventFilter(this);
        connect(field, &QLineEdit::textEdited, this, [this, index] { controlTextDidChange(index, digits_[index]); });
        row->addWidget(field);
        fields_.append(field);
    }
    row->addStretch();
}

QString HYPINTextFieldHandler::stringValue() const {
    return digits_.join(QString());
}

void HYPINTextFieldHandler::setStringValue(const QString& pin) {
    if (pin.isEmpty()) return clear();
    const QString digits = digitsOf(pin).left(fields_.size());
    for (int index = 0; index < digits.size(); ++index) fields_[index]->setText(digits_[index] = digits[index]);
}

void HYPINTextFieldHandler::clear() {
    digits_.fill({});
    for (QLineEdit* field : std::as_const(fields_)) field->clear();
    fields_.first()->setFocus();
}

void HYPINTextFieldHandler::controlTextDidChange(int index, const QString& before) {
    QLineEdit* field = fields_[index];
    const QString typed = inPlainSigns(field->text());
    if (typed.size() > 1 || typed != digitsOf(typed)) {
        field->setText(before);
        if (digitsOf(typed).toDouble() > 0) setStringValue(typed);
        return;
    }
    digits_[index] = typed;
    if (!typed.isEmpty() && index + 1 < fields_.size()) fields_[index + 1]->setFocus();
}

bool HYPINTextFieldHandler::acceptsFocus(int index) const {
    return index == 0 || !digits_.mid(index - 1).join(QString()).isEmpty();
}

bool HYPINTextFieldHandler::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() == QEvent::KeyPress) {
        const int key = static_cast<QKeyEvent*>(event)->key();
        const bool isReturn = key == Qt::Key_Return || key == Qt::Key_Enter;
        if (isReturn && onReturn) onReturn();
        return isReturn;
    }
    if (event->type() != QEvent::FocusIn) return false;
    int index = int(fields_.indexOf(watched));
    while (!acceptsFocus(index)) --index;
    QTimer::singleShot(0, this, [clicked = static_cast<QWidget*>(watched), field = fields_[index]] {
        if (!clicked->hasFocus()) return;
        field->setFocus();
        field->selectAll();
    });
    return false;
}

} // namespace vela
