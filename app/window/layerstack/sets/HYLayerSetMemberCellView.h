#pragma once

#include "HYLayerSetMemberCellViewModel.h"

#include <QWidget>

namespace vela {

class NameLabel;
class PopUpButton;
class SegmentedControl;

// The row of one layer in the editor of a set: what a recall does to it, and with which variant it goes live.
class HYLayerSetMemberCellView : public QWidget {
public:
    HYLayerSetMemberCellView();

    static int heightFor(const HYLayerSetMemberCellViewModel& viewModel);
    // Again after each change: it does not follow by itself.
    void setViewModel(const HYLayerSetMemberCellViewModel& viewModel);

    NameLabel* const textField;
    SegmentedControl* const modeControl;
    PopUpButton* const variantChooserPopupButton;

protected:
    void resizeEvent(QResizeEvent*) override;

private:
    HYLayerSetMemberCellViewModel viewModel_;
};

} // namespace vela
