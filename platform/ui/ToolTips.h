#pragma once

#include <QRect>

class QHelpEvent;
class QString;
class QWidget;

namespace vela {

// The texts of tool tips come from anybody, and show what they say: none is taken for formatted text. Long ones are
// wrapped. A click reaches what lies below. Without a text the tip goes.
void showToolTip(const QPoint& globalPlace, const QString& text, QWidget& owner, const QRect& near = {},
                 int milliseconds = -1);

// Shows the tip that the widget itself, or its row or menu item there, was given. False without one.
bool showGivenToolTip(QWidget& widget, const QHelpEvent& event);

} // namespace vela
