#include "app/base/uikit/controls/panes/HYHeightCollapsibleViewController.h"
#include "app/kinds/writers/playout/HYPlayoutSettings.h"
#include "app/window/outputlist/OutputForm.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Views.h"
#include "platform/vendors/decklink/DeckLinkDeviceBrowser.h"

namespace vela {

namespace {

// The smaller first, then the interlaced, then the slower, then by name.
QList<FormatRef> inMenuOrder(QList<FormatRef> formats) {
    std::ranges::stable_sort(formats, {}, [](const FormatRef& format) {
        return std::tuple(format->dimensions.width(), format->dimensions.height(),
                          -format->extensions.value("FieldCount").toInt(),
                          -deckLinkFrameRate(*format).value_or(MediaTime::zero()).seconds(), formatName(format));
    });
    return formats;
}

class HYPlayoutSettingsViewController : public HYHeightCollapsibleViewController {
public:
    explicit HYPlayoutSettingsViewController(const Ref<HYPlayoutSettings>& settings) : settings_(settings) {
        addAction("selectDevice:", [this](const ActionSender& choice) {
            selectDevice(fromVariant<HYPlayoutSettings::Device>(choice.representedObject).value_or(nullptr));
        });
        const auto writes = [this](const char* action, const char* key) {
            addAction(action, [this, key](const ActionSender& choice) {
                settings_->setValueForKey(key, choice.representedObject);
            });
        };
        writes("selectVideoFormatDescription:", "videoFormatDescription");
        writes("selectAudioFormatDescription:", "audioFormatDescription");
        addAction("selectKeyingMode:", [this](const ActionSender& choice) {
            if (const auto card = settings_->deckLinkDevice()) // a camera on its input stays there
                settings_->videoInputConnection = card->captureSettings().videoConnection;
            settings_->keyingMode = choice.representedObject.toString();
        });
        addAction("selectVideoInputConnection:", [this](const ActionSender& choice) {
            settings_->videoInputConnection = choice.representedObject.toString();
            settings_->syncVideoConnectionInput();
        });
    }

private:
    QWidget* loadView() override {
        Form form(this);
        FormRow& deviceRow = form.row("Device:", device_ = popUp("selectDevice:"));
        if (const QString reason = DeckLinkDriver::unavailableReason(); !reason.isEmpty()) deviceRow.note(reason);
        form.gap();
        addVideoChooser(form, *settings_);
        form.row("Video format:", videoFormat_ = popUp("selectVideoFormatDescription:"));
        form.choice("Scaling:", "videoScalingMode", {"None", "Aspect Fit", "Aspect Fill"});
        form.row("Keying:", keyingMode_ = popUp("selectKeyingMode:"));
        form.row("Video input:", videoInput_ = popUp("selectVideoInputConnection:")).shownIf("isKeyingInternally");
        form.gap();
        addAudioChooser(form, *settings_);
        form.row("Audio format:", audioFormat_ = popUp("selectAudioFormatDescription:"));
        addShowOptions(form);
        form.help(helpButton("HYHTPlaybackSettings"));
        for (const char* key :
             {"device", "videoFormatDescription", "videoInputConnection", "audioFormatDescription", "keyingMode"})
            deviceRow.follow(key, [this](const QVariant&) { updateMenus(); });
        return form.view();
    }

    void viewDidLoad() override {
        const auto update = [this](Notification&) {
            if (isViewLoaded()) updateMenus();
        };
        for (const QString& name :
             {DeckLinkDeviceBrowserDidAddDeviceNotification, DeckLinkDeviceBrowserDidRemoveDeviceNotification})
            tokens_.push_back(NotificationCenter::shared().observe(
                this, name, &DeckLinkDeviceBrowser::sharedRecordBrowser(), update, Queue::main()));
    }

    PopUpButton* popUp(const QString& action) {
        auto* button = new PopUpButton;
        button->setObjectName(action);
        button->setAction(action, this);
        return button;
    }

    // What the card has of the choices so far stays; for the rest it is as it was used last, or gives its first.
    void selectDevice(const HYPlayoutSettings::Device& device) {
        settings_->device = device;
        const auto connected = settings_->deckLinkDevice();
        if (!connected) return;
        const DeckLinkCard& card = connected->card;
        const auto own = [](const QList<FormatRef>& offered, const FormatRef& chosen, const FormatRef& otherwise) {
            const auto found =
                std::ranges::find_if(offered, [&](const auto& each) { return chosen && *each == *chosen; });
            return found != offered.end() ? *found : otherwise;
        };
        const auto pictures = inMenuOrder(card.playbackVideoFormatDescriptions);
        const DeckLinkPlaybackSettings active = connected->playbackSettings();
        settings_->videoFormatDescription = own(pictures, settings_->videoFormatDescription,
                                                active.videoFormat ? active.videoFormat : pictures.value(0));
        settings_->audioFormatDescription =
            own(card.playbackAudioFormatDescriptions, settings_->audioFormatDescription, active.audioFormat);
        if (!card.playbackKeyingModes.contains(settings_->keyingMode()))
            settings_->keyingMode = card.playbackKeyingModes.value(0);
        settings_->syncVideoConnectionInput();
    }

    void updateMenus() {
        updateDevices();
        updateFormatDescriptionsAndKeyingModes();
    }

    void updateDevices() {
        const auto chosen = settings_->device();
        const auto cards = DeckLinkDeviceBrowser::sharedRecordBrowser().connectedDevices();
        device_->clear();
        device_->addItem("None");
        if (!cards.isEmpty()) device_->addSeparatorItem();
        for (const auto& card : cards) {
            device_->addItem(card->displayName, toVariant(card));
            if (card == chosen) device_->setCurrentIndex(device_->count() - 1);
        }
        if (!chosen || settings_->ready()) return;
        device_->addItem(chosen->displayName, toVariant(chosen));
        device_->setItemEnabled(device_->count() - 1, false);
        device_->setCurrentIndex(device_->count() - 1);
    }

    void updateFormatDescriptionsAndKeyingModes() {
        PopUpButton* const menus[] = {videoFormat_, audioFormat_, videoInput_, keyingMode_};
        const auto connected = settings_->deckLinkDevice();
        if (connected || !settings_->device()) // those of a card that is away stay
            for (PopUpButton* menu : menus) menu->clear();
        if (connected) fillMenus(connected->card);
        for (PopUpButton* menu : menus) menu->setEnabled(connected && menu->count() > 0);
    }

    void fillMenus(const DeckLinkCard& card) {
        for (const auto& format : inMenuOrder(card.playbackVideoFormatDescriptions))
            videoFormat_->addItem(formatName(format), toVariant(format));
        if (!card.playbackAudioFormatDescriptions.isEmpty()) audioFormat_->addItem("None");
        for (const auto& format : card.playbackAudioFormatDescriptions)
            audioFormat_->addItem(formatName(format), toVariant(format));
        for (const QString& connection : card.captureVideoConnections) videoInput_->addItem(connection, connection);
        for (const QString& mode : card.playbackKeyingModes) keyingMode_->addItem(mode, mode);

        videoFormat_->setCurrentIndex(videoFormat_->findText(formatName(settings_->videoFormatDescription)));
        audioFormat_->setCurrentText(formatName(settings_->audioFormatDescription));
        videoInput_->setCurrentText(settings_->videoInputConnection);
        keyingMode_->setCurrentText(settings_->keyingMode);
    }

    const Ref<HYPlayoutSettings> settings_;
    PopUpButton *device_ = nullptr, *videoFormat_ = nullptr, *audioFormat_ = nullptr;
    PopUpButton *videoInput_ = nullptr, *keyingMode_ = nullptr;
    std::vector<Token> tokens_;
};

const bool added = addView<HYPlayoutSettings, HYPlayoutSettingsViewController>();

} // namespace

} // namespace vela
