#include "app/kinds/devices/views/HYDeviceAudioSourceSettingsViewController.h"

#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/base/uikit/controls/panes/HYUserInfoViewController.h"
#include "app/core/show/Show.h"
#include "app/kinds/devices/DeviceTitles.h"
#include "app/kinds/devices/HYDeviceManager.h"
#include "app/kinds/devices/sources/HYDeviceAudioSource.h"
#include "app/kinds/devices/views/DeviceSoundSettingsViewController.h"
#include "app/window/mixer/HYAudioControl.h"
#include "app/window/sourcelist/settings/GainRow.h"
#include "platform/data/Bundle.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/Button.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Views.h"
#include "platform/ui/keyboard/KeyCodes.h"

namespace vela {

namespace {

const bool added = addView<HYDeviceAudioSource, HYDeviceAudioSourceSettingsViewController>();

constexpr int ndiSettingsTag = 1;

class DynamicsViewController : public ViewController {
public:
    explicit DynamicsViewController(const Ref<HYDeviceAudioSource>& source) : source_(source) {}

private:
    QWidget* loadView() override {
        QWidget* settings = source_->dynamicsSettingsView();
        return settings ? settings : new QWidget;
    }
    const Ref<HYDeviceAudioSource> source_;
};

// Long names don't widen the card.
PopUpButton* narrowMenu(const QString& action) {
    auto* menu = new PopUpButton;
    menu->setObjectName(action);
    menu->setAction(action);
    menu->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    menu->setMinimumWidth(40); // two of them stand in the narrowest card
    return menu;
}

Button* smallButton(const QString& image, const QString& action, const QString& toolTip) {
    Button* button = symbolButton(image, action, toolTip, FormRow::controlHeight);
    button->setObjectName(action);
    button->setBordered(true);
    return button;
}

} // namespace

HYDeviceAudioSourceSettingsViewController::HYDeviceAudioSourceSettingsViewController() {
    addAction("changeAudioDevice:", [this](const ActionSender& choice) {
        if (!openNDISettings(choice)) choose("audioDevice", fromVariant<Ref<HYDevice>>(choice.representedObject));
        updateView();
    });
    addAction("showAudioDeviceSettings:", [this](const ActionSender&) {
        const auto played = std::dynamic_pointer_cast<HYDeviceAudioSource>(source());
        if (played && played->audioDevice())
            togglePopup(make<SourceSoundSettingsViewController>(played), audio_.settings);
    });
    addAction("changeAudioInputChannel:", [this](const ActionSender& choice) {
        changeAudioInputChannel(choice.object == leftChannel_, choice.representedObject.toInt());
    });
    addAction("showEffectsSettings:", [this](const ActionSender&) { showEffectsSettings(); });
    addAction("sharedEffectInfoButtonClicked:", [this](const ActionSender&) { sharedEffectInfoButtonClicked(); });
}

QWidget* HYDeviceAudioSourceSettingsViewController::loadView() {
    Form form(this, Form::Style::SourceCard);
    addVideoRows(form);
    audio_ = addDeviceRow(form, "Audio:", "changeAudioDevice:", "showAudioDeviceSettings:");

    leftChannel_ = narrowMenu("changeAudioInputChannel:");
    leftChannel_->setToolTip("Left channel. With Alt held the right one follows.");
    rightChannel_ = narrowMenu("changeAudioInputChannel:");
    rightChannel_->setToolTip("Right channel. With Alt held the left one follows.");
    form.row("Input:").add(leftChannel_).add(rightChannel_).shownIf("hasAudio");

    const auto audible = source<AudibleSource>();
    addGainRow(form, audible).shownIf("hasAudio").control<HYAudioControl>()->setLevelSource([audible] {
        return atOwnGain(audible->levelMeterAverage());
    });

    effectsButton_ = smallButton("Gear", "showEffectsSettings:", "Dynamics settings");
    sharedInfoButton_ = smallButton("Info", "sharedEffectInfoButtonClicked:", {});
    form.check("Dynamics", "dynamicsUnitActive").add(effectsButton_).shownIf("hasAudio");
    sharedRow_ = &form.row().add(sharedInfoButton_).addUnit("Shared"); // the narrowest card holds no two buttons above
    return form.view();
}

HYDeviceAudioSourceSettingsViewController::DeviceRow
HYDeviceAudioSourceSettingsViewController::addDeviceRow(Form& form, const QString& label, const QString& changeAction,
                                                        const QString& settingsAction) {
    const DeviceRow row{narrowMenu(changeAction), smallButton("Gear", settingsAction, "Device settings")};
    form.row(label).add(row.menu).add(row.settings);
    return row;
}

void HYDeviceAudioSourceSettingsViewController::viewDidLoad() {
    HYSourceSettingsViewController::viewDidLoad();
    updateViewOnChange({"audioDevice", "audioDevice.inputChannels", "channelMap"});
    // The last tells that another source may have begun or ended to share the dynamics.
    for (const QString& name : {HYDeviceManagerDidAddDeviceNotification, HYDeviceManagerDidRemoveDeviceNotification,
                                HYDeviceAudioSourceDidChangeAudioDeviceNotification})
        observers_.push_back(NotificationCenter::shared().observe(this, name, nullptr, [this](Notification&) {
            if (isViewLoaded()) updateView();
        }));
}

Ref<HYDevice> HYDeviceAudioSourceSettingsViewController::deviceForKey(const QString& key) const {
    return fromVariant<Ref<HYDevice>>(source()->valueForKey(key)).value_or(nullptr);
}

void HYDeviceAudioSourceSettingsViewController::updateView() {
    if (!source()) return;
    fillMenu(audio_, HYDeviceManager::sharedDeviceManager().audioDevices(), deviceForKey("audioDevice"),
             "No Audio Device");
    updateSelectedAudioDeviceParameterViews();

    const auto played = std::dynamic_pointer_cast<HYDeviceAudioSource>(source());
    effectsButton_->setEnabled(played && played->subgraph());
    const QString sharing = source<AudibleSource>()->sharesResourcesWithOtherSourcesTooltip();
    sharedInfoButton_->setToolTip(sharing);
    sharedRow_->setVisible(!sharing.isEmpty());
}

// ---- Devices

void HYDeviceAudioSourceSettingsViewController::choose(const QString& key, const std::optional<Ref<HYDevice>>& device) {
    const auto chosen = device.value_or(nullptr);
    if (!source()->setValueForKey(key + "Choice", choiceOf(chosen)))
        source()->setValueForKey(key, toVariant(chosen)); // of a fake camera
}

void HYDeviceAudioSourceSettingsViewController::fillMenu(const DeviceRow& row, QList<Ref<HYDevice>> devices,
                                                         const Ref<HYDevice>& selected, const QString& noDeviceText) {
    PopUpButton& menu = *row.menu;
    menu.clear();
    menu.addItem(Bundle::main().localizedString(noDeviceText));
    std::ranges::stable_sort(devices, {}, [](const auto& device) { return device->name(); });
    for (const bool areFeeds : {false, true}) {
        menu.addSeparatorItem();
        for (const auto& device : std::as_const(devices)) {
            if ((device->modelIdentifier() == NDIModelIdentifier) != areFeeds) continue;
            const int index = menu.count();
            menu.addItem(titleOfDevice(device), toVariant(device));
            menu.setItemData(index, HYDeviceManager::sharedDeviceManager().uniqueNameForDevice(device),
                             Qt::ToolTipRole);
            menu.setItemEnabled(index, device->connected);
            if (device == selected) menu.setCurrentIndex(index);
        }
    }
    menu.addItem(Bundle::main().localizedString("NDI® Receive Settings..."), {}, ndiSettingsTag);
    row.settings->setEnabled(selected && selected->connected());
    if (popoverButton_ == row.settings && !row.settings->isEnabled()) closeCurrentPopover(); // of a device that is gone
}

bool HYDeviceAudioSourceSettingsViewController::openNDISettings(const ActionSender& choice) {
    if (choice.tag != ndiSettingsTag) return false;
    Actions::send("showNDISettings:", {.object = view()});
    return true;
}

// ---- Channels

void HYDeviceAudioSourceSettingsViewController::updateSelectedAudioDeviceParameterViews() {
    const auto device = deviceForKey("audioDevice");
    const QStringList titles = device ? device->inputChannels() : QStringList();
    const auto chosen = fromVariant<QList<int>>(source()->valueForKey("channelMap")).value_or(QList<int>());
    const QList<int> played = device ? device->validateChannelMap(chosen) : chosen;
    int side = 0;
    for (PopUpButton* menu : {leftChannel_, rightChannel_}) {
        menu->clear();
        for (const QString& title : titles) menu->addItem(title, menu->count());
        const int channel = played.value(side++);
        if (!titles.isEmpty() && channel >= titles.size()) // the device has not told of it yet
            menu->addItem(QStringLiteral("Ch. %1").arg(channel + 1), channel);
        menu->selectItemWithRepresentedObject(channel);
        menu->setEnabled(!titles.isEmpty());
    }
}

void HYDeviceAudioSourceSettingsViewController::changeAudioInputChannel(bool isLeft, int channel) {
    QVariantList map = source()->valueForKey("channelMap").toList();
    map.resize(2);
    map[isLeft ? 0 : 1] = channel;
    if (KeyCodes::currentModifierFlags() & KeyCodes::Option)
        map[isLeft ? 1 : 0] = isLeft ? std::min(channel + 1, rightChannel_->count() - 1) : std::max(channel - 1, 0);
    source()->setValueForKey("channelMap", map);
}

// ---- Popovers

void HYDeviceAudioSourceSettingsViewController::togglePopup(const Ref<ViewController>& content, QWidget* button) {
    if (!content || (popoverButton_ == button && closeCurrentPopover())) return;
    presentPopup(content, button);
    popoverButton_ = button;
}

void HYDeviceAudioSourceSettingsViewController::popoverWillClose() {
    const auto played = std::dynamic_pointer_cast<HYDeviceAudioSource>(source());
    if (std::exchange(popoverButton_, nullptr) == effectsButton_ && played) played->takeOverDynamicsParameters();
}

void HYDeviceAudioSourceSettingsViewController::showSettingsOfCamera(const Ref<HYDevice>& device, QWidget* button) {
    if (device) togglePopup(settingsOfDevice(device, source()->show(), MediaType::Video), button);
}

void HYDeviceAudioSourceSettingsViewController::showEffectsSettings() {
    if (const auto played = std::dynamic_pointer_cast<HYDeviceAudioSource>(source()))
        togglePopup(make<DynamicsViewController>(played), effectsButton_);
}

void HYDeviceAudioSourceSettingsViewController::sharedEffectInfoButtonClicked() {
    const auto information = make<HYUserInfoViewController>();
    information->labelString = source<AudibleSource>()->sharesResourcesWithOtherSourcesTooltip();
    togglePopup(information, sharedInfoButton_);
}

} // namespace vela
