#pragma once

#include "app/window/columns/HYDocumentSplitViewController.h"

namespace vela {

class MonitorView;

// A column with a picture above and a list below, whose header is the divider. Until the user drags that, the picture
// is as high as the column's width lets it be.
class MonitorSplitViewController : public HYDocumentSplitViewController {
public:
    using HYDocumentSplitViewController::HYDocumentSplitViewController;

protected:
    // For `loadView`. The monitor lies within the upper pane, the grip within the lower one.
    QWidget* split(const Ref<ViewController>& upper, MonitorView* monitor, const Ref<ViewController>& lower,
                   QWidget* grip);
    QList<int> paneSizes() const override;
    void setPaneSizes(const QList<int>& sizes) override;

private:
    class Column;
    Column* column_ = nullptr;
};

} // namespace vela
