// The real program records a screen and a microphone, and plays them on a loudspeaker, with a real sound server. With
// each flash of the screen the microphone hears a click, beside a tone that never ends.
//
//     VELA_SOUND_SERVER   PulseAudio, or PipeWire
//     VELA_SOUND_BUFFER   frames, the program's "Audio buffer size"; 512
//     VELA_SOUND_SECONDS  how long it is recorded; 60
//     VELA_SOUND_STALLS   how often the server is held up for 0.15 s meanwhile
//     VELA_SOUND_DRIFT    by how many ppm the microphone and the loudspeaker are fast
#include "rehearsal/RecordingJudge.h"
#include "rehearsal/SteeredProgram.h"

#include "platform/audio/tests/VirtualMicrophone.h"
#include "platform/data/PropertyList.h"
#include "platform/frames/MediaTime.h"
#include "platform/testing/VirtualDesktop.h"
#include "platform/threads/HostClock.h"

#include <QDir>
#include <X11/Xlib.h>
#include <numbers>

namespace vela::testing {
namespace {

constexpr double Rate = 48000;
constexpr int Click = 2400; // frames

QString setting(const char* name, const char* usual) {
    return qEnvironmentVariable(qPrintable(QStringLiteral("VELA_SOUND_") + name), usual);
}

double medianOf(std::vector<double> values) {
    EXPECT_FALSE(values.empty());
    if (values.empty()) return NAN;
    std::ranges::nth_element(values, values.begin() + ptrdiff_t(values.size() / 2));
    return values[values.size() / 2];
}

double nearest(const std::vector<double>& times, double to) {
    const auto found = std::ranges::min_element(times, {}, [to](double time) { return std::abs(time - to); });
    return found == times.end() ? NAN : *found;
}

// The host time at which the recording began: no two clicks are as far apart as others.
double beginOf(const std::vector<double>& recorded, const std::vector<double>& heard) {
    double best = NAN, least = INFINITY;
    for (const double first : heard) {
        const double begin = first - recorded.at(1);
        std::vector<double> errors;
        for (const double click : recorded) errors.push_back(std::abs(nearest(heard, begin + click) - begin - click));
        const double error = medianOf(errors);
        if (error >= least) continue;
        best = begin;
        least = error;
    }
    return best;
}

// The whole screen, dark but for flashes.
class Lamp {
public:
    Lamp() {
        const int screen = DefaultScreen(display_);
        window_ = XCreateSimpleWindow(display_, DefaultRootWindow(display_), 0, 0, 1280, 800, 0, 0,
                                      BlackPixel(display_, screen));
        XSetWindowAttributes free{};
        free.override_redirect = True;
        XChangeWindowAttributes(display_, window_, CWOverrideRedirect, &free);
        XMapRaised(display_, window_);
        XSync(display_, False);
    }
    ~Lamp() { XCloseDisplay(display_); }
    void light(bool isOn) {
        const int screen = DefaultScreen(display_);
        XSetWindowBackground(display_, window_, isOn ? WhitePixel(display_, screen) : BlackPixel(display_, screen));
        XClearWindow(display_, window_);
        XSync(display_, False);
    }

private:
    Display* const display_ = XOpenDisplay(nullptr);
    Window window_ = 0;
};

// When each click begins, in host time.
class Ear {
public:
    Ear(PulseAudioDevices& devices, const QString& uid) {
        auto recording = devices.run(devices.deviceForUid(uid)->id, AudioDevices::Input,
                                     [this](const AudioTimeStamp& time, uint32_t frames, const AudioBufferList& list) {
                                         hear(time, frames, list[1].samples());
                                     });
        recording_ = std::move(*recording);
    }
    std::vector<double> clicks() const {
        std::lock_guard lock(mutex_);
        return clicks_;
    }

private:
    // Several buffers may come at once, or late, but none is early: the least late one of the last two seconds tells
    // the device's time.
    void hear(const AudioTimeStamp& time, uint32_t frames, const float* samples) {
        std::lock_guard lock(mutex_);
        if (time.sampleTime >= secondEnds_) {
            before_ = std::exchange(least_, INFINITY);
            secondEnds_ = time.sampleTime + Rate;
        }
        least_ = std::min(least_, double(time.hostTime) / 1e9 - (time.sampleTime + frames) / Rate);
        const double deviceBegan = std::min(before_, least_);
        for (uint32_t f = 0; f < frames; ++f) {
            if (std::abs(samples[f]) < 0.1) continue;
            const double now = deviceBegan + (time.sampleTime + f) / Rate;
            if (now - last_ > 0.2) clicks_.push_back(now);
            last_ = now;
        }
    }

    mutable std::mutex mutex_;
    std::vector<double> clicks_;
    double least_ = INFINITY, before_ = INFINITY; // of this second and the one before
    double secondEnds_ = 0;                       // sample time
    double last_ = 0;
    Token recording_;
};

std::vector<double> clicksIn(const QString& recording) {
    QProcess reader;
    reader.start("ffmpeg", {"-v", "error", "-i", recording, "-vn", "-af", "pan=1c|c0=c1", "-f", "f32le", "-"});
    EXPECT_TRUE(reader.waitForFinished(600'000));
    const QByteArray bytes = reader.readAllStandardOutput();
    const std::span samples(reinterpret_cast<const float*>(bytes.constData()), size_t(bytes.size()) / sizeof(float));
    std::vector<double> clicks;
    double last = -1;
    for (size_t f = 0; f < samples.size(); ++f) {
        if (std::abs(samples[f]) < 0.1) continue;
        if (double(f) / Rate - last > 0.2) clicks.push_back(double(f) / Rate);
        last = double(f) / Rate;
    }
    return clicks;
}

std::vector<double> flashesIn(const QString& recording) {
    QProcess reader;
    // A picture that is missing is repeated, and so each has its time.
    reader.start("ffmpeg", {"-v", "error", "-i", recording, "-an", "-vf", "scale=1:1:flags=area", "-fps_mode", "cfr",
                            "-r", QString::number(RecordingJudge::rate), "-pix_fmt", "gray", "-f", "rawvideo", "-"});
    EXPECT_TRUE(reader.waitForFinished(600'000));
    const QByteArray greys = reader.readAllStandardOutput();
    std::vector<double> flashes;
    for (qsizetype i = 1; i < greys.size(); ++i)
        if (uint8_t(greys[i]) > 127 && uint8_t(greys[i - 1]) <= 127)
            flashes.push_back(double(i) / RecordingJudge::rate);
    return flashes;
}

struct SoundTrial : ::testing::Test {
    const QTemporaryDir folder{"/tmp/velaCastSoundTrial-XXXXXX"};
    const int seconds = setting("SECONDS", "60").toInt(), stalls = setting("STALLS", "0").toInt();
    const VirtualDesktop desktop;
    SoundServer server{setting("SERVER", "PulseAudio") == "PipeWire" ? SoundServer::PipeWire : SoundServer::PulseAudio,
                       "front-left,front-right", setting("DRIFT", "0").toDouble()};

    QString emptyShow() const {
        const QString show = folder.filePath("Sound.hyshow");
        QProcess::execute("cp",
                          {"-r", qEnvironmentVariable("VELA_SOURCE_DIR") + "/resources/Templates/Blank.hyshow", show});
        QVariantMap document = readDictionaryFile(show + "/Document.plist").valueOr({});
        QVariantMap state = document["documentState"].toMap();
        state["showController"] = QVariantMap{
            {"showSettings", QVariantMap{{"width", 640},
                                         {"height", 360},
                                         {"frameRate", MediaTime(1, RecordingJudge::rate).toDictionary()}}}};
        document["documentState"] = state;
        EXPECT_TRUE(writePropertyListFile(show + "/Document.plist", document));
        return show;
    }
};

TEST_F(SoundTrial, StaysInTime) {
    const auto devices = std::make_shared<PulseAudioDevices>(server.address());
    ASSERT_TRUE(spinUntil([&] { return devices->deviceForUid("nowhere.monitor").has_value(); }, 30000));
    std::atomic<double> nextFlash{0};
    int64_t click = 0, pause = 90000; // when the latest was made, and until the next
    const VirtualMicrophone microphone(server, devices, [&](int64_t time, uint32_t frames, float* left, float* right) {
        constexpr double turn = 2 * std::numbers::pi / Rate;
        for (uint32_t f = 0; f < frames; ++f, ++time) {
            if (time - click == pause) {
                click = time;
                pause = 90000 + click * 7919 % 21001; // never the same again, so that each click is known
                nextFlash = hostSeconds() + 0.05;
            }
            left[f] = float(0.2 * std::sin(turn * RecordingJudge::pitch * double(time % 48000)));
            right[f] = click && time - click < Click ? float(0.5 * std::cos(turn * 3000 * double(time))) : 0;
        }
    });
    const Ear atMicrophone(*devices, microphone.uid), atLoudspeaker(*devices, "nowhere.monitor");

    qputenv("QT_QPA_PLATFORM", "offscreen"); // its window would hide the lamp
    SteeredProgram program(folder.filePath("home"), emptyShow(),
                           {{"HYUserDefaultsAudioGraphBufferSizeKey", setting("BUFFER", "512").toInt()}});
    const auto add = [&](const char* collection, const QVariantMap& attributes) {
        const QVariantMap made = program.ask(collection, "POST", attributes).data.toMap();
        return std::pair(made["id"].toString(), made["links"].toMap()["self"].toString());
    };
    const auto putOnAir = [&](const char* kind, const char* input, const QString& source) {
        const QString layer = add("/layers", {{"layerType", QString("com.nemba.marbeck.layer.") + kind},
                                              {"input-values", QVariantMap{{input, source}}}})
                                  .second;
        EXPECT_EQ(program.ask(layer + "/setLive").status, 200);
    };
    const auto start = [&](const char* kind, const QVariantMap& settings) {
        const QString output =
            add("/output-destinations",
                {{"output-destination-type", QString("com.nemba.velaCast.outputDestination.") + kind},
                 {"settings", settings}})
                .second;
        EXPECT_EQ(program.ask(output + "/setLive").status, 200);
        return output;
    };
    putOnAir("singlevideo", "hyIn_VideoSourceAImage",
             add("/sources", {{"source-type", "com.nemba.velaCast.sources.screenCaptureSource"}}).first);
    putOnAir("audioonly", "hyIn_Source_TypeAudio",
             add("/sources",
                 {{"source-type", "com.nemba.velaCast.sources.deviceAudioSource"}, {"audio-device-id", microphone.uid}})
                 .first);
    start("audio", {{"device", "nowhere"}});
    Lamp lamp;
    std::this_thread::sleep_for(std::chrono::seconds(5)); // it begins

    QProcess references[2];
    const QString atBothEnds[] = {folder.filePath("microphone.wav"), folder.filePath("loudspeaker.wav")};
    references[0].start("parec", {"--device=" + microphone.uid, "--file-format=wav", atBothEnds[0]});
    references[1].start("parec", {"--device=nowhere.monitor", "--file-format=wav", atBothEnds[1]});
    const QString take = start("fileRecording", {{"location", folder.path()}, {"filename", "take"}});
    const double begin = hostSeconds(), end = begin + seconds;
    double nextStall = stalls ? begin + 10 : INFINITY;
    std::vector<double> flashes;
    double flashed = 0;
    while (hostSeconds() < end) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        if (hostSeconds() > nextStall) {
            server.stall(150);
            nextStall += (seconds - 20.0) / stalls;
        }
        if (nextFlash == flashed || hostSeconds() < nextFlash) continue;
        flashed = nextFlash;
        lamp.light(true);
        flashes.push_back(hostSeconds());
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        lamp.light(false);
    }
    EXPECT_EQ(program.ask(take + "/setOff").status, 200);
    for (auto& reference : references) {
        reference.terminate();
        reference.waitForFinished();
    }
    EXPECT_EQ(program.quit().toStdString(), "");

    const QString recording = folder.filePath("take.mov");
    const auto heard = atMicrophone.clicks(), played = atLoudspeaker.clicks(), recorded = clicksIn(recording);
    ASSERT_GT(recorded.size(), 10u);
    const double recordedFrom = beginOf(recorded, heard);
    const std::vector<double> shown = flashesIn(recording);
    std::vector<double> lates, ways, places, pictures;
    for (const double flash : shown) {
        const double lit = nearest(flashes, recordedFrom + flash), sounded = nearest(heard, lit);
        const double place = nearest(recorded, sounded - recordedFrom);
        lates.push_back((place - flash - (sounded - lit)) * 1000);
        places.push_back(place - sounded);
        pictures.push_back(flash - lit);
    }
    for (const double sounded : heard)
        if (sounded > begin && sounded < end - 1) ways.push_back((nearest(played, sounded + 0.1) - sounded) * 1000);
    ASSERT_GT(lates.size(), 10u);
    ASSERT_GT(ways.size(), 10u);
    const auto first = [](const std::vector<double>& all) { return medianOf({all.begin(), all.begin() + 5}); };
    const auto last = [](const std::vector<double>& all) { return medianOf({all.end() - 5, all.end()}); };
    const auto spread = [](const std::vector<double>& all) {
        const auto [least, most] = std::ranges::minmax(all);
        return (most - least) * 1000;
    };
    const double drift = (last(places) - first(places)) / seconds * 1e6;
    const QStringList faults = RecordingJudge::faultsOfSound(recording),
                      usual = RecordingJudge::faultsOfSound(atBothEnds[0]),
                      audible = RecordingJudge::faultsOfSound(atBothEnds[1]);
    qInfo(
        "A click is %.0f ms later than its flash, at last %.0f ms, single ones %.0f to %.0f ms. Flashes alone vary by "
        "%.0f ms, and clicks by %.0f ms. From the microphone to the loudspeaker it takes %.0f ms, at last %.0f ms. The "
        "speed is %+.1f ppm off. %d faults of the recorded sound, %d of the loudspeaker's, %d of the microphone's.",
        medianOf(lates), last(lates), std::ranges::min(lates), std::ranges::max(lates), spread(pictures),
        spread(places), first(ways), last(ways), drift, int(faults.size()), int(audible.size()), int(usual.size()));
    if (qEnvironmentVariableIsSet("VELA_SOUND_VERBOSE"))
        for (size_t i = 0; i < lates.size(); ++i)
            qInfo("%.2f s: click %+.1f ms later; picture %+.1f, sound %+.1f ms", shown[i], lates[i],
                  (pictures[i] - pictures[0]) * 1000, (places[i] - places[0]) * 1000);
    EXPECT_LT(std::abs(last(lates)), 40);
    EXPECT_LT(last(ways), first(ways) + 30);
    EXPECT_LT(std::abs(drift), 20 * std::max(1.0, 300.0 / seconds));
    if (stalls) return;
    EXPECT_LE(faults.size(), usual.size()) << faults.join('\n').toStdString();
    EXPECT_LE(audible.size(), usual.size()) << audible.join('\n').toStdString();
}

} // namespace
} // namespace vela::testing
