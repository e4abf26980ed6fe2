#include "app/core/audio/players/DeviceSampleBufferPlayer.h"
#include "app/core/audio/players/HYPlayerTap.h"
#include "app/core/audio/players/TappablePreviewPlayer.h"
#include "platform/audio/SimulatedAudioDevices.h"
#include "platform/media/PreviewPlayer.h"
#include "platform/testing/Testing.h"

#include <QProcess>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vela;
using namespace vela::testing;

namespace {

// Halves the left channel and takes the right one away.
class Monitor : public Object, public HYPlayerTapDelegate {
public:
    void playerTapDidPrepare(const Ref<HYPlayerTap>&, const AudioStreamDescription& format) override {
        rate = format.sampleRate;
    }
    void playerTapDidFinalize(const Ref<HYPlayerTap>&) override { isOver = true; }
    void playerTapProcess(const AudioBufferList& buffers, const AudioStreamDescription&, uint32_t frames) override {
        for (uint32_t i = 0; i < frames; ++i) {
            left.push_back(buffers[0].samples()[i] /= 2);
            buffers[1].samples()[i] = 0;
        }
    }
    std::vector<float> left;
    double rate = 0;
    bool isOver = false;
};

class PreviewTap : public ::testing::Test {
protected:
    PreviewTap() { AudioDevices::setShared(devices); }
    ~PreviewTap() override { AudioDevices::setShared(nullptr); }

    QString film(const QStringList& inputs) {
        QStringList arguments{"-nostdin", "-y", "-loglevel", "error"};
        for (const auto& input : inputs) arguments += {"-f", "lavfi", "-i", input};
        const QString path = folder.filePath("film.mov");
        EXPECT_EQ(QProcess::execute("ffmpeg", arguments + QStringList{"-c:a", "pcm_s16le", path}), 0);
        return path;
    }

    const QTemporaryDir folder;
    const std::shared_ptr<SimulatedAudioDevices> devices = std::make_shared<SimulatedAudioDevices>();
};

} // namespace

TEST_F(PreviewTap, TheDeviceGetsWhatTheTapLeaves) {
    const auto preview = make<PreviewPlayer>(film({"testsrc=s=64x64:d=1", "sine=r=48000:d=1"}));
    TappablePreviewPlayer tappable(preview);
    auto tap = HYPlayerTap::create(tappable);
    ASSERT_TRUE(tap);
    const auto monitor = make<Monitor>();
    tap->setDelegate(monitor);
    std::vector<std::pair<SampleBufferRef, uint64_t>> sounds;
    preview->setAudioHandler([&](const SampleBufferRef& sound, uint64_t due) { sounds.emplace_back(sound, due); });
    bool hasEnded = false;
    preview->setEndHandler([&] { hasEnded = true; });
    preview->play();
    ASSERT_TRUE(spinUntil([&] { return hasEnded && monitor->rate == 48000; }));
    ASSERT_EQ(monitor->left.size(), 48000u);
    ASSERT_FALSE(sounds.empty());

    // The device lives through the same time afterwards, so that no delay of this machine is heard.
    std::vector<float> left, right;
    const uint64_t begin = devices->now();
    const auto id = devices->plugIn({.uid = "speakers", .name = "Speakers", .outputChannels = 2, .sampleRate = 48000});
    devices->setSignal(id, AudioDevices::Output,
                       [&](const AudioTimeStamp&, uint32_t frames, const AudioBufferList& heard) {
                           left.insert(left.end(), heard[0].samples(), heard[0].samples() + frames);
                           right.insert(right.end(), heard[1].samples(), heard[1].samples() + frames);
                       });
    const auto speakers = make<DeviceSampleBufferPlayer>();
    speakers->enablePlayout(true);
    constexpr double wait = 0.1; // it begins in the middle of a buffer, and so needs no seam
    for (const auto& [sound, due] : sounds)
        speakers->enqueueForHostTime(sound, begin + uint64_t(wait * 1e9) + due - sounds.front().second);
    devices->advance(wait + 1.1);

    // The device's own rate may move the samples by a fraction of one.
    const auto isHeard = [](float sample) { return sample > 0.01f; };
    const auto first = std::find_if(left.begin(), left.end(), isHeard);
    const auto expected = std::find_if(monitor->left.begin(), monitor->left.end(), isHeard);
    EXPECT_NEAR(double(first - left.begin()) / 48000, wait, 0.012) << "within a buffer of the device";
    ASSERT_GE(left.end() - first, 47000);
    float difference = 0;
    for (int i = 0; i < 47000; ++i) difference = std::max(difference, std::abs(first[i] - expected[i]));
    EXPECT_LT(difference, 0.008f);
    EXPECT_NEAR(*std::max_element(first, left.end()), 0.0625f, 0.001f);
    EXPECT_EQ(std::count(right.begin(), right.end(), 0.0f), std::ptrdiff_t(right.size()));

    EXPECT_FALSE(monitor->isOver);
    tappable.setAudioTap(nullptr);
    EXPECT_TRUE(spinUntil([&] { return monitor->isOver; }));
}

TEST_F(PreviewTap, AFilmWithoutSoundHasNone) {
    TappablePreviewPlayer silent(make<PreviewPlayer>(film({"testsrc=s=64x64:d=0.2"})));
    EXPECT_FALSE(HYPlayerTap::create(silent));
    TappablePreviewPlayer missing(make<PreviewPlayer>("/nowhere/film.mov"));
    EXPECT_FALSE(HYPlayerTap::create(missing));
}
