#pragma once

#include "app/base/uikit/controls/views/HYControlClickableView.h"
#include "platform/object/Object.h"

#include <QPointer>

namespace vela {

class Label;
class TextField;

// A row of the sources panel: it shows its selection, and has a name that can be edited in place.
class SourcePanelCell : public HYMouseTrackingCellView {
    Q_OBJECT
public:
    using HYMouseTrackingCellView::HYMouseTrackingCellView;

    bool isSelected() const { return isSelected_; }
    void setIsSelected(bool isSelected);
    // Return and leaving the field take the name, Escape keeps the old one.
    void startRenaming();

protected:
    virtual Label* nameLabel() const = 0;
    virtual void rename(const QString& name) = 0;
    virtual void selectionDidChange() { update(); }
    // The row has left the sight, and lets go of what it showed.
    virtual void prepareForReuse() = 0;

    // Calls the handler on the main thread, now and at each change, until `stopFollowing`.
    void follow(const Ref<Object>& object, const QString& key, std::function<void()> handler);
    void stopFollowing() { observers_.clear(); }
    void hideEvent(QHideEvent*) override;
    bool eventFilter(QObject* field, QEvent* event) override;

private:
    void endRenaming(bool takesName);
    void take(const QString& name);

    QPointer<TextField> nameField_;
    std::vector<Token> observers_;
    bool isSelected_ = false;
};

} // namespace vela
