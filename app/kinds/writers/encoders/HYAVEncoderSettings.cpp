#include "app/kinds/writers/encoders/HYAVEncoderSettings.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/core/show/Show.h"
#include "app/core/undo/HYUndoManager.h"
#include "platform/object/NotificationCenter.h"

#include <cmath>

namespace vela {

void HYAVEncoderSettings::setup() {
    restorePropertyValuesToDefaultValues();
    isNew_ = true;
    addKVOObservers();
}

void HYAVEncoderSettings::cleanup() {
    formatTokens_.clear();
    removeKVOObservers();
    const auto manager = undoManager();
    if (!manager) return;
    manager->removeAllActions(videoDataSettings().get());
    manager->removeAllActions(audioDataSettings().get());
}

void HYAVEncoderSettings::setDelegate(const HYOutputDestinationContextProvider* delegate) {
    HYStreamContextProvider::setDelegate(delegate);
    if (isNew_ && context() && formatTokens_.empty()) chooseDataRates(); // before the halves have a way to the undo
    audioDataSettings->setDelegate(this);
    videoDataSettings->setDelegate(this);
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

// Now, and whenever the show has another format. There is nothing to undo.
void HYAVEncoderSettings::chooseDataRates() {
    constexpr int sound = 160; // kbit/s, up to 17 kHz
    const auto video = videoDataSettings();
    const auto show = context();
    const QSize size = show ? show->videoSize() : QSize();
    const double frameDuration = show ? show->frameRate().seconds() : 0;
    const bool isFirst = chosenVideoDataRate_ == 0;
    if (show && formatTokens_.empty())
        for (const QString& name : {HYDocumentVideoSizeDidChangeNotification, HYDocumentFrameRateDidChangeNotification})
            formatTokens_.push_back(NotificationCenter::shared().observe(this, name, show->document().get(),
                                                                         [this](Notification&) { chooseDataRates(); }));
    if (size.isEmpty() || !(frameDuration > 0)) return;
    if (!isFirst && video->videoDataRate() != chosenVideoDataRate_) return;
    chosenVideoDataRate_ = videoDataRateFor(use_, size, 1 / frameDuration);
    const bool wasObserved = video->isKVORegistered();
    video->removeKVOObservers();
    video->videoDataRate = chosenVideoDataRate_;
    if (wasObserved) video->addKVOObservers();
    if (isFirst) audioDataSettings->audioDataRate = sound;
}

// Twice as many pixels need about two thirds more.
int HYAVEncoderSettings::videoDataRateFor(Use use, QSize size, double frameRate) {
    const double fullHd = use == Use::Recording ? 16000 : 6000; // kbit/s at 30 pictures a second
    const double pixels = double(size.width()) * size.height() * frameRate / (1920 * 1080 * 30);
    return std::max(500, int(std::lround(fullHd * std::pow(pixels, 0.75) / 100)) * 100);
}

void HYAVEncoderSettings::replaceHalves(const std::optional<QVariantMap>& stored) {
    isNew_ = false;
    formatTokens_.clear();
    const auto video = make<HYVideoEncoderSettings>(context(), stored);
    video->removeKVOObservers();
    if (const auto before = videoDataSettings()) video->videoProvider = before->videoProvider();

    const auto audio = make<HYAudioEncoderSettings>();
    audio->removeKVOObservers();
    if (stored) audio->restoreWithDictionary(*stored);
    audio->setDelegate(this);

    videoDataSettings = video;
    audioDataSettings = audio;
    if (isKVORegistered()) addKVOObservers();

    // A stored rate that suits the show was not set by hand.
    const auto show = context();
    const double frameDuration = show ? show->frameRate().seconds() : 0;
    const int rate = video->videoDataRate;
    if (!stored || !(frameDuration > 0) || rate != videoDataRateFor(use_, show->videoSize(), 1 / frameDuration)) return;
    chosenVideoDataRate_ = rate;
    chooseDataRates();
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
