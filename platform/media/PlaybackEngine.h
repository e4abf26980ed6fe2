#pragma once

#include "platform/media/AssetReader.h"
#include "platform/threads/OwnedThread.h"

#include <condition_variable>

namespace vela {

// The thread behind a preview player: reads the file and hands on pictures and sound when they are due.
class PlaybackEngine : public std::enable_shared_from_this<PlaybackEngine> {
public:
    using VideoHandler = std::function<void(const SampleBufferRef& picture)>;
    using AudioHandler = std::function<void(const SampleBufferRef& sound, uint64_t hostTime)>;

    // Called on the thread. Set before the start.
    struct Events {
        std::function<void()> started; // the first picture or sound is out
        std::function<void()> ended;
        std::function<void(const Error& error)> failed;
    };

    PlaybackEngine(const QString& path, Events events) : path_(path), events_(std::move(events)) {}
    void start();
    // Returns when no handler runs any more, unless called by one. The thread ends by itself: its file may not answer.
    void stop();

    void setRate(double rate);
    // `done` is called once, on the thread or on the caller's: false when another seek came first.
    void seek(const MediaTime& time, std::function<void(bool finished)> done);
    MediaTime currentTime() const;
    void setEndTime(const MediaTime& time);
    void setVideoHandler(VideoHandler handler);
    void setAudioHandler(AudioHandler handler);

private:
    struct Run;
    void serve();
    void perform(double rate, const MediaTime& from, uint64_t order);
    Result<void> showStill(const MediaTime& time);
    Result<void> prepare(Run& run);
    void play(Run& run);
    void end(const Run& run);
    bool isOvertaken(uint64_t order) const { return order_ != order; }
    void waitUntil(uint64_t hostTime, uint64_t order);
    void give(const SampleBufferRef& sample, uint64_t hostTime);
    MediaTime positionNow() const; // with the mutex held

    const QString path_;
    const Events events_;
    OwnedThread thread_;
    AssetRef asset_;    // opened by the thread
    std::mutex giving_; // held while a handler runs; taken before the other

    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::atomic<uint64_t> order_{0}; // counts what the owner asks for; the thread drops its work when it changes
    bool stops_ = false;
    double rate_ = 0;
    MediaTime position_ = MediaTime::zero(), endTime_ = MediaTime::positiveInfinity();
    uint64_t runningSince_ = 0; // host time at which `position_` was; 0 while standing still
    std::function<void(bool)> sought_;
    VideoHandler video_;
    AudioHandler audio_;
};

} // namespace vela
