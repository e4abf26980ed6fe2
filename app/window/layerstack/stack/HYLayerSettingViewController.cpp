#include "HYLayerSettingViewController.h"

#include "DeleteWithQuestion.h"
#include "HYLayerEntryBackgroundView.h"
#include "app/base/uikit/controls/buttons/HYThemeLiveStateButton.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/show/RemoteAddresses.h"
#include "app/core/show/Show.h"
#include "app/window/layerstack/NameLabel.h"
#include "app/window/layerstack/ViewCommands.h"

namespace vela {

using Self = HYLayerSettingViewController;
using Background = HYLayerEntryBackgroundView;

QWidget* HYLayerSettingViewController::loadView() {
    backgroundView_ = new Background(Background::VariantRow);
    backgroundView_->onResize = whileAlive(this, &Self::layOut);
    backgroundView_->contextMenu = [this] { return newMenu(); };

    settingNameTextField = new NameLabel(themeFont(Font::Text), backgroundView_);
    settingNameTextField->onRename = [variant = setting](const QString& name) { variant->setName(name); };
    settingNameTextField->onEndByKey = wantsSelection_;

    liveView = new HYThemeLiveButton({}, backgroundView_);
    liveView->setAccessibleDescription("This button will toggle the live state of the layers variant.");
    liveView->setObjectName(
        QStringLiteral("Layer Variant Live Button '%1' - %2").arg(setting->name(), setting->identifier()));
    QObject::connect(liveView, &Button::clicked, whileAlive(this, &Self::smallLiveButtonAction));

    for (const char* key : {"name", "isLiveSetting", "isEditSetting", "layer.liveState"})
        tokens_.push_back(observeOnMain(*setting, key, whileAlive(this, &Self::validateButtons)));
    validateButtons();
    return backgroundView_;
}

void HYLayerSettingViewController::layOut() {
    const int live = backgroundView_->liveLeft();
    settingNameTextField->setGeometry(Background::nameLeft, 0, live - 8 - Background::nameLeft,
                                      Background::variantHeight);
    liveView->setGeometry(live, 2, Background::liveWidth, 18);
}

void HYLayerSettingViewController::validateButtons() {
    const auto layer = setting->layer();
    if (!layer) return;
    const bool isEdited = setting->isEditSetting();
    liveView->setLiveState(int(setting->isLiveSetting() ? layer->liveState() : HYLiveState::Off));
    backgroundView_->setSelected(isEdited);
    settingNameTextField->setFont(isEdited ? themeFont(Font::Header) : themeFont(Font::Text));
    settingNameTextField->setText(setting->name());
    liveView->setAccessibleName(setting->name() + ", Layer Variant Live Button");
}

void HYLayerSettingViewController::smallLiveButtonAction() {
    const bool selects = !setting->isLiveSetting() && !setting->isEditSetting();
    setting->toggleActiveState(liveView->pressedAt());
    if (selects) wantsSelection_();
}

void HYLayerSettingViewController::editSettingName() {
    view();
    settingNameTextField->beginEditing();
}

Menu* HYLayerSettingViewController::newMenu() {
    const auto layer = setting->layer();
    const auto show = layer ? layer->document() : nullptr;
    if (!show) return nullptr;
    Menu* menu = newContextMenu(view());
    addCommand(*menu, "Rename Variant", whileAlive(this, &Self::editSettingName));
    addCommand(*menu, "Duplicate Variant",
               whileAlive(layer.get(), [variant = setting](auto& of) { of.addLayerSetting(variant); }));
    addCommand(*menu, "Delete Variant",
               whileAlive(layer.get(), [variant = setting](auto& of) { deleteWithQuestion(of, {variant}); }),
               layer->canRemoveEditSetting());
    menu->addSeparator();
    addAttributeCommands(*menu, setting);
    menu->addSeparator();
    addCopyCommand(*menu, "Copy API Endpoint",
                   apiEndpointForLayerVariant(show->identifier(), layer->identifier(), setting->identifier()));
    backgroundView_->setHighlighted(true);
    QObject::connect(menu, &QMenu::aboutToHide, backgroundView_,
                     [row = backgroundView_] { row->setHighlighted(false); });
    return menu;
}

} // namespace vela
