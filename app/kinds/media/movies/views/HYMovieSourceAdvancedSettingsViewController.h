#pragma once

#include "app/core/undo/EditUndo.h"
#include "app/kinds/media/movies/views/HYMovieRangeSelectionViewController.h"
#include "app/window/mixer/preview/StoredPreviewAudio.h"

namespace vela {

class Button;
class HYMovieInOutPointSelectionViewController;
class HYMoviePlayerSource;
class ImageGenerator;
class Label;
class MoviePreviewView;
class PreviewPlayer;

// Trims a film, and previews it with a player of its own, apart from what is on air. Of the source it changes only the
// range that plays.
class HYMovieSourceAdvancedSettingsViewController : public ViewController,
                                                    public HYMovieRangeSelectionViewControllerDelegate {
public:
    explicit HYMovieSourceAdvancedSettingsViewController(const Ref<HYMoviePlayerSource>& source);
    ~HYMovieSourceAdvancedSettingsViewController() override;
    bool isPlaying() const { return isPlaying_; } // or about to

    void rangeSelectionDidBeginDrag(TimePointType, const MediaTime& time) override { startScrubbing(time); }
    void rangeSelectionDidDrag(TimePointType point, const MediaTime& time) override;
    void rangeSelectionDidEndDrag(TimePointType point, const MediaTime& time) override;
    void playheadDidBeginDrag(const MediaTime& time) override { startScrubbing(time); }
    void playheadDidDrag(const MediaTime& time) override { updatePreview(time); }
    void playheadDidEndDrag(const MediaTime& time) override;

protected:
    QWidget* loadView() override;
    void viewWillAppear() override;
    void viewDidDisappear() override {
        rangeObserver_.reset();
        stopPlayer();
    }

private:
    TimeRange range() const; // both ends are numbers
    void selectTimePoint(TimePointType point, const MediaTime& time);
    void showRange();
    void updatePreview(const MediaTime& time);
    void createPlayer();
    // With a stop time it plays once, whatever the source's mode.
    void startPlayer(const MediaTime& start, const MediaTime& stop = {});
    void stopPlayer();
    void playButtonClicked();
    void startScrubbing(const MediaTime& time);

    const Ref<HYMoviePlayerSource> source_;
    const QString path_;
    const AssetRef asset_; // null for a file that can't be read
    const MediaTime duration_;
    std::unique_ptr<ImageGenerator> imageGenerator_;
    bool isMakingImage_ = false;
    MediaTime waitingImageTime_; // the last that was asked for meanwhile
    Ref<PreviewPlayer> player_;
    uint64_t run_ = 0; // counts starts and stops
    bool isPlaying_ = false, playerWasPlayingBeforeScrubbing_ = false;
    const std::shared_ptr<StoredPreviewAudio> monitorSettings_ = std::make_shared<StoredPreviewAudio>();
    Token timeObserver_, failureObserver_, gainObserver_, rangeObserver_;
    EditUndo undo_[2]{EditUndo(1000), EditUndo(1000)}; // of the in and of the out point

    Ref<HYMovieRangeSelectionViewController> rangeSelectionVC_;
    Ref<HYMovieInOutPointSelectionViewController> inOutSelectionVC_;
    Ref<HYPreviewAudioViewController> audioVC_;
    Label *titleLabel_ = nullptr, *detailsLabel_ = nullptr;
    Button* playButton_ = nullptr;
    MoviePreviewView* previewView_ = nullptr; // null without video
};

} // namespace vela
