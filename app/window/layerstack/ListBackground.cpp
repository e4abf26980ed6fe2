#include "ListBackground.h"

#include "app/base/shell/help/HYHelpButton.h"
#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"

#include <QAbstractScrollArea>
#include <QVBoxLayout>

namespace vela {

QWidget* addListBackground(QAbstractScrollArea& list, const QString& note, const QString& helpTopic) {
    QPalette colors = list.palette();
    for (const auto role : {QPalette::Base, QPalette::Window})
        colors.setColor(role, themeFor(&list).layerStackBackgroundColor);
    list.setPalette(colors);
    list.setAutoFillBackground(true);

    QWidget* view = emptyListNote(note, HYHelpButton::createWithHelpTopic(helpTopic));
    view->setObjectName("infoTextView");
    auto* column = new QVBoxLayout(list.viewport());
    column->setContentsMargins(0, 0, 0, 0);
    column->setSizeConstraint(QLayout::SetNoConstraint);
    column->addWidget(view);
    column->addStretch();
    return view;
}

} // namespace vela
