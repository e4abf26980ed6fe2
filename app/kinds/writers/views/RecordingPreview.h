#pragma once

#include "app/window/mixer/preview/StoredPreviewAudio.h"

class QSlider;

namespace vela {

class Button;
class PreviewPlayer;

// Plays one recording at a time, apart from all that is on air.
class RecordingPreview : public ViewController {
public:
    RecordingPreview();
    ~RecordingPreview() override;
    // Plays its files from the beginning, one after the other. An empty list ends that.
    void show(const QStringList& files);
    const QString& path() const { return path_; }
    bool isPlaying() const;

protected:
    QWidget* loadView() override;
    void viewDidDisappear() override { show({}); }

private:
    class Picture;
    void play(const QString& path);
    void didEnd();
    void playOrPause();
    void readDuration();

    const std::shared_ptr<StoredPreviewAudio> monitorSettings_ = std::make_shared<StoredPreviewAudio>();
    const Ref<HYPreviewAudioViewController> audio_;
    QStringList files_;
    QString path_;              // of the one that plays
    Ref<PreviewPlayer> player_; // null without a path
    Picture* picture_ = nullptr;
    Button* playButton_ = nullptr;
    QSlider* position_ = nullptr;
    bool isAtEnd_ = false;
    Token timeObserver_, stateObserver_;
};

} // namespace vela
