#pragma once

#include "app/core/rendering/HYRenderingTarget.h"
#include "app/kinds/media/playlists/HYPlaylistItem.h"
#include "platform/threads/Queue.h"

namespace vela {

class HYMediaControllableDelegate;
class HYPlaylistSource;
class NMVideoFrame;
class PlaylistFilm;
class PlaylistMixer;

// Plays the items of a playlist in their order, each by a film of its own. The next one is opened on a queue some
// seconds ahead, so that its first picture follows the last of this one and its sound joins without a gap. Safe from
// any thread; nothing here waits for a file.
class PlaylistPlayer {
public:
    explicit PlaylistPlayer(HYPlaylistSource& source);
    ~PlaylistPlayer();

    // Begins anew when the source's rendering target has become another.
    void followTarget();
    // As if it had been taken off and on again, unless something still plays or comes.
    void playAgainIfOver();
    // After the list changed; a random order is drawn anew. An item that plays does so to its end, also when it was
    // removed, and what came after it follows.
    void updateCurrentPlaylist();
    // After a mode changed that leaves the order as it is.
    void updateTimes();
    // On air it is cut to as soon as it is open; else the next time on air begins with it. All others follow, also in a
    // random order, which is drawn anew.
    void movePlayheadTo(const Ref<HYPlaylistItem>& item);
    // Whether the picture with which it begins is there, or none will come.
    bool bringFirstPicture();
    void cycle(double time, double frameDuration);

    double remainingTime() const;
    QVariantMap data() const;
    // The one that plays; may be null. Also for those whom a film calls.
    Ref<PlaylistFilm> currentFilm() const;
    void setMediaControllableDelegate(const Weak<HYMediaControllableDelegate>& delegate);
    const std::shared_ptr<PlaylistMixer>& mixer() const { return mixer_; }

private:
    using Item = Ref<HYPlaylistItem>;
    enum class Mode { Off, Preview, Program };
    struct Turn {
        Item item; // null: nothing follows
        bool wraps = false;
    };

    // All of these under the mutex.
    void leave(Mode mode);
    void begin();
    PlaylistItems drawOrder(const Item& first = nullptr) const;
    qsizetype placeOfCurrent() const; // in the order; -1 before the first
    void updateCurrentItem(const Item& item);
    Turn nextTurn() const;
    double crossfadeBetween(const HYPlaylistItem& ending, const HYPlaylistItem& starting) const;
    bool nearsEnd() const;
    Turn prepareNext();
    void skip(Item item);
    void advanceIfDue(const Turn& turn, double time, double frameDuration);
    void showPicture();
    void setCurrentFilm(const Ref<PlaylistFilm>& film);
    void stop(Ref<PlaylistFilm> film);
    void dropNext();

    // Each on a thread of its own, so that an item whose file hangs holds up no other.
    void open(const Item& item, Mode mode, uint64_t request);
    void watchOpening(uint64_t request);

    HYPlaylistSource& source_;
    const std::shared_ptr<PlaylistMixer> mixer_;
    const Queue advanceQueue_; // never waits for a file

    mutable std::recursive_mutex mutex_; // for the rest; taken before those of the films
    Mode mode_ = Mode::Off;
    PlaylistItems order_, nextOrder_; // the second is that after the wrap
    Item currentItem_, itemBefore_;   // the second counts only while the first is not in the order
    bool isCued_ = false;             // the current item, or without one the first, has still to begin
    bool wasChosen_ = false;          // by the user, and has not been on air since
    // Where the program stood when the preview began.
    Item storedItem_;
    PlaylistItems storedOrder_;
    QSet<const HYPlaylistItem*> skipped_; // could not be opened since the last one that could
    double totalRemainingTime_ = 0;       // of the items after the current one
    double currentCrossfade_ = 0;
    QVariantMap data_;
    Weak<HYMediaControllableDelegate> controlDelegate_;
    std::shared_ptr<NMVideoFrame> picture_; // as it was last handed to the source

    Item opening_;         // what `next_` is, or is going to be
    uint64_t request_ = 0; // counts them
    Ref<PlaylistFilm> next_, outfading_;
    mutable std::mutex currentMutex_; // the next changes under both
    Ref<PlaylistFilm> current_;
};

} // namespace vela
