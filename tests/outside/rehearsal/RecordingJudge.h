#pragma once

#include <QStringList>

namespace vela::testing {

// A film that shows its number in the program's upper left quarter, and sounds, is recorded all evening. Other programs
// read the recording, and this compares it with what it should be.
struct RecordingJudge {
    static constexpr int pitch = 2010; // Hz: buffers hold no whole number of waves, and sync tests beep at 1000
    static constexpr int rate = 30, seconds = 20;

    // The arguments for ffmpeg that make the film. It has no seam when it is repeated.
    static QString film();

    explicit RecordingJudge(const QString& recording);
    double duration() const { return frames_.size() / double(rate); }
    // Each with the time at which it was found. `isExact`: every frame has to be there, once.
    QStringList faultsOfPictures(bool isExact) const;
    // Where the tone of a file, on its left channel, is weak, or does not go on in its phase.
    static QStringList faultsOfSound(const QString& recording);

private:
    QList<int> frames_;
};

} // namespace vela::testing
