#pragma once

#include <QStringList>

namespace vela::testing {

// A film that shows its number in the program's upper left quarter, and sounds, is recorded all evening, with a camera
// in the lower right quarter that counts, too. Other programs read the recording, and this compares it with what it
// should be.
struct RecordingJudge {
    static constexpr int pitch = 2010; // Hz: buffers hold no whole number of waves, and sync tests beep at 1000
    static constexpr int rate = 30, seconds = 20;

    // The arguments for ffmpeg that make the film. It has no seam when it is repeated.
    static QString film();

    explicit RecordingJudge(const QString& recording);
    double duration() const { return film_.size() / double(rate); }
    // Each fault begins with the time at which it was found. `isExact`: every frame has to be there, once.
    QStringList faultsOfPictures(bool isExact) const;

    // Where one of the two did not count on for longer than a second.
    QStringList pausesOfFilm() const { return pausesIn(film_); }
    QStringList pausesOfCamera() const { return pausesIn(camera_); }

    // Where the tone of a file, on its left channel, is weak, or does not go on in its phase.
    static QStringList faultsOfSound(const QString& recording);

private:
    static QStringList pausesIn(const QList<int>& numbers);
    QList<int> film_, camera_;
};

} // namespace vela::testing
