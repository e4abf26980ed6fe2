#include "HYLayerSetMemberCellView.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/window/layerstack/NameLabel.h"
#include "app/window/layerstack/ViewCommands.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/SegmentedControl.h"

namespace vela {

using ViewModel = HYLayerSetMemberCellViewModel;

HYLayerSetMemberCellView::HYLayerSetMemberCellView()
    : textField(new NameLabel(themeFont(Font::Text), this)),
      modeControl(new SegmentedControl(SegmentedControl::Tracking::SelectOne, this)),
      variantChooserPopupButton(new PopUpButton(this)) {
    const HYTheme& theme = themeFor(this);
    for (const char* title : {"Ignore", "Live", "Off", "Force Off"}) modeControl->addSegment(title);
    modeControl->setSelectedColor(ViewModel::NotInSet, theme.backgroundColor);
    modeControl->setSelectedColor(ViewModel::Live, theme.liveStateLiveColor);
    modeControl->setSelectedColor(ViewModel::Off, theme.liveStateLiveShutdownColor);
    modeControl->setSelectedColor(ViewModel::ForceOff, theme.muteColor());

    connect(modeControl, &SegmentedControl::pressed, this, [this](int segment) {
        viewModel_.setSelectedActionIndex(segment);
        nameUndoStep(viewModel_.layer->document(), "Change Action");
    });
    connect(variantChooserPopupButton, &QComboBox::activated, this, [this](int index) {
        viewModel_.setSelectedVariantIndex(index);
        nameUndoStep(viewModel_.layer->document(), "Change Live Variant");
    });
}

int HYLayerSetMemberCellView::heightFor(const ViewModel& viewModel) {
    return viewModel.showsVariantDropdown() ? 52 : 28;
}

void HYLayerSetMemberCellView::setViewModel(const ViewModel& viewModel) {
    viewModel_ = viewModel;
    const int action = viewModel.selectedActionIndex();
    textField->setText(viewModel.layer->name());
    textField->setOpacity(action == ViewModel::NotInSet ? 0.6 : 1);
    modeControl->selectExactlyThisSegment(action);
    for (int segment = ViewModel::Live; segment <= ViewModel::ForceOff; ++segment)
        modeControl->setDimmed(segment, action == ViewModel::NotInSet);

    variantChooserPopupButton->setVisible(viewModel.showsVariantDropdown());
    variantChooserPopupButton->clear();
    variantChooserPopupButton->addItem("Selected Variant");
    variantChooserPopupButton->addSeparatorItem();
    for (const auto& setting : viewModel.layer->settings()) variantChooserPopupButton->addItem(setting->name());
    variantChooserPopupButton->setCurrentIndex(viewModel.selectedVariantIndex());
}

void HYLayerSetMemberCellView::resizeEvent(QResizeEvent*) {
    constexpr int height = 22;
    const int controls = modeControl->sizeHint().width(), left = width() - Form::margin - controls;
    textField->setGeometry(Form::margin, 3, left - FormRow::gap - Form::margin, height);
    modeControl->setGeometry(left, 3, controls, height);
    variantChooserPopupButton->setGeometry(left, 27, controls, height);
}

} // namespace vela
