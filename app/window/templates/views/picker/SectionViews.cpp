#include "app/window/templates/views/picker/SectionViews.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/window/templates/views/ShowRow.h"

#include <QPainter>
#include <QVBoxLayout>

namespace vela {

HYDocumentTemplateSectionHeaderView::HYDocumentTemplateSectionHeaderView(const QString& title) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(ShowRow::margin, 8, ShowRow::margin, 0);
    column->addWidget(new Label(title, Font::Header));
}

void HYDocumentTemplateSectionFooterView::paintEvent(QPaintEvent*) {
    const HYTheme& theme = themeFor(this);
    const QRectF box = QRectF(rect()).adjusted(ShowRow::margin + 0.5, 4.5, -ShowRow::margin - 0.5, -11.5);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(theme.borderColor, 1, Qt::DashLine));
    painter.drawRoundedRect(box, theme.cellCornerRadius, theme.cellCornerRadius);
    painter.setPen(textColor(Tone::Secondary));
    painter.setFont(themeFont(Font::Note));
    painter.drawText(box, Qt::AlignCenter, "Save a show as a template, or drop a template file here.");
}

} // namespace vela
