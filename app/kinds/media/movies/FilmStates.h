#pragma once

#include "app/kinds/media/movies/FilmPlayer.h"

namespace vela {

// What a film is doing. Each command, frame and change of the rendering target goes to the state, which stays or makes
// way for the next one: what was wished of it ends with it. Called with the player's lock held.
class FilmState {
public:
    using Playback = std::shared_ptr<MoviePlayback>;

    explicit FilmState(FilmPlayer& player, Playback playback = nullptr)
        : player_(player), playback_(std::move(playback)) {}
    virtual ~FilmState() = default;

    bool isOpen() const { return playback_ != nullptr; }
    // Whether its file gives nothing for the moment: a playlist does not wait for it.
    virtual bool hangs() const { return playback_ && playback_->hangs(); }
    void setRange(const TimeRange& range) const;
    // Shows the first picture as soon as it is there, if there is none yet. False when none will come.
    virtual bool bringFirstPicture() const;
    virtual bool isPaused() const { return false; }
    virtual bool hasEnded() const { return false; }

    virtual void play() {}
    virtual void pause() {}
    // The next `play` then only brings the picture of the place that was sought.
    virtual void pauseAfterNextFrame() {}
    virtual void seek(const MediaTime& place) = 0; // in the range
    virtual void followTarget(HYRenderingTarget before, HYRenderingTarget now);
    virtual void didOpen(const Playback& playback) { playback_ = playback; }
    virtual void didFail(const Error& error) { player_.fail(error); }
    virtual void cycle(double, double) {}

protected:
    friend class FilmPlayer;
    FilmPlayer& player_;
    Playback playback_; // null while the film is not open
};

// Nobody shows the film.
class IdleFilm : public FilmState {
public:
    IdleFilm(FilmPlayer& player, const MediaTime& place) : FilmState(player), place_(place) {}
    void seek(const MediaTime& place) override { place_ = place; }
    void followTarget(HYRenderingTarget before, HYRenderingTarget now) override;

private:
    MediaTime place_; // where it will begin
};

class PlayingFilm : public FilmState {
public:
    PlayingFilm(FilmPlayer& player, const MediaTime& from) : FilmState(player) { player.open(from); }
    // Goes on with what is open or, when that is null, about to be.
    using FilmState::FilmState;

    void pause() override;
    void pauseAfterNextFrame() override { pause(); }
    void seek(const MediaTime& place) override { player_.begin(place); }
    void followTarget(HYRenderingTarget before, HYRenderingTarget now) override;
    void cycle(double time, double frameDuration) override;
};

// Stands still at a picture, which may yet have to come.
class StillFilm : public FilmState {
public:
    StillFilm(FilmPlayer& player, Playback playback, bool isOpening)
        : FilmState(player, std::move(playback)),
          isOpening_(isOpening),
          awaitsPicture_(isOpening || (playback_ && playback_->firstPicture())) {}

    bool isPaused() const override { return true; }
    void play() override;
    void pauseAfterNextFrame() override { staysStill_ = true; }
    void seek(const MediaTime& place) override { sought_ = place; }
    void followTarget(HYRenderingTarget before, HYRenderingTarget now) override;
    void didOpen(const Playback& playback) override;
    void didFail(const Error& error) override {
        isOpening_ = awaitsPicture_ = false;
        player_.tellFailure(error);
    }
    void cycle(double time, double frameDuration) override;

private:
    void showSought();

    std::optional<MediaTime> sought_; // and not opened yet
    bool isOpening_, awaitsPicture_;
    bool staysStill_ = false;  // also after the next `play`
    bool showsSought_ = false; // as soon as the place before it has been shown
};

class EndedFilm : public FilmState {
public:
    explicit EndedFilm(FilmPlayer& player) : FilmState(player) { player.close(); }
    bool hasEnded() const override { return true; }
    bool bringFirstPicture() const override { return false; }
    void play() override { player_.begin(); }
    void pause() override { player_.enter<StillFilm>(nullptr, false); }
    void seek(const MediaTime& place) override { player_.begin(place); }
};

// A loop whose file can't be read, or a film whose disk has gone, is tried again and again: a drive may come back.
class RetriedFilm : public FilmState {
public:
    explicit RetriedFilm(FilmPlayer& player) : FilmState(player) {
        player.close();
        player.openLater();
    }
    bool hangs() const override { return true; }
    bool bringFirstPicture() const override { return false; }
    void pause() override { player_.enter<StillFilm>(nullptr, false); }
    void seek(const MediaTime& place) override { player_.begin(place); }
    void didOpen(const Playback& playback) override { player_.enter<PlayingFilm>(playback); }
    void didFail(const Error&) override { player_.openLater(); }
};

} // namespace vela
