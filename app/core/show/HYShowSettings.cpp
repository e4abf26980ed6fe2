#include "app/core/show/HYShowSettings.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/base/shell/diagnostics/NMDiagnostics.h"
#include "app/base/shell/settings/HYUserDefaults.h"
#include "app/core/show/Field.h"
#include "app/core/show/Show.h"
#include "app/core/undo/HYUndoManager.h"
#include "platform/data/Bundle.h"
#include "platform/data/Values.h"
#include "platform/ui/Alert.h"

namespace vela {

namespace {

const HYMovieUtilities& formats() {
    return HYMovieUtilities::sharedUtilities();
}

const Fields& fields() {
    const auto action = [](const char* key, const char* text) {
        return Bundle::main().localizedString(QStringLiteral("UndoActionShowSettings") + key, text);
    };
    static const Fields list{
        {.key = "width",
         .min = formats().minWidth,
         .max = formats().maxWidth,
         .undoName = action("DocumentWidth", "Change Width")},
        {.key = "height",
         .min = formats().minHeight,
         .max = formats().maxHeight,
         .undoName = action("DocumentHeight", "Change Height")},
        {.key = "frameRate", .undoName = action("FrameRate", "Change Frame Rate"), .isStored = false}, // not as it is
        {.key = "audioSampleRate",
         .min = 1,
         .max = 768000,
         .undoName = action("AudioSampleRate", "Change Sample Rate")},
        {.key = "duration", .undoName = action("Duration", "Change Show Duration")},
        {.key = "durationCountsDown", .undoName = action("DurationCountsDown", "Change Countdown")},
        {.key = "startOffset", .undoName = action("StartOffset", "Change Start Offset")},
        {.key = "endOffset", .undoName = action("EndOffset", "Change End Offset")},
        {.key = "openDocumentInKioskMode", .undoName = action("OpenDocumentInKioskMode", "Change Kiosk Mode")},
        {.key = "ignoreChangesWhenClosingDocument",
         .undoName = action("IgnoreChangesWhenClosingDocument", "Change Ignoring of Changes")}};
    return list;
}

} // namespace

HYShowSettings::HYShowSettings(const Ref<Show>& show)
    : width(this, "width", formats().defaultWidth),
      height(this, "height", formats().defaultHeight),
      frameRate(this, "frameRate", formats().defaultFrameRate),
      audioSampleRate(this, "audioSampleRate", formats().defaultAudioSampleRate),
      channelCount(this, "channelCount", formats().defaultChannelCount),
      show_(show) {}

void HYShowSettings::setup() {
    if (show_.expired()) return;
    updateUserDefaultsWithVideoFormatFallback();
    tokens_ = fields().registerUndo(*this, [this]() -> Ref<UndoManager> {
        const auto show = show_.lock();
        return show ? show->undoManager() : nullptr;
    });
    for (const Field& field : fields())
        tokens_.push_back(observe(this, field.key, [this, key = field.key](const Change&) {
            if (key == "width" || key == "height") updateUserDefaultsWithVideoFormatFallback();
            NMDiagnostics::setCustomValue(dictionaryRepresentation(), HYDiagnosticsKeyShowSettings);
        }));
}

int HYShowSettings::minWidth() {
    return formats().minWidth;
}

int HYShowSettings::minHeight() {
    return formats().minHeight;
}

int HYShowSettings::maxWidth() {
    return formats().maxWidth;
}

int HYShowSettings::maxHeight() {
    return formats().maxHeight;
}

QVariantMap HYShowSettings::dictionaryRepresentation() const {
    QVariantMap dictionary{{"frameRate", frameRate().toDictionary()}};
    fields().save(*this, dictionary);
    return dictionary;
}

void HYShowSettings::fillWithDictionaryRepresentation(const QVariantMap& dictionary) {
    fields().restore(*this, dictionary);
    const MediaTime rate = MediaTime::fromDictionary(mapValue(dictionary.value("frameRate")).value_or(QVariantMap()));
    // With shorter frames the program would never catch up with its own repeats.
    constexpr double shortestFrame = 0.001, longestFrame = 3600;
    if (formats().validateFrameRate(rate) && rate.seconds() >= shortestFrame && rate.seconds() <= longestFrame)
        frameRate = rate;
}

Ref<HYShowSettings> HYShowSettings::copy() const {
    const auto other = make<HYShowSettings>();
    for (const char* key : {"width", "height", "frameRate", "audioSampleRate", "duration", "startOffset", "endOffset"})
        other->setValueForKey(key, valueForKey(key));
    return other;
}

HYShowSettings::DurationCheck HYShowSettings::showDurationDoesValidate() const {
    if (duration() == 0 || startOffset() + endOffset() <= duration()) return DurationIsValid;
    Alert alert("Show duration too small",
                "The chosen show duration is too small to contain start offset and end offset. You can revert your "
                "change or adjust the show duration to contain both offsets.",
                {"Revert", "Adjust show duration"});
    return alert.runModal() == Alert::SecondButton ? AdjustDuration : RevertChange;
}

void HYShowSettings::updateUserDefaultsWithVideoFormatFallback() const {
    HYUserDefaults::setUserDefaultSize(videoSize(), "HYDeviceDefaultFallbackVideoFormat");
}

} // namespace vela
