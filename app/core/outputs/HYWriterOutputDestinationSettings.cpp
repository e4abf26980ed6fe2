#include "app/core/outputs/HYWriterOutputDestinationSettings.h"

#include "app/core/outputs/providers/HYAudioProvider.h"
#include "app/core/outputs/providers/HYVideoProvider.h"
#include "platform/data/Values.h"

namespace vela {

HYWriterOutputDestinationSettings::HYWriterOutputDestinationSettings(const Ref<HYOutputDestinationContext>& context,
                                                                     const Ref<HYVideoProvider>& videoProvider,
                                                                     const Ref<HYAudioProvider>& audioProvider)
    : HYOutputDestinationSettings(context),
      videoProvider_(this, "videoProvider", videoProvider),
      audioProvider_(this, "audioProvider", audioProvider) {}

Ref<HYVideoProvider> HYWriterOutputDestinationSettings::videoProvider() const {
    return std::static_pointer_cast<HYVideoProvider>(videoProvider_().lock());
}

Ref<HYAudioProvider> HYWriterOutputDestinationSettings::audioProvider() const {
    return std::static_pointer_cast<HYAudioProvider>(audioProvider_().lock());
}

QVariantMap HYWriterOutputDestinationSettings::dictionaryRepresentation() const {
    QVariantMap dictionary = HYOutputDestinationSettings::dictionaryRepresentation();
    if (const auto video = videoProvider()) dictionary["videoProviderSettings"] = video->dictionaryRepresentation();
    if (const auto audio = audioProvider()) dictionary["audioProviderSettings"] = audio->dictionaryRepresentation();
    return dictionary;
}

void HYWriterOutputDestinationSettings::restoreWithDictionary(const QVariantMap& dictionary) {
    HYOutputDestinationSettings::restoreWithDictionary(dictionary);
    const auto video = videoProvider();
    if (const auto record = mapValue(dictionary["videoProviderSettings"]); record && video)
        video->restoreWithDictionary(*record);

    const auto audio = audioProvider();
    if (!audio) return;
    if (const auto record = mapValue(dictionary["audioProviderSettings"])) return audio->restoreWithDictionary(*record);
    QVariantMap older;
    if (isNumber(dictionary["audioMix"])) older[HYAudioProviderSettingsKeys::selectedAudioMix] = dictionary["audioMix"];
    if (const auto source = stringValue(dictionary["audioSourceIdentifier"]))
        older[HYAudioProviderSettingsKeys::audioSourceIdentifierKey] = *source;
    if (!older.isEmpty()) audio->restoreWithDictionary(older);
}

} // namespace vela
