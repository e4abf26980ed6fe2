#include "platform/ui/PopUpButton.h"

#include "platform/ui/Binding.h"

#include <QAbstractItemView>
#include <QStandardItemModel>
#include <QWheelEvent>

namespace vela {

PopUpButton::PopUpButton(QWidget* parent) : QComboBox(parent) {
    setFocusPolicy(Qt::TabFocus);
    setMaxVisibleItems(30);
    connect(this, &QComboBox::activated, this, [this](int index) {
        if (!action_.isEmpty()) Actions::send(action_, {this, representedObject(index), selectedTag()}, target_);
    });
}

void PopUpButton::addItem(const QString& title, const QVariant& object, int tag, const QIcon& image) {
    QComboBox::addItem(image, title);
    setItemData(count() - 1, tag, PopUpTagRole);
    setItemData(count() - 1, object, PopUpObjectRole);
}

bool PopUpButton::addEmptyItem(bool select, const QString& title) {
    const QString shown = title.isEmpty() ? tr("None") : title;
    if (findText(shown) >= 0) return false;
    addItem(shown);
    if (select) setCurrentIndex(count() - 1);
    return true;
}

void PopUpButton::setItemEnabled(int index, bool enabled) {
    if (auto* item = static_cast<QStandardItemModel*>(model())->item(index)) item->setEnabled(enabled);
}

bool PopUpButton::isItemEnabled(int index) const {
    return model()->flags(model()->index(index, 0)) & Qt::ItemIsEnabled; // separators are not
}

bool PopUpButton::selectItemWithRepresentedObject(const QVariant& object) {
    for (int i = 0; i < count(); ++i) {
        if (!isItemEnabled(i) || representedObject(i) != object) continue;
        setCurrentIndex(i);
        return true;
    }
    return false;
}

bool PopUpButton::selectItemWithTag(int tag) {
    const int index = findData(tag, PopUpTagRole);
    if (index >= 0) setCurrentIndex(index);
    return index >= 0;
}

QVariant PopUpButton::representedObject(int index) const {
    return itemData(index, PopUpObjectRole);
}

int PopUpButton::selectedTag() const {
    return currentData(PopUpTagRole).toInt();
}

void PopUpButton::setAction(const QString& action, Responder* target) {
    action_ = action;
    target_ = target;
}

void PopUpButton::showPopup() {
    view()->setMinimumWidth(view()->sizeHintForColumn(0));
    QComboBox::showPopup();
}

void PopUpButton::wheelEvent(QWheelEvent* event) {
    event->ignore();
}

} // namespace vela
