#include "app/window/editors/controls/HYParameterScrollView.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "platform/ui/Actions.h"

#include <QKeyEvent>

namespace vela {

HYParameterScrollView::HYParameterScrollView(QWidget* parent) : QScrollArea(parent) {
    setFrameShape(QFrame::NoFrame);
    setWidgetResizable(true);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setFocusPolicy(Qt::NoFocus);
    setAttribute(Qt::WA_InputMethodEnabled); // it stands in for a field
    QPalette colors = palette();
    colors.setColor(QPalette::Window, themeFor(this).previewViewBackgroundColor);
    setPalette(colors);
    setAutoFillBackground(true);
}

void HYParameterScrollView::holdTyping() {
    setFocus();
    awaitEndOfTyping();
}

void HYParameterScrollView::awaitEndOfTyping() {
    endOfTyping_ = Timer::once(Queue::main(), Seconds(1.5), [this] { Actions::send("focusLayerStack:", {this}); });
}

void HYParameterScrollView::keyPressEvent(QKeyEvent* event) {
    if (!hasFocus()) return QScrollArea::keyPressEvent(event); // left over by an editor
    awaitEndOfTyping();
    event->accept();
}

} // namespace vela
