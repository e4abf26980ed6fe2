#include "app/base/uikit/controls/kit/WarningRow.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Card.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "platform/ui/Button.h"
#include "platform/ui/Images.h"
#include "platform/ui/Labels.h"
#include "platform/ui/MeantClicks.h"

#include <QHBoxLayout>
#include <QPainter>

namespace vela {

WarningRow::WarningRow(QWidget* parent)
    : QWidget(parent),
      row_(new QHBoxLayout(this)),
      message_(wrappingLabel({}, Font::Text, Tone::Primary)),
      recovery_(wrappingLabel()),
      cross_(symbolButton("xmark.circle.fill", {}, "Acknowledge")) {
    row_->setContentsMargins(32, 4, 5, 4);
    row_->setSpacing(4);
    auto* texts = new QVBoxLayout;
    texts->setContentsMargins(0, 4, 0, 3);
    texts->setSpacing(1);
    texts->addWidget(message_);
    texts->addWidget(recovery_);
    row_->addLayout(texts, 1);
    row_->addWidget(cross_, 0, Qt::AlignTop);
    message_->setObjectName("message");
    recovery_->setObjectName("recovery");
    cross_->setObjectName("acknowledge");
    cross_->hide();
    takeDoubleClicksAsOne(*cross_); // the next warning comes to its place
    connect(cross_, &Button::clicked, this, &WarningRow::acknowledged);
    hide();
}

void WarningRow::setMessage(Kind kind, const QString& message, const QString& recovery) {
    kind_ = kind;
    message_->setText(breakable(message));
    recovery_->setText(breakable(recovery));
    recovery_->setVisible(!recovery.isEmpty());
    if (message.isEmpty())
        hide();
    else if (parentWidget())
        show();
    else // it comes with the view that takes it, and is no window meanwhile
        setAttribute(Qt::WA_WState_ExplicitShowHide, false);
    update();
}

void WarningRow::setCanBeAcknowledged(bool can) {
    cross_->setVisible(can);
}

void WarningRow::addWidget(QWidget* widget) {
    row_->insertWidget(row_->count() - 1, widget, 0, Qt::AlignTop);
}

void WarningRow::paintEvent(QPaintEvent*) {
    const HYTheme& theme = themeFor(this);
    const bool isError = kind_ == Kind::Error;
    QPainter painter(this);
    Card::fillPart(painter, *this, isError ? theme.errorRowColor : theme.warningRowColor);
    drawImage(painter, {10, 8, 14, 14},
              imageNamed("Warning", {}, isError ? theme.liveStateLiveColor : theme.liveStateLiveStartUpColor));
}

} // namespace vela
