#include "RecordingJudge.h"

#include "platform/media/tests/Clips.h"

#include <complex>
#include <numbers>

namespace vela::testing {

namespace {

constexpr int soundRate = 48000;
constexpr double pi = std::numbers::pi;

QByteArray madeBy(const QString& command) {
    QProcess process;
    process.start("sh", {"-c", command});
    EXPECT_TRUE(process.waitForFinished(1'800'000) && process.exitCode() == 0)
        << process.readAllStandardError().right(2000).constData();
    return process.readAllStandardOutput();
}

QString at(double seconds) {
    return QStringLiteral("%1 s: ").arg(seconds, 0, 'f', 3);
}

} // namespace

QString RecordingJudge::film() {
    return Clips::numbered(QString::number(rate), rate * seconds) +
           QStringLiteral(" -f lavfi -i aevalsrc=sin(2*PI*%1*t)/8:s=%2:d=%3 -c:v libx264 -preset veryfast -g 30 "
                          "-c:a pcm_s16le -ac 2")
               .arg(pitch)
               .arg(soundRate)
               .arg(seconds);
}

// Where a frame is missing the one before it counts again, so that the times stay right.
RecordingJudge::RecordingJudge(const QString& recording) {
    constexpr int filmColumns = 16, cameraColumns = 20;
    const QByteArray greys =
        madeBy(QStringLiteral(
                   "ffmpeg -v error -i '%1' -an -vf 'fps=%2,split[a][b];"
                   "[a]crop=iw/4:ih/4:0:0,crop=iw:ih/2,format=gray,scale=%3:1:flags=area[film];"
                   "[b]crop=iw/4:ih/4:iw*3/4:ih*3/4,crop=iw:ih/16:0:ih/32,format=gray,scale=%4:1:flags=area[camera];"
                   "[film][camera]hstack' -fps_mode passthrough -pix_fmt gray -f rawvideo -")
                   .arg(recording)
                   .arg(rate)
                   .arg(filmColumns)
                   .arg(cameraColumns));
    const auto numberAt = [&](qsizetype begin, int columns) {
        int number = 0;
        for (int bit = 0; bit < columns; ++bit) number |= (uint8_t(greys[begin + bit]) > 127) << bit;
        return number;
    };
    for (qsizetype row = 0; row + filmColumns + cameraColumns <= greys.size(); row += filmColumns + cameraColumns) {
        film_.append(numberAt(row, filmColumns));
        camera_.append(numberAt(row + filmColumns, cameraColumns));
    }
}

QStringList RecordingJudge::faultsOfPictures(bool isExact) const {
    constexpr int count = rate * seconds;
    QStringList faults;
    for (qsizetype i = 1; i < film_.size(); ++i) {
        const int step = (film_[i] - film_[i - 1] + count) % count;
        const bool isRight = film_[i] < count && (isExact ? step == 1 : step < count / 2);
        if (!isRight)
            faults.append(at(double(i) / rate) + QStringLiteral("%1 follows %2").arg(film_[i]).arg(film_[i - 1]));
    }
    return faults;
}

QStringList RecordingJudge::pausesIn(const QList<int>& numbers) {
    QStringList pauses;
    qsizetype last = 0; // when it counted on
    for (qsizetype i = 1; i <= numbers.size(); ++i) {
        const int step = i < numbers.size() ? numbers[i] - numbers[i - 1] : 1;
        if (step < 1 || step > 3) continue;
        if (i - last > rate)
            pauses.append(at(double(last) / rate) +
                          QStringLiteral("nothing new for %1 s").arg(double(i - last) / rate, 0, 'f', 1));
        last = i;
    }
    return pauses;
}

QStringList RecordingJudge::faultsOfSound(const QString& recording) {
    const QByteArray samples =
        madeBy("ffmpeg -v error -i '" + recording + "' -vn -af 'pan=1c|c0=c0' -ar 48000 -f s16le -");
    const auto* sound = reinterpret_cast<const int16_t*>(samples.constData());
    const qsizetype count = samples.size() / 2;
    constexpr int slice = 960, hop = 240; // samples: 20 and 5 ms
    constexpr double angle = 2 * pi * pitch / soundRate;
    std::vector<std::complex<double>> wave(slice);
    for (int i = 0; i < slice; ++i)
        wave[size_t(i)] = std::polar((1 - std::cos(2 * pi * (i + 0.5) / slice)) / slice, -angle * i);
    std::vector<std::complex<double>> tones;
    for (qsizetype begin = 0; begin + slice <= count; begin += hop) {
        std::complex<double> sum;
        for (int i = 0; i < slice; ++i) sum += wave[size_t(i)] * double(sound[begin + i]);
        tones.push_back(sum * 2.0 / 32768.0);
    }
    std::vector<double> levels;
    for (const auto& tone : tones) levels.push_back(std::abs(tone));
    if (levels.empty()) return {"There is no sound."};
    std::ranges::nth_element(levels, levels.begin() + ptrdiff_t(levels.size() / 2));
    const double usual = levels[levels.size() / 2];

    QStringList faults;
    if (usual < 0.05) faults.append(QStringLiteral("The tone has a level of %1 only.").arg(usual));
    size_t begin = 0; // of a fault that goes on
    for (size_t i = 1; i < tones.size(); ++i) {
        const double level = std::abs(tones[i]) / usual;
        const double leap = std::arg(tones[i] * std::conj(tones[i - 1]) * std::polar(1.0, -angle * hop));
        const bool isWrong = std::abs(level - 1) > 0.2 || std::abs(leap) > 0.2;
        if (isWrong && begin == 0) begin = i;
        if (isWrong || begin == 0) continue;
        const auto [least, most] =
            std::minmax_element(&tones[begin], &tones[i], [](auto a, auto b) { return std::abs(a) < std::abs(b); });
        const double turned =
            std::arg(tones[i] * std::conj(tones[begin - 1]) * std::polar(1.0, -angle * hop * double(i - begin + 1)));
        faults.append(at(double(begin) * hop / soundRate) +
                      QStringLiteral("for %1 ms a level from %2 to %3, after which the phase has moved by %4")
                          .arg(double(i - begin) * hop * 1000 / soundRate)
                          .arg(std::abs(*least) / usual, 0, 'f', 2)
                          .arg(std::abs(*most) / usual, 0, 'f', 2)
                          .arg(turned, 0, 'f', 2));
        begin = 0;
    }
    return faults;
}

} // namespace vela::testing
