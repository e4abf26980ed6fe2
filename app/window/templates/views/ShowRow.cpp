#include "app/window/templates/views/ShowRow.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/menus/HYContextMenuFactory.h"
#include "app/base/uikit/controls/tables/HYTableView.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Images.h"

#include <QHBoxLayout>
#include <QPainter>
#include <QPainterPath>

namespace vela {

ShowRow::ShowRow(const QSize& pictureSize)
    : pictureSize_(pictureSize), row_(new QHBoxLayout(this)), lines_(new QVBoxLayout) {
    constexpr int gap = 16;
    setBackgroundRole(QPalette::Window); // else the lines change their role, and so their tone, in the list
    row_->setContentsMargins(margin + pictureSize.width() + gap, 4, margin, 4);
    row_->addLayout(lines_, 1);
    lines_->setSpacing(3);
    lines_->addStretch();
    lines_->addStretch();
}

void ShowRow::addLine(QWidget* line) {
    lines_->insertWidget(lines_->count() - 1, line);
}

void ShowRow::addSecondaryLine(QLabel* line) {
    setTone(line, Tone::Secondary);
    secondaryLines_ += line;
    addLine(line);
}

void ShowRow::addButton(QWidget* button) {
    row_->addWidget(button);
}

void ShowRow::setImage(const QIcon& image) {
    image_ = image;
    update();
}

void ShowRow::setSelected(bool isSelected) {
    isSelected_ = isSelected;
    for (QLabel* line : secondaryLines_) setTone(line, isSelected ? Tone::Primary : Tone::Secondary);
    update();
}

void ShowRow::paintEvent(QPaintEvent*) {
    const HYTheme& theme = themeFor(this);
    QPainter painter(this);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    if (isSelected_) painter.fillRect(rect(), theme.selectionColor);

    const QRectF well(QPoint(margin, (height() - pictureSize_.height()) / 2), pictureSize_);
    QPainterPath shape;
    shape.addRoundedRect(well, theme.cornerRadius, theme.cornerRadius);
    painter.fillPath(shape, theme.wellColor);
    if (image_.isNull()) return;
    QRectF place(QPointF(), imageSize(image_).scaled(well.size(), Qt::KeepAspectRatio));
    place.moveCenter(well.center());
    painter.setClipPath(shape);
    drawImage(painter, place, image_);
}

HYTableView* makeShowList(OutlineSource* source) {
    auto* list = new HYTableView;
    list->setFrameShape(QFrame::NoFrame);
    list->setAllowsMultipleSelection(false);
    list->setDrawsSelection(false);
    list->setAcceptDrops(false);
    list->viewport()->setAcceptDrops(false);
    list->viewport()->setAutoFillBackground(false);
    QObject::connect(list, &OutlineView::selectionChanged, list, [list] {
        const int selected = list->selectedRows().value(0, -1);
        for (int row = 0; row < list->rowCount(); ++row)
            if (auto* view = dynamic_cast<ShowRow*>(list->viewAt(row))) view->setSelected(row == selected);
    });
    list->setSource(source);
    return list;
}

std::unique_ptr<Menu> makeFileMenu(int actions, std::function<void(HYFileAction)> chosen) {
    std::unique_ptr<Menu> menu(HYContextMenuFactory::newFileAction(QStringList(actions), false));
    for (MenuItem* each : menu->items())
        each->setHandler([chosen](MenuItem& item) {
            Queue::main().async([chosen, action = HYFileAction(item.tag)] { chosen(action); });
        });
    return menu;
}

} // namespace vela
