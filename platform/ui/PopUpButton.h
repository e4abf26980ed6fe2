#pragma once

#include "platform/ui/Actions.h"

#include <QComboBox>

namespace vela {

// A button that shows the chosen one of its items and opens the others. Turning the wheel over it changes nothing, so
// that scrolling a pane does not.
class PopUpButton : public QComboBox {
    Q_OBJECT
public:
    explicit PopUpButton(QWidget* parent = nullptr);

    void addItem(const QString& title, const QVariant& representedObject = {}, int tag = 0, const QIcon& image = {});
    void addSeparatorItem() { insertSeparator(count()); }
    // An entry for no choice; false when one of that title is there.
    bool addEmptyItem(bool select = false, const QString& title = {});
    void setItemEnabled(int index, bool enabled);
    bool isItemEnabled(int index) const;
    // The first enabled item that stands for the object; an invalid one finds an item without. False when none does.
    bool selectItemWithRepresentedObject(const QVariant& object);
    bool selectItemWithTag(int tag);
    QVariant representedObject(int index) const;
    QVariant selectedObject() const { return representedObject(currentIndex()); }
    int selectedTag() const;

    // Sent when the user has chosen, with the object and tag of the item.
    void setAction(const QString& action, Responder* target = nullptr);

    // As wide as its longest title needs, which may be more than the button.
    void showPopup() override;

protected:
    void wheelEvent(QWheelEvent* event) override;

private:
    QString action_;
    ResponderLink target_;
};

} // namespace vela
