#pragma once

#include "platform/ui/SplitView.h"

namespace vela {

// Views that meet without a line between them.
class HYSplitView : public SplitView {
public:
    explicit HYSplitView(Qt::Orientation orientation = Qt::Horizontal, QWidget* parent = nullptr)
        : SplitView(orientation, parent) {
        setDividerThickness(0);
    }
};

} // namespace vela
