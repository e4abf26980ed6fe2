#include "app/base/uikit/controls/panes/HYHeightCollapsibleViewController.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/outputs/AudioOutput.h"
#include "app/core/audio/outputs/EngineOutputs.h"
#include "app/core/outputs/kinds/HYAudioOutputDestination.h"
#include "app/window/outputlist/OutputForm.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

class HYAudioOutputSettingsViewController : public HYHeightCollapsibleViewController {
public:
    explicit HYAudioOutputSettingsViewController(const Ref<HYAudioOutputDestinationSettings>& settings)
        : settings_(settings) {
        addAction("changeDevice:",
                  [this](const ActionSender& sender) { changeDevice(sender.representedObject.toString()); });
        addAction("changeChannels:", [this](const ActionSender&) { changeChannels(); });
    }

private:
    QWidget* loadView() override {
        Form form(this);
        FormRow& deviceRow = form.row("Device:", device_ = popUp("deviceUID", "changeDevice:"));
        form.row("Left channel:", left_ = popUp("leftChannel", "changeChannels:"));
        form.row("Right channel:", right_ = popUp("rightChannel", "changeChannels:"));
        form.slider("Volume:", "volume", 0, 1);
        for (const char* key : {"deviceUID", "outputDevice", "leftChannel", "rightChannel"})
            deviceRow.follow(key, [this](const QVariant&) { updateMenus(); });
        form.gap();
        addAudioChooser(form, *settings_);
        addShowOptions(form);
        form.help(helpButton("HYHTAudioAuxSettings"));
        return form.view();
    }

    void viewDidLoad() override {
        for (const QString& name :
             {HYAudioAddedOutputDeviceNotification, HYAudioRemovedOutputDeviceNotification,
              HYAudioFoundOutputDevicesNotification, HYAudioOutputDeviceConfigurationChangedNotification})
            tokens_.push_back(NotificationCenter::shared().observe(this, name, nullptr, [this](Notification&) {
                if (isViewLoaded()) updateMenus();
            }));
    }

    PopUpButton* popUp(const QString& name, const QString& action) {
        auto* button = new PopUpButton;
        button->setObjectName(name);
        button->setAction(action, this);
        return button;
    }

    void updateMenus() {
        const auto chosen = settings_->outputDevice();
        const QString uid = settings_->deviceUID;
        device_->clear();
        device_->addItem("Default Device", QString(""));
        if (const auto engine = settings_->context()->audioEngine())
            for (const auto& device : engine->outputs()->availableOutputDevices())
                device_->addItem(device->displayName(), device->deviceUID());
        if (!device_->selectItemWithRepresentedObject(uid)) {
            device_->addItem(chosen ? chosen->displayName() : uid, uid);
            device_->setCurrentIndex(device_->count() - 1);
        }

        const QStringList channels = chosen ? chosen->outputChannels() : QStringList();
        const QList<int> map = settings_->channelMap();
        for (const auto& [side, channel] : {std::pair(left_, map.value(0)), std::pair(right_, map.value(1))}) {
            side->clear();
            side->addItems(channels);
            side->setCurrentIndex(channel);
            side->setEnabled(!channels.isEmpty());
        }
    }

    // The channels of one device mean nothing on another.
    void changeDevice(const QString& uid) {
        if (uid == settings_->deviceUID()) return;
        if (settings_->leftChannel() >= 0) settings_->leftChannel = -1;
        if (settings_->rightChannel() >= 0) settings_->rightChannel = -1;
        settings_->deviceUID = uid;
    }

    // Left and right may be the same channel: then the mix is heard there in mono.
    void changeChannels() {
        Notices notices;
        settings_->leftChannel.set(left_->currentIndex(), notices);
        settings_->rightChannel.set(right_->currentIndex(), notices);
        notices.deliver();
    }

    const Ref<HYAudioOutputDestinationSettings> settings_;
    PopUpButton *device_ = nullptr, *left_ = nullptr, *right_ = nullptr;
    std::vector<Token> tokens_;
};

const bool added = addView<HYAudioOutputDestinationSettings, HYAudioOutputSettingsViewController>();

} // namespace

} // namespace vela
