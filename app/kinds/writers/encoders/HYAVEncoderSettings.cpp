#include "app/kinds/writers/encoders/HYAVEncoderSettings.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/core/undo/HYUndoManager.h"

namespace vela {

void HYAVEncoderSettings::setup() {
    restorePropertyValuesToDefaultValues();
    addKVOObservers();
}

void HYAVEncoderSettings::cleanup() {
    removeKVOObservers();
    const auto manager = undoManager();
    if (!manager) return;
    manager->removeAllActions(videoDataSettings().get());
    manager->removeAllActions(audioDataSettings().get());
}

void HYAVEncoderSettings::setDelegate(const Delegate& delegate) {
    HYStreamContextProvider::setDelegate(delegate);
    audioDataSettings->setDelegate(delegate);
    videoDataSettings->setDelegate(delegate);
}

void HYAVEncoderSettings::addKVOObservers() {
    HYStreamContextProvider::addKVOObservers();
    videoDataSettings->addKVOObservers();
    audioDataSettings->addKVOObservers();
}

void HYAVEncoderSettings::removeKVOObservers() {
    HYStreamContextProvider::removeKVOObservers();
    videoDataSettings->removeKVOObservers();
    audioDataSettings->removeKVOObservers();
}

void HYAVEncoderSettings::replaceHalves(const std::optional<QVariantMap>& stored) {
    const auto video = make<HYVideoEncoderSettings>(delegate(), stored);
    video->removeKVOObservers();
    if (const auto before = videoDataSettings()) video->videoProvider = before->videoProvider();

    const auto audio = make<HYAudioEncoderSettings>();
    audio->removeKVOObservers();
    if (stored) audio->restoreWithDictionary(*stored);
    audio->setDelegate(delegate());

    videoDataSettings = video;
    audioDataSettings = audio;
    if (isKVORegistered()) addKVOObservers();
}

QVariantMap HYAVEncoderSettings::dictionaryRepresentation() const {
    QVariantMap dictionary = videoDataSettings->dictionaryRepresentation();
    dictionary.insert(audioDataSettings->dictionaryRepresentation());
    return dictionary;
}

QString HYAVEncoderSettings::summary() const {
    const auto& utilities = HYMovieUtilities::sharedUtilities();
    const auto video = videoDataSettings();
    const auto audio = audioDataSettings();
    return QStringLiteral("%1 %2 x %3 @ %4%5 kBit/s, %6 @ %7 kBit/s ")
        .arg(utilities.videoCodecTranslation.value(video->videoCodecType, "(Unknown video codec)"),
             QString::number(video->videoSizeWidth()), QString::number(video->videoSizeHeight()),
             video->constantBitRate() ? "" : "~", QString::number(video->videoDataRate()),
             utilities.audioCodecTranslation.value(audio->audioCodec, "(Unknown audio codec)"),
             QString::number(audio->audioDataRate()));
}

} // namespace vela
