// How the benchmarks of whole shows judge what was recorded.
#pragma once

#include "../tests/broadcast/Broadcast.h"
#include "Waiting.h"

#include <QRegularExpression>

namespace vela::testing {

inline QString rateText(const MediaTime& duration) {
    return QStringLiteral("%1/%2").arg(duration.timescale).arg(duration.value);
}

inline QList<double> numbersIn(const QString& text, const QString& pattern) {
    QList<double> numbers;
    for (const auto& match : QRegularExpression(pattern).globalMatch(text))
        numbers.append(match.captured(1).toDouble());
    return numbers;
}

// The most by which a flash is off its tone, in frames; positive when the picture is late.
inline double worstOffset(const QString& path, const MediaTime& frame) {
    const QString told = outputOf("ffmpeg -nostats -copyts -i " + path +
                                  " -vf blackdetect=d=0.1 -af silencedetect=n=-40dB:d=0.1 -f null -");
    const auto flashes = numbersIn(told, "black_end:([\\d.]+)"), tones = numbersIn(told, "silence_end: ([\\d.]+)");
    EXPECT_GE(std::min(flashes.size(), tones.size()), 4) << qPrintable(path);
    double worst = 0;
    for (qsizetype i = 0; i + 1 < tones.size(); ++i) { // the last one may be the end of the file
        double nearest = INFINITY;
        for (double flash : flashes)
            nearest = std::min(nearest, flash - tones[i], [](double a, double b) { return std::abs(a) < std::abs(b); });
        if (tones[i] > 0.3 && std::abs(nearest) > std::abs(worst)) worst = nearest;
    }
    return worst / frame.seconds();
}

// Flashes of 30 frames, with a tone while they last.
inline QString flashingFilm(const Clips& clips, const QString& name, const MediaTime& frame, int frames = 120) {
    return clips.make(
        name + ".mp4",
        QStringLiteral(
            "-f lavfi -i color=s=640x360:r=%1,trim=end_frame=%4,negate=enable='lt(mod(n,60),30)' "
            "-f lavfi -i aevalsrc='lt(mod(t,%2),%2/2)*sin(6283*t)/4':s=48000:d=%3 -g 30 -bf 0 -pix_fmt yuv420p")
            .arg(rateText(frame))
            .arg(60 * frame.seconds())
            .arg(frames * frame.seconds())
            .arg(frames));
}

// The numbers of recorded pictures that `Clips::numbered` has made; -1 for a mixture of two.
inline QList<int> recordedNumbers(const QString& path) {
    QList<int> numbers;
    for (const QByteArray& row : greyRows(path, 16)) {
        int number = 0;
        for (int bit = 0; bit < 16; ++bit) {
            const int grey = uint8_t(row[bit]);
            if (grey > 70 && grey < 185) number = -1;
            if (number >= 0) number |= (grey > 127) << bit;
        }
        numbers.append(number);
    }
    return numbers;
}

// How many pictures a second are the next in order, and how many are none of those that were sent.
inline void tellWhole(const char* what, const QList<int>& numbers, int rate) {
    qsizetype next = 0, mixed = numbers.count(-1);
    for (qsizetype i = 1; i < numbers.size(); ++i) next += numbers[i] == numbers[i - 1] + 1;
    const double seconds = double(numbers.size()) / rate;
    printf("%s: %.1f of %d new pictures a second, %lld combed or mixed of %lld\n", what, double(next) / seconds, rate,
           (long long)mixed, (long long)numbers.size());
    EXPECT_GE(double(next) / seconds, rate * 0.99);
    EXPECT_EQ(mixed, 0);
}

} // namespace vela::testing
