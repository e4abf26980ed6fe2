#pragma once

#include "extension/cardencoder/PictureLook.h"

#include <QByteArray>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

namespace vela {

// Compares a stream with what it was made from, on a thread that goes behind others. Where it can't keep up, it goes on
// with the next key frame.
class StreamWatch {
public:
    StreamWatch();
    ~StreamWatch();
    void add(const QByteArray& packet, bool isKeyFrame, const DistantView& original);
    // Whether several pictures in a row were wrong.
    bool hasSeenWrongPictures() const { return wrongInRow_ == mostInRow; }

private:
    static constexpr int mostInRow = 3; // one may be coarse after a cut
    struct Packet {
        QByteArray bytes;
        DistantView original;
    };
    void run();

    std::atomic<int> wrongInRow_ = 0;
    std::mutex mutex_; // guards the next two
    std::deque<Packet> waiting_;
    bool isEnding_ = false;
    std::condition_variable changed_;
    std::thread thread_;
};

} // namespace vela
