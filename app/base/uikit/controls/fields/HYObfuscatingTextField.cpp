#include "app/base/uikit/controls/fields/HYObfuscatingTextField.h"

#include "platform/data/UserDefaults.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Images.h"

#include <QAction>
#include <QPainter>
#include <QPointer>
#include <QStyle>
#include <QStyleOptionFrame>

namespace vela {

HYObfuscatingTextField::HYObfuscatingTextField(QWidget* parent) : TextField(parent), toggle_(new QAction(this)) {
    connect(toggle_, &QAction::triggered, this, &HYObfuscatingTextField::toggleVisibility);
    token_ = UserDefaults::standard().observe(HYObfuscateSensitiveData, New | Initial,
                                              [self = QPointer<HYObfuscatingTextField>(this)](const Change&) {
                                                  dispatch_async_to_main_if_needed([self] {
                                                      if (self) self->updateVisibility();
                                                  });
                                              });
}

void HYObfuscatingTextField::toggleVisibility() {
    isTextVisible_ = !isTextVisible_;
    updateVisibility();
}

void HYObfuscatingTextField::updateVisibility() {
    isObfuscating_ = UserDefaults::standard().boolValue(HYObfuscateSensitiveData);
    if (isObfuscating_)
        addAction(toggle_, TrailingPosition);
    else
        removeAction(toggle_);
    toggle_->setIcon(imageNamed(isTextVisible_ ? "eye" : "eye.slash"));
    toggle_->setToolTip(isTextVisible_ ? tr("Hide Data") : tr("Show Data"));
    // What is hidden can't be copied out either.
    setEchoMode(isObfuscating_ && !isTextVisible_ ? Password : Normal);
    update();
}

void HYObfuscatingTextField::paintEvent(QPaintEvent* event) {
    // While it is edited, one dot for each letter and the cursor show what the keys do.
    if (!isObfuscating_ || isTextVisible_ || hasFocus()) return TextField::paintEvent(event);
    QPainter painter(this);
    QStyleOptionFrame option;
    initStyleOption(&option);
    style()->drawPrimitive(QStyle::PE_PanelLineEdit, &option, &painter, this);
    painter.setPen(Qt::white);
    const QRect place = style()->subElementRect(QStyle::SE_LineEditContents, &option, this).adjusted(2, 0, 0, 0);
    painter.drawText(place, Qt::AlignVCenter | Qt::AlignLeft, QString(10, QChar(0x2022)));
}

} // namespace vela
