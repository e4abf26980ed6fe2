#pragma once

#include "app/core/outputs/HYWriterOutputDestinationSettings.h"
#include "platform/vendors/decklink/DeckLinkDevice.h"

namespace vela {

class HYPlayoutSettingsDelegate {
public:
    virtual ~HYPlayoutSettingsDelegate() = default;
    virtual void deviceDidDisappear(const QString& name) = 0;
};

// On which card an output plays, and how. The choices stay while the card is away, and hold again when it returns.
class HYPlayoutSettings : public HYWriterOutputDestinationSettings {
public:
    using Device = Ref<HYPlaybackDeckLinkDevice>;
    using HYWriterOutputDestinationSettings::HYWriterOutputDestinationSettings;
    void cleanup() override;
    void setDelegate(const Weak<HYPlayoutSettingsDelegate>& delegate) { delegate_ = delegate; }

    // Whatever is set, also by undo, becomes the card if that is connected and its description if not.
    Property<Device> device{this, "device", nullptr, &HYPlayoutSettings::asItIsNow};
    Property<FormatRef> videoFormatDescription{this, "videoFormatDescription"};
    Property<FormatRef> audioFormatDescription{this, "audioFormatDescription"}; // null: no sound
    Property<QString> videoInputConnection{this, "videoInputConnection"}, keyingMode{this, "keyingMode"};
    Property<int> videoScalingMode{this, "videoScalingMode"}; // as the dispatcher has them
    Computed<bool> isKeyingInternally{
        this, "isKeyingInternally", {"keyingMode"}, [this] { return keyingMode() == DeckLinkKeyingModeInternal; }};

    // Null unless a card is chosen and connected.
    Ref<DeckLinkDevice> deckLinkDevice() const { return std::dynamic_pointer_cast<DeckLinkDevice>(device()); }
    // Gives the connection to a card that keys over its own input. Any other leaves that to the cameras: then, and when
    // the card refuses, its own is taken.
    void syncVideoConnectionInput();

    bool ready() const override { return deckLinkDevice() != nullptr; }
    Trouble missing() const override;
    QString summary() const override;
    QVariantMap dictionaryRepresentation() const override;
    void restoreWithDictionary(const QVariantMap& dictionary) override;

protected:
    void setup() override;
    const Fields& fields() const override;

private:
    Device asItIsNow(Device chosen);
    void cardDidComeOrGo(const DeckLinkDevice& card);
    void resolveStoredFormats();
    void tellDiagnostics() const;

    Weak<HYPlayoutSettingsDelegate> delegate_;
    // Of a stored show, until its card is there. They are not for another card.
    std::optional<int32_t> storedCard_;
    Property<QString> videoFormatIdentifierTemplateFallback_{this, "videoFormatIdentifierTemplateFallback"};
    Property<QString> audioFormatIdentifierTemplateFallback_{this, "audioFormatIdentifierTemplateFallback"};
    std::vector<Token> tokens_;
};

} // namespace vela
