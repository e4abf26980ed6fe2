#include "app/window/sourcelist/panel/HYSourceRepositoryHeaderCellView.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Card.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/Button.h"
#include "platform/ui/Images.h"

namespace vela {

namespace {
constexpr int top = Card::distance, headHeight = 22, folderLeft = 25, nameLeft = 44;
}

HYSourceRepositoryHeaderCellView::HYSourceRepositoryHeaderCellView(QWidget* parent)
    : SourcePanelCell(parent),
      disclosureButton_(symbolButton("DisclosureTriangleRight", {}, "Show or hide the sources of the group", 18)),
      label_(new Label({}, Font::Header, Tone::Secondary)) {
    disclosureButton_->setParent(this);
    disclosureButton_->setObjectName("disclosureButton");
    disclosureButton_->setIconSize({12, 12});
    disclosureButton_->setFocusPolicy(Qt::NoFocus); // the list's arrow keys do it
    disclosureButton_->move(Card::distance, top + 2);
    label_->setParent(this);
    connect(disclosureButton_, &Button::clicked, this, [this] {
        if (const auto toggle = toggleExpanded) toggle();
    });
}

void HYSourceRepositoryHeaderCellView::setSourceGroupItem(const Ref<HYSourceGroupItem>& item) {
    stopFollowing();
    item_ = item;
    setIsDropTarget(false);
    if (!item) return;
    follow(item, "name", [this] {
        label_->setText(item_->name());
        update();
    });
    follow(item, "isExpanded", [this] {
        disclosureButton_->setIcon(
            imageNamed(item_->isExpanded() ? "DisclosureTriangleDown" : "DisclosureTriangleRight"));
    });
}

void HYSourceRepositoryHeaderCellView::setIsDropTarget(bool isDropTarget) {
    if (std::exchange(isDropTarget_, isDropTarget) == isDropTarget) return;
    setTone(label_, isDropTarget ? Tone::Primary : Tone::Secondary);
    update();
}

void HYSourceRepositoryHeaderCellView::rename(const QString& name) {
    if (name.isEmpty()) return;
    item_->setName(name);
    NotificationCenter::shared().post(HYSourceRepositoryGroupNameDidChangeNotification, item_.get());
    NotificationCenter::shared().post(HYSourceRepositorySourceMenuesNeedsUpdateNotification);
    didRename();
}

void HYSourceRepositoryHeaderCellView::resizeEvent(QResizeEvent*) {
    label_->setGeometry(nameLeft, top + 1, width() - nameLeft - 2 * Card::distance, headHeight - 2);
}

void HYSourceRepositoryHeaderCellView::paintEvent(QPaintEvent*) {
    if (!item_) return;
    const HYTheme& theme = themeFor(this);
    QPainter painter(this);
    if (isDropTarget_ || isSelected())
        Card::draw(painter, rect().adjusted(Card::distance, top, -Card::distance, 0),
                   isDropTarget_ ? theme.selectionColor : theme.sourceRepositoryCellColorSelected);
    drawImage(painter, {folderLeft, top + 4, 14, 14},
              imageNamed(item_->isProvided() ? "ProvidedSourceGroupIcon" : "ManualSourceGroupIcon", {},
                         theme.secondaryTextColor));
}

} // namespace vela
