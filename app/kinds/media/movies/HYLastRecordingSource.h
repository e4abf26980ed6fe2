#pragma once

#include "app/core/show/LastRecording.h"
#include "app/kinds/media/movies/HYMoviePlayerSource.h"

namespace vela {

// Plays the last recording of any show. While it is in the program, a newer one waits.
// The file is not saved with it.
class HYLastRecordingSource : public HYMoviePlayerSource {
public:
    using HYMoviePlayerSource::HYMoviePlayerSource;
    void cleanup() override;
    void deactivateForRenderingTarget(HYRenderingTarget target) override;
    QString sortKeyLevel1() const override { return QStringLiteral("G"); }
    QVariantMap dictionaryRepresentation() const override;
    QVariantMap pasteboardPropertyList() const override { return dictionaryRepresentation(); }

protected:
    void setup() override;

private:
    void play(const QUrl& recording);

    QUrl waiting_; // the main thread's
    LastRecording last_;
    Token recordingDidEndObserver_;
    std::vector<Token> emptyObservations_;
};

} // namespace vela
