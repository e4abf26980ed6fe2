#pragma once

#include "app/core/rendering/HYRenderingTarget.h"
#include "app/kinds/media/movies/MoviePlayback.h"

#include <functional>

namespace vela {

class FilmState;
class HYMoviePlayerSource;

// Whether a film is on air there, by itself or in a playlist.
inline bool isHeardOn(HYRenderingTarget target) {
    return target == HYRenderingTargetProgram || target == HYRenderingTargetEmbedded;
}

// Plays the film of a source. What it does at the moment is a `FilmState`; what these need stands here: the way to open
// a file that holds up nobody, the film's sound, and a start that waits for its turn. Safe from any thread.
class FilmPlayer {
public:
    explicit FilmPlayer(HYMoviePlayerSource& source);
    ~FilmPlayer();

    // Passes a command or a question on to the state, as in `tell(&FilmState::seek, place)`.
    auto tell(auto what, auto&&... arguments) const {
        std::lock_guard lock(mutex_);
        const std::shared_ptr<FilmState> state = state_; // it may make way for another
        return std::invoke(what, *state, std::forward<decltype(arguments)>(arguments)...);
    }
    // The source has been taken to another rendering target, or off all of them.
    void followTarget();
    // From that place of the range, as soon as somebody shows the film.
    void begin(const MediaTime& place = MediaTime::zero());
    void stop();
    // Goes on as the film's mode says for the end of its range.
    void end();
    void skipToEnd();
    // For each frame.
    void cycle(double time, double frameDuration);
    // Whether the film is to wait at its first picture, as it may go on air next.
    void setIsCued(bool isCued);

    // ---- For the states, with the lock held

    HYMoviePlayerSource& source() const { return source_; }
    template <typename State, typename... Arguments> void enter(Arguments&&... arguments) {
        change(std::make_shared<State>(*this, std::forward<Arguments>(arguments)...));
    }
    // Ends the start before; `didOpen` or `didFail` of the state follows. The picture stays until the new one is there.
    void open(const MediaTime& place);
    void openLater();
    void close();
    void fail(const Error& error);
    void tellFailure(const Error& error);
    // Closing its file may hang.
    static void letGo(std::shared_ptr<MoviePlayback> playback);

private:
    // One opening of the file. Whoever holds another than the player's has been overtaken.
    struct Start {
        HYRenderingTarget target = HYRenderingTargetNone; // none: nothing is opened
        MediaTime place = MediaTime::zero();
    };
    using StartRef = std::shared_ptr<const Start>;
    struct Cue;
    using Opened = Result<std::shared_ptr<MoviePlayback>>;

    void rest(const MediaTime& place); // nobody shows it
    void change(std::shared_ptr<FilmState> next);
    void change(const Start& start);
    void didOpen(const Opened& opened, const StartRef& start);

    // On the source's queue.
    void follow(const StartRef& start);
    void updateCue();
    std::shared_ptr<MoviePlayback> takeCue();
    void hear(const StartRef& start);
    // Opens and reads the file on a queue of its own.
    void read(const StartRef& start, bool isAhead, std::function<void(const Opened&)> done);

    HYMoviePlayerSource& source_;
    std::atomic<bool> isCued_ = false;
    std::shared_ptr<Cue> cue_; // the queue's

    std::mutex soundMutex_; // for the next, and held while sound is handed on
    StartRef heard_;

    mutable std::recursive_mutex mutex_; // for the rest; never held while a file is read
    std::shared_ptr<FilmState> state_;
    StartRef start_;
    HYRenderingTarget followedTarget_ = HYRenderingTargetNone;
};

} // namespace vela
