#pragma once

#include "app/core/sources/SourceControls.h"
#include "app/core/sources/kinds/HYFileReferenceSource.h"
#include "app/kinds/media/playlists/HYPlaylistItem.h"
#include "platform/threads/Queue.h"

namespace vela {

class PlaylistPlayer;

// A list of films and sound files that plays as one long source. Its own file, if it has one, is the playlist file or
// folder that it was made from. Edited on the main thread; media controls go to the item that plays.
class HYPlaylistSource : public HYFileReferenceSource, public HYMediaControllable {
public:
    explicit HYPlaylistSource(const Ref<Show>& show);
    ~HYPlaylistSource() override;
    static Ref<HYPlaylistSource> withFileReference(const Ref<Show>& show, const Ref<HYFileReference>& file);
    static QStringList supportedUTITypes();
    static QStringList supportedUTITypesInPlaylist();
    static const Fields fields;
    static constexpr double crossfadeTimeMax = 20;

    ListProperty<Ref<HYPlaylistItem>> playlist{this, "playlist"}; // assigned as a whole, which undo can take back
    Property<HYFileReferenceMode> referenceMode{this, "referenceMode", HYFileReferenceModeCopiedIntoDocument};
    // While non-stop is off the next two are off too, and come back with it.
    Property<bool> nonStopActive{this, "nonStopActive", true};
    Property<bool> restartOnLiveActive{this, "restartOnLiveActive", true}, loopActive{this, "loopActive"};
    Property<bool> randomActive{this, "randomActive"};
    // Between two items without pictures, for at most half of the shorter one.
    Property<bool> crossfadeActive{this, "crossfadeActive"};
    Property<double> crossfadeTime{this, "crossfadeTime", 2.0};
    MediaTime duration() const;

    // Playlist files and folders give their tracks. Reads the files, and copies them if the mode says so.
    void addFilesToPlaylist(const QList<QUrl>& urls, qsizetype index);
    void removeItemsAtIndexes(const QList<int>& indexes);
    void clearPlaylist() { playlist = PlaylistItems(); }
    // Before the item that is at the index now.
    void movePlaylistItems(const PlaylistItems& items, qsizetype index);
    void movePlayheadToIndex(qsizetype index);

    HYSourceCategory category() const override { return HYSourceCategory::Media; }
    HYVideoSourceType type() const override { return HYVideoSourceType::Clip; }
    QString sortKeyLevel1() const override { return QStringLiteral("G"); }
    bool hasVideo() const override { return hasVideo_; }
    bool hasAudio() const override { return hasAudio_; }
    QSize expectedVideoFrameSize() const override;
    MediaTime expectedFrameRate() const override { return {1, 60}; }
    QVariantMap data() const override;
    double remainingTime() const override;
    QString summaryLine() const override;
    QStringList keyPathsAffecting(const QString& key) const override;
    void updateQuicklookInformation() override;
    QStringList fileTypes() const override { return supportedUTITypes(); }
    bool needsFile() const override { return false; } // its items do
    bool shouldUseFrameScheduler() const override { return false; }
    AudioInputKind audioInputKind() const override { return AudioInputKind::Own; }
    Ref<HYAudioSubgraph> makeAudioSubgraph(const Ref<HYAudioGraph>& engine) override;

    void setupAsNewSource() override;
    Result<void> setupWithProperties(const QVariantMap& properties) override;
    QVariantMap dictionaryRepresentation() const override;
    QVariantMap pasteboardPropertyList() const override;
    void determineSavingDependencies(QVariantMap& dependencies) const override;
    QMap<QString, QString> undoablePropertiesAndActionNames() const override;
    static void addSourceParameterDescriptions(QVariantList& descriptions);
    void addSourceSpecificAPIData(QVariantMap& attributes) const override;
    void updateWithAPIData(const QVariantMap& attributes) override;
    void fileReferenceDidChange() override;
    void fileIsBack() override {} // the list may have been edited since it was read
    void cleanup() override;

    void activateForRenderingTarget(HYRenderingTarget target) override;
    void deactivateForRenderingTarget(HYRenderingTarget target) override;
    bool bringFirstPicture() override;
    void playAgainIfOver() override;
    void cycleWithLayerTime(double time, double frameDuration) override;

    void setMediaControllableDelegate(const Weak<HYMediaControllableDelegate>& delegate) override;
    bool isPlaying() const override;
    MediaTime playbackTime() const override;
    MediaTime playbackDuration() const override;
    quint64 supportedMediaControls() const override;
    quint64 availableMediaControls() const override;
    bool activateMediaControls(quint64 controls, const QVariantMap& options = {}) override;
    bool deactivateMediaControls(quint64 controls) override;

protected:
    void setup() override;

private:
    friend class PlaylistPlayer;
    PlaylistItems itemsForTracks(const QUrl& url, const QVariantList& tracks, bool wereChosenHere = true) const;
    PlaylistItems itemsForFiles(const QList<QUrl>& urls) const;
    void readList(const Ref<HYPlaylistItem>& item);
    void updatePlaylistItemsAndSource();
    void readTracks();
    void tellOfItems();
    void updateVideoSourceProperties();
    void nonStopDidChange();
    void referenceModeDidChange();

    Property<bool> hasVideo_{this, "hasVideo"}, hasAudio_{this, "hasAudio"};
    bool restartOnLiveActiveStorage_ = true, loopActiveStorage_ = false;
    bool isRestoring_ = false;
    const Queue accessQueue_;
    const std::unique_ptr<PlaylistPlayer> player_;
    std::vector<Token> observations_;
};

} // namespace vela
