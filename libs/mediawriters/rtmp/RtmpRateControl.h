#pragma once

#include "libs/mediawriters/NMMOWriterStatisticsDictionary.h"

namespace vela {

// Fits a stream to what the network carries: first the pictures get fewer bits, then some are left out. Sound always
// goes through, so room is kept for it. A network that pauses once is no slow one: the rate stays as it is. One that
// pauses again and again carries what it does on average. Where it was too slow is remembered: from there on more is
// tried in small steps, and less often each time that it fails. Knows nothing of who encodes. Rates in bit/s.
class RtmpRateControl {
public:
    RtmpRateControl(int64_t requestedRate, int64_t soundRate);

    // Once a second, with the bytes that wait and those that went out since. Of the rate, pictures that come more
    // slowly than the encoder expects can use only a share. Answers the rate for the encoder.
    int64_t update(int64_t waitingBytes, int64_t sentBytes, double usableShare = 1);

    enum class Verdict { Send, Drop, DropWithAllWaiting };
    // For each coded picture. After a dropped one nothing makes sense until the next key frame; ask the encoder for one
    // when all that waits goes.
    Verdict judge(bool isKeyFrame, int64_t waitingBytes);

    int64_t rate() const { return rate_; }
    void setRate(int64_t rate) { rate_ = rate; }
    StreamState state() const { return state_; }

private:
    // What the network has done since it began to leave something behind.
    struct Jam {
        bool hasPaused = false;
        int seconds = 0; // without its first pause
        int64_t carried = 0;
    };

    double secondsIn(int64_t bytes) const; // at the present rate
    int64_t rateFitting(int64_t carried) const;
    void lower(int64_t rate);
    void raise();

    const int64_t requestedRate_, soundRate_;
    int64_t rate_;
    Jam jam_;
    int64_t lastCarried_ = 0;
    int calmSeconds_ = 0;
    int64_t limit_ = 0;     // what the network carried when it was too slow; 0 after it has done better
    bool isTrying_ = false; // more than it did then
    int patience_ = 0;      // s before that
    bool isDropping_ = false, hasDropped_ = false; // the latter since the last update
    StreamState state_ = StreamState::Normal;
};

} // namespace vela
