#pragma once

#include "app/window/sourcelist/panel/SourcePanelCell.h"

namespace vela {

class Button;
class HYSourceGroupItem;

// The head of a group: its triangle, a folder that tells provided groups from the user's, and its name.
class HYSourceRepositoryHeaderCellView : public SourcePanelCell {
    Q_OBJECT
public:
    static constexpr int rowHeight = 22 + 5; // with the gap above

    explicit HYSourceRepositoryHeaderCellView(QWidget* parent = nullptr);
    void setSourceGroupItem(const Ref<HYSourceGroupItem>& item);
    void setIsDropTarget(bool isDropTarget);
    std::function<void()> toggleExpanded, didRename;

protected:
    Label* nameLabel() const override { return label_; }
    void rename(const QString& name) override;
    void prepareForReuse() override { setSourceGroupItem(nullptr); }
    void resizeEvent(QResizeEvent*) override;
    void paintEvent(QPaintEvent*) override;

private:
    Ref<HYSourceGroupItem> item_;
    Button* const disclosureButton_;
    Label* const label_;
    bool isDropTarget_ = false;
};

// The group's head is the sender.
inline const QString HYSourceRepositoryGroupNameDidChangeNotification =
    QStringLiteral("HYSourceRepositoryGroupNameDidChangeNotification");

} // namespace vela
