#include "app/kinds/writers/playout/HYPlayoutSettings.h"

#include "app/base/shell/diagnostics/NMDiagnostics.h"
#include "app/core/undo/HYUndoManager.h"
#include "app/kinds/devices/decklink/DeckLinkFormatIdentifiers.h"
#include "platform/data/Bundle.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/vendors/decklink/DeckLinkDeviceBrowser.h"

namespace vela {

const Fields& HYPlayoutSettings::fields() const {
    const auto undoable = [](const char* key, const char* undoKey, const char* what) {
        const QString name = Bundle::main().localizedString(QStringLiteral("UndoActionPlaybackSettings") + undoKey,
                                                            QStringLiteral("Change ") + what);
        return Field{.key = key, .undoName = name, .isStored = false};
    };
    static const Fields fields{undoable("device", "Device", "Playout Device"),
                               undoable("videoFormatDescription", "VideoFormat", "Video Format"),
                               undoable("videoInputConnection", "VideoInputConnection", "Video Input"),
                               undoable("audioFormatDescription", "AudioFormat", "Audio Format"),
                               undoable("keyingMode", "KeyingMode", "Keying Mode"),
                               undoable("videoScalingMode", "VideoScalingMode", "Scaling")};
    return fields;
}

void HYPlayoutSettings::setup() {
    HYWriterOutputDestinationSettings::setup();
    for (const QString& name :
         {DeckLinkDeviceBrowserDidAddDeviceNotification, DeckLinkDeviceBrowserDidRemoveDeviceNotification})
        tokens_.push_back(NotificationCenter::shared().observe(
            this, name, &DeckLinkDeviceBrowser::sharedRecordBrowser(),
            [this](Notification& note) { cardDidComeOrGo(*deckLinkDeviceOf(note)); }, Queue::main()));
    for (const Field& field : fields())
        tokens_.push_back(observe(this, field.key, [this](const Change&) { tellDiagnostics(); }));
    tokens_.push_back(videoFormatDescription.observe(
        this, [this](const FormatRef&) { videoFormatIdentifierTemplateFallback_ = QString(); }));
    tokens_.push_back(audioFormatDescription.observe(
        this, [this](const FormatRef&) { audioFormatIdentifierTemplateFallback_ = QString(); }));
}

void HYPlayoutSettings::cleanup() {
    tokens_.clear();
    HYWriterOutputDestinationSettings::cleanup();
    device = nullptr;
}

HYPlayoutSettings::Device HYPlayoutSettings::asItIsNow(Device chosen) {
    if (!chosen) return nullptr;
    if (auto card = DeckLinkDeviceBrowser::sharedRecordBrowser().connectedDeviceWithIdentifier(chosen->identifier))
        return card;
    return make<HYPlaybackTemplateDeckLinkDevice>(*chosen);
}

void HYPlayoutSettings::cardDidComeOrGo(const DeckLinkDevice& card) {
    const Device before = device;
    if (!before || before->identifier != card.identifier) return;
    const bool wasReady = ready();
    const auto undoManager = context()->undoManager();
    if (undoManager) undoManager->disableUndoRegistration();
    device = before;
    resolveStoredFormats();
    if (undoManager) undoManager->enableUndoRegistration();

    if (const auto delegate = delegate_.lock(); delegate && wasReady && !ready())
        delegate->deviceDidDisappear(card.displayName);
}

void HYPlayoutSettings::resolveStoredFormats() {
    const auto connected = deckLinkDevice();
    if (!connected || connected->identifier != storedCard_) return;
    const auto resolve = [](Property<QString>& stored, Property<FormatRef>& format, const QList<FormatRef>& offered) {
        const auto found = stored().isEmpty() ? nullptr : deckLinkFormatWithIdentifier(stored, offered);
        if (found) format = found; // else it waits, as the card may offer it again
    };
    resolve(videoFormatIdentifierTemplateFallback_, videoFormatDescription,
            connected->card.playbackVideoFormatDescriptions);
    resolve(audioFormatIdentifierTemplateFallback_, audioFormatDescription,
            connected->card.playbackAudioFormatDescriptions);
}

void HYPlayoutSettings::syncVideoConnectionInput() {
    const auto card = deckLinkDevice();
    if (!card) return;
    if (!isKeyingInternally() || !card->setCaptureActiveVideoConnection(videoInputConnection))
        videoInputConnection = card->captureSettings().videoConnection;
}

Trouble HYPlayoutSettings::missing() const {
    const Device chosen = device;
    if (ready()) return {};
    if (!chosen || chosen->displayName.isEmpty()) return {.text = "No Device", .weight = Trouble::Weight::Note};
    return {.text = chosen->displayName + " is not connected", .weight = Trouble::Weight::Error};
}

QString HYPlayoutSettings::summary() const {
    const Device chosen = device;
    if (!chosen || chosen->displayName.isEmpty()) return QStringLiteral("No Device");
    const QString connection = videoInputConnection;
    return QStringLiteral("%1, %2%3, %4")
        .arg(chosen->displayName, formatName(videoFormatDescription),
             connection.isEmpty() ? QString() : QStringLiteral(" (%1)").arg(connection),
             formatName(audioFormatDescription, QStringLiteral("No Audio")));
}

QVariantMap HYPlayoutSettings::dictionaryRepresentation() const {
    QVariantMap dictionary = HYWriterOutputDestinationSettings::dictionaryRepresentation();
    const Device chosen = device;
    if (!chosen) return dictionary;
    const auto addText = [&](const char* key, const QString& text) {
        if (!text.isEmpty()) dictionary[key] = text;
    };
    const auto identifier = [&](const FormatRef& format, const QString& stored) {
        return stored.isEmpty() || chosen->identifier != storedCard_ ? deckLinkFormatIdentifier(format) : stored;
    };
    dictionary["device"] = chosen->dictionaryRepresentation();
    addText("videoFormatDescription", identifier(videoFormatDescription, videoFormatIdentifierTemplateFallback_));
    addText("audioFormatDescription", identifier(audioFormatDescription, audioFormatIdentifierTemplateFallback_));
    addText("videoInputConnection", videoInputConnection);
    addText("keyingMode", keyingMode);
    dictionary["videoScalingMode"] = videoScalingMode();
    return dictionary;
}

void HYPlayoutSettings::restoreWithDictionary(const QVariantMap& dictionary) {
    HYWriterOutputDestinationSettings::restoreWithDictionary(dictionary);
    const auto record = mapValue(dictionary["device"]);
    if (!record) return;
    const auto restoreText = [&](const char* key, Property<QString>& setting) {
        if (const auto text = stringValue(dictionary[key])) setting = *text;
    };
    restoreText("videoFormatDescription", videoFormatIdentifierTemplateFallback_);
    restoreText("audioFormatDescription", audioFormatIdentifierTemplateFallback_);
    restoreText("videoInputConnection", videoInputConnection);
    restoreText("keyingMode", keyingMode);
    if (const auto mode = integerValue(dictionary["videoScalingMode"]); mode && *mode >= 0 && *mode <= 2)
        videoScalingMode = int(*mode);

    DeckLinkDeviceBrowser::sharedRecordBrowser().refresh(); // a show may open before the launch is over
    device = HYPlaybackTemplateDeckLinkDevice::withDictionaryRepresentation(*record);
    if (const Device chosen = device) storedCard_ = chosen->identifier;
    resolveStoredFormats();
    if (!videoInputConnection().isEmpty()) syncVideoConnectionInput();
}

void HYPlayoutSettings::tellDiagnostics() const {
    QVariantMap dictionary = dictionaryRepresentation();
    const Device chosen = device;
    dictionary["BMDDisplayName"] = chosen ? chosen->displayName : QStringLiteral("not available");
    NMDiagnostics::setCustomValue(dictionary, HYDiagnosticsKeyPlayoutSettings);
}

} // namespace vela
