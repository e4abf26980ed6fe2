#include "app/window/editors/controls/HYParameterScrollView.h"

#include "app/base/uikit/controls/HYTheme.h"

namespace vela {

HYParameterScrollView::HYParameterScrollView(QWidget* parent) : QScrollArea(parent) {
    setFrameShape(QFrame::NoFrame);
    setWidgetResizable(true);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setFocusPolicy(Qt::NoFocus);
    QPalette colors = palette();
    colors.setColor(QPalette::Window, themeFor(this).previewViewBackgroundColor);
    setPalette(colors);
    setAutoFillBackground(true);
}

} // namespace vela
