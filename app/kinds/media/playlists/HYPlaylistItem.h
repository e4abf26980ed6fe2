#pragma once

#include "app/base/files/HYFileReference.h"
#include "platform/frames/MediaTime.h"

namespace vela {

class Asset;

// One entry of a playlist: a media file, what is known of it, and the marks that playback sets on its own threads.
class HYPlaylistItem : public Object {
public:
    // `track` is a record of HYPlaylistParser. What it leaves empty, and album and year, are read from the file: at
    // once from a near disk, later from a far one, or when many come together.
    static Ref<HYPlaylistItem> withFileReference(const Ref<HYFileReference>& file, const QVariantMap& track = {});
    // Without a file when the store does not know the one that is named.
    static Ref<HYPlaylistItem> withProperties(const QVariantMap& properties, const HYFileRepository* files);
    // What is stored of the item, and what compositions are told of the one that plays.
    QVariantMap dictionaryRepresentation() const;

    Property<Ref<HYFileReference>> fileReference{this, "fileReference"};
    Property<quint64> index{this, "index"};
    Property<MediaTime> duration{this, "duration", MediaTime::zero()}; // zero when it is not known
    Property<QString> title{this, "title"}, artist{this, "artist"}, album{this, "album"};
    Property<int> year{this, "year"}; // 0 without one

    Property<bool> notAvailable{this, "notAvailable"};                       // it could not be played at its last turn
    Property<bool> activeInCurrentPlaylist{this, "activeInCurrentPlaylist"}; // it plays, or plays next

    // As the file was when it was last opened.
    std::atomic<bool> hasAudio = false, hasVideo = false;
    // Opens the file, unless that is under way, or its tracks are known and it is only back again. `didRead` is called
    // when that took longer.
    void readTracks(std::function<void()> didRead);
    std::atomic<bool> isBeingRead = false;
    // Its disk has not told yet whether it is a playlist or a folder, whose tracks take its place. Stored.
    std::atomic<bool> mayBeList = false;

    QString indexDisplayString() const;
    QString durationDisplayString() const;
    QString artistTitleDisplayString() const;
    QString summaryDisplayString() const;
    static QString displayStringForDuration(const MediaTime& duration);
    QString description() const override;

private:
    void takeMetadata(const QVariantMap& own, const QVariantMap& track);
    void takeTracks(const std::shared_ptr<const Asset>& asset);
    QString titleFallback() const;
};

using PlaylistItems = QList<Ref<HYPlaylistItem>>;

} // namespace vela
