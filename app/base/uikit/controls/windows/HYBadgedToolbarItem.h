#pragma once

#include "platform/ui/Toolbar.h"

#include <QIcon>

namespace vela {

// A toolbar's entry with a small picture at its upper right, such as the count of unread news.
class HYBadgedToolbarItem : public ToolbarItem {
    Q_OBJECT
public:
    explicit HYBadgedToolbarItem(QWidget* view, const QString& label = {}, QWidget* parent = nullptr);
    // A null image takes it off.
    void setBadgeImage(const QIcon& image);

protected:
    void resizeEvent(QResizeEvent*) override { placeBadge(); }

private:
    class Badge;
    void placeBadge();
    Badge* const badge_;
};

} // namespace vela
