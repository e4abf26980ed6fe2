#pragma once

#include "platform/threads/Queue.h"

#include <QScrollArea>

namespace vela {

// Holds a HYCompositionParameterView (`setWidget`): as wide as itself, and scrolled only up and down.
class HYParameterScrollView : public QScrollArea {
    Q_OBJECT
public:
    explicit HYParameterScrollView(QWidget* parent = nullptr);
    // Takes the keyboard from a field that goes while the user types, since the next letters would be hot keys. After a
    // pause it goes to the layer stack.
    void holdTyping();

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void focusOutEvent(QFocusEvent*) override { endOfTyping_ = {}; }

private:
    void awaitEndOfTyping();

    Timer endOfTyping_;
};

} // namespace vela
