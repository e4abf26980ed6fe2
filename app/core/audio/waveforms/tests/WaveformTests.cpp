#include "app/core/audio/waveforms/HYAudioWaveformGenerator.h"
#include "platform/testing/Testing.h"

#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <cmath>
#include <gtest/gtest.h>

using namespace vela;
using vela::testing::spinUntil;

namespace {

struct Listener : LXAudioWaveformBufferDelegate {
    void didLoadAudioWaveformBuffer(LXAudioWaveformBuffer&, double rate, const LXTimeRange&, uint64_t first,
                                    uint64_t count) override {
        loads.push_back({rate, double(first), double(count)});
    }
    void didEnhanceAudioWaveformBuffer(LXAudioWaveformBuffer&) override { ++enhanced; }
    std::vector<std::array<double, 3>> loads;
    int enhanced = 0;
};

struct Waveform : ::testing::Test {
    // A second of sound that is quiet, then loud, at 44100 Hz.
    Waveform() {
        const QString path = folder.filePath("steps.wav");
        EXPECT_EQ(
            QProcess::execute("ffmpeg", {"-nostdin", "-loglevel", "error", "-f", "lavfi", "-i",
                                         "aevalsrc='if(lt(t,0.5),0.125,0.5)*sin(2*PI*1000*t)':s=44100:d=1", path}),
            0);
        buffer = LXAudioWaveformBuffer::initBugFixedWaveformBufferWithURL(QUrl::fromLocalFile(path));
        buffer->setDelegate(listener);
    }
    QTemporaryDir folder;
    Ref<LXAudioWaveformBuffer> buffer;
    std::shared_ptr<Listener> listener = std::make_shared<Listener>();
};

} // namespace

TEST_F(Waveform, HoldsThePeakOfEachStep) {
    EXPECT_DOUBLE_EQ(buffer->duration(), 1);
    buffer->loadWaveformWithSampleRate(0, {0, 1});
    buffer->loadWaveformWithSampleRate(441, {-1, 1});
    buffer->loadWaveformWithSampleRate(441, {0, 0});
    buffer->loadWaveformWithSampleRate(100, {0, 1}); // overtaken by the next one
    buffer->loadWaveformWithSampleRate(441, {0, 1});
    ASSERT_TRUE(spinUntil([&] { return !listener->loads.empty(); }));
    ASSERT_EQ(listener->loads.size(), 1u);
    EXPECT_EQ(listener->loads[0], (std::array<double, 3>{441, 0, 441}));
    const QByteArray& values = buffer->sampleData();
    ASSERT_EQ(values.size(), 441);
    EXPECT_EQ(values[0], 0);
    EXPECT_NEAR(values[100], 16, 1);
    EXPECT_NEAR(values[300], 64, 1);

    buffer->enhanceWaveformWithInterval(0.1, 0);
    ASSERT_TRUE(spinUntil([&] { return listener->enhanced > 0; }));
    EXPECT_NEAR(buffer->sampleData()[100], 64, 2);
    EXPECT_NEAR(buffer->sampleData()[300], 64, 2);
}

TEST_F(Waveform, ALoadOfARangeKeepsTheRest) {
    buffer->loadWaveformWithSampleRate(441, {0, 1});
    ASSERT_TRUE(spinUntil([&] { return listener->loads.size() == 1; }));
    buffer->loadWaveformWithSampleRate(441, {0.5, 0.25});
    ASSERT_TRUE(spinUntil([&] { return listener->loads.size() == 2; }));
    EXPECT_EQ(listener->loads[1], (std::array<double, 3>{441, 221, 110}));
    EXPECT_EQ(buffer->sampleData()[221], 0); // a load begins with nothing
    EXPECT_NEAR(buffer->sampleData()[100], 16, 1);
    EXPECT_NEAR(buffer->sampleData()[300], 64, 1);
}

TEST_F(Waveform, IsDrawnInsideTheHost) {
    QWidget host;
    host.resize(200, 64);
    auto generator = std::make_shared<HYAudioWaveformGenerator>(buffer->url());
    generator->fillWithWaveform(host);
    generator->fillWithWaveform(host);
    const auto views = host.findChildren<LXAudioWaveformBufferView*>();
    ASSERT_EQ(views.size(), 1);
    ASSERT_TRUE(spinUntil([&] { return views[0]->waveformBuffer != nullptr; }));
    auto isWave = [&](int x, int y) {
        return views[0]->grab().toImage().pixelColor(x, y).blue() < 170; // darker than the ground
    };
    // Three quarters of the time is half of the height, a quarter an eighth, about the middle.
    EXPECT_TRUE(isWave(150, 32 - 14));
    EXPECT_TRUE(isWave(150, 32 + 13));
    EXPECT_FALSE(isWave(150, 32 - 18));
    EXPECT_TRUE(isWave(50, 32 - 2));
    EXPECT_FALSE(isWave(50, 32 - 8));
    host.show();
    host.resize(300, 64);
    EXPECT_EQ(views[0]->width(), 300);
}
