#include "app/window/sourcelist/panel/HYSourceRepositoryFilterCellView.h"

#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "platform/ui/Button.h"
#include "platform/ui/Images.h"
#include "platform/ui/MeantClicks.h"

namespace vela {

namespace {
constexpr int buttonSide = 16, signSide = 12, titleLeft = signSide + 3;
}

HYSourceRepositoryFilterCellView::HYSourceRepositoryFilterCellView(QWidget* parent)
    : HYMouseTrackingCellView(parent),
      settingsButton(symbolButton("Gear", {}, "Configure the filter", buttonSide)),
      removeButton(symbolButton("Minus", {}, "Remove the filter", buttonSide)),
      title_(new Label({}, Font::Note, Tone::Secondary)) {
    title_->setParent(this);
    settingsButton->setObjectName("settingsButton");
    removeButton->setObjectName("removeButton");
    takeDoubleClicksAsOne(*removeButton); // the next filter comes to its place
    for (Button* button : {settingsButton, removeButton}) {
        button->setParent(this);
        button->installEventFilter(this);
    }
}

void HYSourceRepositoryFilterCellView::setTitle(const QString& title) {
    title_->setText(title);
}

// The buttons are never hidden, only blank: Tab could not reach them.
void HYSourceRepositoryFilterCellView::layOut() {
    const bool showsButtons = mouseInside() || settingsButton->hasFocus() || removeButton->hasFocus();
    int right = width();
    for (Button* button : {removeButton, settingsButton}) {
        right -= buttonSide;
        button->move(right, (height() - buttonSide) / 2);
        button->setIconSize(showsButtons ? QSize(signSide, signSide) : QSize(0, 0));
    }
    title_->setGeometry(titleLeft, 0, (showsButtons ? right : width()) - titleLeft, height());
}

bool HYSourceRepositoryFilterCellView::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::FocusIn || event->type() == QEvent::FocusOut) layOut();
    return false;
}

void HYSourceRepositoryFilterCellView::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    drawImage(painter, {0, (height() - signSide + 1) / 2.0, signSide, signSide},
              imageNamed("FxButton", {}, textColor(Tone::Secondary)));
}

} // namespace vela
