/*
 * Gives preference panes a common look: forms with the same margins and right-aligned labels, and
 * smaller, paler explanations.
 */
#include "launch/preferences/PaneForm.h"

#include <QFormLayout>
#include <QLabel>

namespace vela {

QFormLayout* makePaneForm(QWidget* view) {
    auto* form = new QFormLayout(view);
    form->setContentsMargins(32, 24, 32, 24);
    form->setHorizontalSpacing(12);
    form->setVerticalSpacing(10);
    form->setLabelAlignment(Qt::AlignRight | Qt::AlignVCenter);
    form->setFormAlignment(Qt::AlignHCenter | Qt::AlignTop);
    return form;
}

QLabel* makeExplanation(const QString& text) {
    auto* label = new QLabel(text);
    QFont small = label->font();
    // Relative to the default font, so 10 points become 8.5.
    small.setPointSizeF(small.pointSizeF() * 0.85);
    label->setFont(small);
    label->setWordWrap(true);
    label->setFixedWidth(340);
    // A role instead of a fixed colour, so the text follows the palette.
    label->setForegroundRole(QPalette::PlaceholderText);
    return label;
}

} // namespace vela
