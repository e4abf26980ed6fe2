#pragma once

#include "app/kinds/media/movies/HYMoviePlayerSource.h"

namespace vela {

// Plays the last recording of its show; that of another one while this has none. While it is in the program, a newer
// one waits. The file is not saved with it.
class HYLastRecordingSource : public HYMoviePlayerSource {
public:
    using HYMoviePlayerSource::HYMoviePlayerSource;
    void cleanup() override;
    void deactivateForRenderingTarget(HYRenderingTarget target) override;
    void playAgainIfOver() override;
    QString sortKeyLevel1() const override { return QStringLiteral("G"); }
    QVariantMap dictionaryRepresentation() const override;
    QVariantMap pasteboardPropertyList() const override { return dictionaryRepresentation(); }
    QMap<QString, QString> undoablePropertiesAndActionNames() const override;

protected:
    void setup() override;

private:
    void play(const QUrl& recording);
    void takeWaiting();

    QUrl waiting_; // the main thread's
    Token following_;
    std::vector<Token> emptyObservations_;
};

} // namespace vela
