#include "app/window/sourcelist/panel/SourcePanelCell.h"

#include "app/base/uikit/controls/kit/Fonts.h"
#include "platform/object/ChangesByHand.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/TextField.h"

namespace vela {

void SourcePanelCell::setIsSelected(bool isSelected) {
    if (std::exchange(isSelected_, isSelected) != isSelected) selectionDidChange();
}

void SourcePanelCell::follow(const Ref<Object>& object, const QString& key, std::function<void()> handler) {
    const auto tell = [cell = QPointer(this), handler = std::move(handler)] {
        if (cell && !cell->observers_.empty()) handler();
    };
    observers_.push_back(object->observe(key, New, [tell](const Change&) { dispatch_async_to_main_if_needed(tell); }));
    tell();
}

void SourcePanelCell::hideEvent(QHideEvent*) {
    if (!isHidden()) return; // only with its window or column
    endRenaming(true);
    prepareForReuse();
}

void SourcePanelCell::startRenaming() {
    if (nameField_) return;
    const Label* label = nameLabel();
    nameField_ = new TextField(this);
    nameField_->setText(label->text());
    nameField_->setObjectName("nameField");
    nameField_->setAccessibleName(tr("Name"));
    nameField_->setFont(label->font());
    nameField_->setGeometry(QRect(label->mapTo(this, QPoint()), label->size()).adjusted(-4, -1, 0, 1));
    // What has been typed may count before editing ends, as when the show starts.
    connect(nameField_, &TextField::valueCommitted, this, [this] {
        if (nameField_) take(nameField_->text());
    });
    nameField_->installEventFilter(this);
    nameField_->show();
    nameField_->setFocus();
    nameField_->selectAll();
}

void SourcePanelCell::endRenaming(bool takesName) {
    const auto field = std::exchange(nameField_, nullptr);
    if (!field) return;
    if (field->hasFocus()) parentWidget()->setFocus(); // the list's
    field->hide();
    field->deleteLater();
    const ChangesByHand own;
    if (takesName) take(field->text());
}

void SourcePanelCell::take(const QString& name) {
    if (name != nameLabel()->text()) rename(name.trimmed());
}

bool SourcePanelCell::eventFilter(QObject* field, QEvent* event) {
    if (field != nameField_) return false;
    if (event->type() == QEvent::FocusOut && static_cast<QFocusEvent*>(event)->reason() != Qt::PopupFocusReason)
        endRenaming(true);
    const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event)->key() : 0;
    if (key != Qt::Key_Return && key != Qt::Key_Enter && key != Qt::Key_Escape) return false;
    endRenaming(key != Qt::Key_Escape);
    return true;
}

} // namespace vela
