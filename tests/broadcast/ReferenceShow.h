// The show by which we measure: two films with sound, one full frame and one as picture in picture, a lower third and a
// logo, recorded as H.264 with AAC.
#pragma once

#include "app/core/document/tests/Shows.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/kinds/media/movies/HYMoviePlayerSource.h"
#include "app/kinds/writers/encoders/HYAVEncoderSettings.h"
#include "app/kinds/writers/recording/HYFileWriterOutputDestination.h"
#include "app/kinds/writers/recording/HYRecordSettings.h"
#include "platform/media/tests/Clips.h"

namespace vela::testing {

constexpr int referenceBitRate = 6000; // kbit/s

// Ten seconds of a moving picture and a tone.
inline QString referenceFilm(const Clips& clips, const QString& name, QSize size, int rate, int frequency) {
    return clips.make(name + ".mp4",
                      QStringLiteral("-f lavfi -i testsrc2=s=%1x%2:r=%3:d=10 -f lavfi -i sine=%4:r=48000:d=10 "
                                     "-c:v libx264 -preset veryfast -b:v 8M -pix_fmt yuv420p -c:a aac -ac 2")
                          .arg(size.width())
                          .arg(size.height())
                          .arg(rate)
                          .arg(frequency));
}

// Adds a film that loops.
inline Ref<HYMoviePlayerSource> addFilm(const Ref<Show>& show, const QString& path) {
    const auto file =
        show->fileRepository->addFileReferenceWithFileURL(QUrl::fromLocalFile(path), HYFileReferenceModeAbsolutePath);
    const auto film = HYMoviePlayerSource::withFileReference(show, file);
    film->playbackMode = HYMoviePlaybackModeLoop;
    show->sourceRepository->insertSource(film);
    return film;
}

inline Ref<HYVideoLayer> putOnAir(Show& show, const QString& kind, const Ref<HYSource>& source = nullptr,
                                  const QString& input = "hyIn_VideoSourceAImage") {
    const auto layer = addLayer(show, kind);
    if (source) layer->editSetting()->setSource(source, input);
    layer->changeLiveSetting(layer->editSetting());
    return layer;
}

inline HYVideoEncoderSettings& videoSettingsOf(const HYFileWriterOutputDestination& recording) {
    return *static_cast<HYRecordSettings&>(*recording.settings()).streamAdvancedSettings->videoDataSettings();
}

// Adds a recording that starts and stops with the show.
inline Ref<HYFileWriterOutputDestination> addRecording(Show& show, const QString& folder, const QString& filename) {
    const auto recording =
        std::static_pointer_cast<HYFileWriterOutputDestination>(show.outputDestinationManager->addOutputDestination(
            *HYOutputDestinationTemplate::forClassName("HYFileWriterOutputDestination")));
    auto& settings = static_cast<HYRecordSettings&>(*recording->settings());
    settings.updateWithApiRepresentation({{"location", folder}, {"filename", filename}});
    settings.startOnShowStart = true;
    settings.stopOnShowEnd = true;
    settings.streamAdvancedSettings->audioDataSettings->audioCodec = HYAudioEncoderSettings::aac;
    videoSettingsOf(*recording).videoCodecType = HYVideoEncoderSettings::h264;
    videoSettingsOf(*recording).videoDataRate = referenceBitRate;
    return recording;
}

// All layers are live.
inline void fillReferenceShow(const Ref<Show>& show, const QString& mainFilm, const QString& smallFilm) {
    putOnAir(*show, "singlevideo", addFilm(show, mainFilm));
    putOnAir(*show, "pipwindow", addFilm(show, smallFilm));
    putOnAir(*show, "lowerthirds");
    putOnAir(*show, "logo", addPicture(show, "Mark", {200, 200}, Qt::green), "hyGroup_Logo__Image");
}

} // namespace vela::testing
