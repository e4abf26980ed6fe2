#pragma once

#include "platform/ui/SplitView.h"

namespace vela {

// Views that meet without a line between them. Nobody uses it yet.
class HYSplitView : public SplitView {
public:
    explicit HYSplitView(Qt::Orientation orientation = Qt::Horizontal, QWidget* parent = nullptr)
        : SplitView(orientation, parent) {
        setHandleWidth(0);
    }
};

} // namespace vela
