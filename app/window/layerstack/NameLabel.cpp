#include "NameLabel.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "platform/object/ChangesByHand.h"
#include "platform/ui/TextField.h"

#include <QMouseEvent>
#include <QPainter>
#include <QTextDocument>

namespace vela {

NameLabel::NameLabel(const QFont& font, QWidget* parent) : QWidget(parent) {
    setFont(font);
}

void NameLabel::setText(const QString& text) {
    if (text == text_) return;
    text_ = text;
    setToolTip(text);
    setAccessibleName(text);
    updateGeometry();
    update();
}

void NameLabel::setOpacity(double opacity) {
    opacity_ = opacity;
    update();
}

void NameLabel::setIsLive(bool isLive) {
    if (std::exchange(isLive_, isLive) != isLive) update();
}

QSize NameLabel::sizeHint() const {
    return {fontMetrics().horizontalAdvance(text_) + 1, fontMetrics().height()};
}

void NameLabel::beginEditing(const QString& name, const std::function<void(const QString&)>& rename) {
    if (field_ || !rename) return;
    renameEdited_ = rename;
    textTaken_ = name;
    field_ = new TextField(parentWidget()); // beside the label, since it needs more room
    field_->setFont(font());
    field_->setText(name);
    field_->onCommand = [this](TextField::Command command) {
        if (command == TextField::Command::Up || command == TextField::Command::Down) return true;
        if (command != TextField::Command::Return && command != TextField::Command::Escape) return false;
        endEditing(command == TextField::Command::Return);
        if (onEndByKey) onEndByKey();
        return true;
    };
    // What has been typed may count before editing ends, as when the show starts.
    QObject::connect(field_, &TextField::valueCommitted, this, [this] {
        const QString typed = field_ ? field_->text() : textTaken_;
        const auto change = renameEdited_; // may end editing
        if (std::exchange(textTaken_, typed) != typed) change(typed);
    });
    field_->installEventFilter(this);
    resizeEvent(nullptr);
    field_->setVisible(true);
    field_->setFocus();
    field_->selectAll();
}

void NameLabel::endEditing(bool takesText) {
    TextField* field = std::exchange(field_, nullptr);
    if (!field) return;
    field->clearFocus(); // else the next control would get it
    field->hide();
    field->deleteLater();
    const ChangesByHand own;
    const auto rename = std::exchange(renameEdited_, {});
    if (takesText && field->text() != textTaken_) rename(field->text());
}

bool NameLabel::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::FocusOut && static_cast<QFocusEvent*>(event)->reason() != Qt::PopupFocusReason)
        endEditing(true);
    return false;
}

void NameLabel::resizeEvent(QResizeEvent*) {
    constexpr int fieldHeight = 20, frame = 4;
    if (field_) field_->setGeometry(x() - frame, y() + (height() - fieldHeight) / 2, width() + frame, fieldHeight);
}

void NameLabel::mouseDoubleClickEvent(QMouseEvent* event) {
    if (!onRename || event->button() != Qt::LeftButton) return event->ignore();
    beginEditing();
}

void NameLabel::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    const HYTheme& theme = themeFor(this);
    painter.setOpacity(isLive_ ? 1 : opacity_);
    painter.setPen(isLive_ ? theme.errorTextColor : theme.foregroundColor); // the red that can be read on a card
    painter.drawText(rect(), Qt::AlignVCenter | Qt::TextSingleLine,
                     fontMetrics().elidedText(text_, Qt::ElideRight, width()));
}

} // namespace vela
