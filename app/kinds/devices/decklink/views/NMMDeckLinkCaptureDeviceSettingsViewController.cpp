#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/devices/decklink/NMMDeckLinkCaptureDevice.h"
#include "platform/threads/Log.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

// The connection and the format of a card's pictures, or of its sound.
template <MediaType type> class NMMDeckLinkCaptureDeviceSettingsViewController : public ViewController {
public:
    explicit NMMDeckLinkCaptureDeviceSettingsViewController(const Ref<NMMDeckLinkCaptureDevice>& input)
        : input_(input), card_(*input->device) {
        addAction(connectionAction, [this](const ActionSender& choice) {
            const QString connection = choice.representedObject.toString();
            didChange(isVideo ? card_.setCaptureActiveVideoConnection(connection)
                              : card_.setCaptureActiveAudioConnection(connection),
                      isVideo ? "videoConnection" : "audioConnection");
        });
        addAction(formatAction, [this](const ActionSender& choice) {
            const auto format = choice.representedObject.value<FormatRef>();
            didChange(isVideo ? input_->changeVideoFormat(format) : input_->changeAudioFormat(format),
                      isVideo ? "videoFormatIdentifier" : "audioFormatIdentifier");
        });
    }

private:
    static constexpr bool isVideo = type == MediaType::Video;
    static constexpr const char* connectionAction = isVideo ? "changeVideoConnection:" : "changeAudioConnection:";
    static constexpr const char* formatAction = isVideo ? "changeVideoFormat:" : "changeAudioFormat:";

    QWidget* loadView() override {
        Form form(this);
        form.row("Connection:", connectionView_ = popUp(connectionAction));
        form.row("Format:", formatView_ = popUp(formatAction)).setMinimumWidth(340);

        const DeckLinkCard& offers = card_.card;
        for (const QString& name : isVideo ? offers.captureVideoConnections : offers.captureAudioConnections)
            connectionView_->addItem(name, name);
        for (const auto& format :
             isVideo ? offers.captureVideoFormatDescriptions : offers.captureAudioFormatDescriptions)
            formatView_->addItem(formatName(format), toVariant(format));
        selectWhatIsActive();
        return form.view();
    }

    PopUpButton* popUp(const QString& action) {
        auto* button = new PopUpButton;
        button->setObjectName(action);
        button->setAction(action, this);
        return button;
    }

    void selectWhatIsActive() {
        const DeckLinkCaptureSettings active = card_.captureSettings();
        connectionView_->setCurrentText(isVideo ? active.videoConnection : active.audioConnection);
        formatView_->setCurrentText(formatName(isVideo ? active.videoFormat : active.audioFormat));
    }

    void didChange(const Result<void>& result, const QString& setting) {
        if (result) return input_->captureDeviceHasNewSettings(setting);
        logMessage(QStringLiteral("%1: %2").arg(setting, result.error().localizedDescription()));
        selectWhatIsActive();
    }

    const Ref<NMMDeckLinkCaptureDevice> input_;
    DeckLinkDevice& card_;
    PopUpButton *connectionView_ = nullptr, *formatView_ = nullptr;
};

template <MediaType type> bool addViewOf() {
    return addView<NMMDeckLinkCaptureDevice, NMMDeckLinkCaptureDeviceSettingsViewController<type>>(
        deviceSettingsRole(type));
}

const bool added = addViewOf<MediaType::Video>() && addViewOf<MediaType::Audio>();

} // namespace

} // namespace vela
