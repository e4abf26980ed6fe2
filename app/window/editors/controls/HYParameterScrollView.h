#pragma once

#include <QScrollArea>

namespace vela {

// Holds a HYCompositionParameterView (`setWidget`): as wide as itself, and scrolled only up and down.
class HYParameterScrollView : public QScrollArea {
    Q_OBJECT
public:
    explicit HYParameterScrollView(QWidget* parent = nullptr);
};

} // namespace vela
