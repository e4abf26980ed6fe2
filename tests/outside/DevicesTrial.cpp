// Whole shows with real devices. The camera's trial runs in the virtual machine; the microphone's judges times, and so
// wants a quiet machine.
#include "../broadcast/Broadcast.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/sources/SourceKind.h"
#include "app/kinds/devices/CaptureFormats.h"
#include "app/kinds/devices/HYDeviceManager.h"
#include "app/kinds/devices/cameras/NMMAVCaptureDevice.h"
#include "app/kinds/devices/sources/HYDeviceVideoSource.h"
#include "platform/audio/PulseAudioDevices.h"
#include "platform/capture/SimulatedCameras.h"
#include "platform/testing/SoundServer.h"

#include <QDir>

namespace vela::testing {
namespace {

struct DevicesTrial : Broadcast {
    static bool shell(const QString& command) { return QProcess::execute("sh", {"-c", command}) == 0; }

    Ref<HYDeviceVideoSource> addCamera() {
        const auto templates = SourceKind::allTemplates();
        const auto source = std::ranges::find(templates, "Camera", &SourceTemplateRecord::name)->instantiate(show, 1);
        show->sourceRepository->insertSource(source);
        return std::static_pointer_cast<HYDeviceVideoSource>(source);
    }
    bool isRedOnAir() const {
        const auto frame = show->programRenderingEngine->latestFrame();
        const QImage picture = frame ? PixelBuffer::image(frame) : QImage();
        const QColor color = picture.isNull() ? Qt::black : picture.pixelColor(picture.rect().center());
        return color.red() > 200 && color.green() < 60 && color.blue() < 60;
    }
    static bool isCameraOpen() {
        return std::ranges::any_of(QDir("/proc/self/fd").entryInfoList(QDir::System | QDir::Files),
                                   [](const QFileInfo& file) { return file.symLinkTarget().startsWith("/dev/video"); });
    }
};

TEST_F(DevicesTrial, Camera) {
    const QString paintRed = " && v4l2-ctl -c test_pattern=7,osd_text_mode=2";
    ASSERT_TRUE(shell("modprobe vivid node_types=1" + paintRed));
    newShow({320, 180}, {1, 10});
    ASSERT_TRUE(eventually([] { return !HYDeviceManager::sharedDeviceManager().videoDevices().isEmpty(); }));
    const auto source = addCamera();
    const auto showsSize = [&](QSize size) {
        return eventually([&] { return source->expectedVideoFrameSize() == size && isRedOnAir(); });
    };
    EXPECT_FALSE(isCameraOpen());

    const auto layer = putOnAir(*show, "singlevideo", source);
    ASSERT_TRUE(showsSize({320, 180}));
    EXPECT_TRUE(isCameraOpen());
    const auto camera = std::dynamic_pointer_cast<NMMAVCaptureDevice>(source->videoDevice()->captureDevice());
    for (const CameraFormat& format : camera->captureDevice->formats())
        if (formatIdentifier(format) == "video 640x360 420v") camera->changeFormat(format); // as its settings do
    ASSERT_TRUE(showsSize({640, 360}));

    ASSERT_TRUE(shell("echo vivid.0 >/sys/bus/platform/drivers/vivid/unbind"));
    ASSERT_TRUE(eventually([&] { return source->isMissing() && !isRedOnAir(); }));
    ASSERT_TRUE(shell("echo vivid.0 >/sys/bus/platform/drivers/vivid/bind" + paintRed));
    ASSERT_TRUE(showsSize({640, 360}));

    layer->editSetting()->setSource(nullptr, "hyIn_VideoSourceAImage");
    EXPECT_TRUE(eventually([] { return !isCameraOpen(); }));
}

// The seconds at which something begins after half a second of nothing.
std::vector<double> onsets(qsizetype count, double rate, const std::function<bool(qsizetype)>& isOn) {
    std::vector<double> times;
    for (qsizetype index = 0, last = 0; index < count; ++index) {
        if (!isOn(index)) continue;
        if (double(index - last) > rate / 2) times.push_back(double(index) / rate);
        last = index;
    }
    return times;
}

// A beep sounds in the room every two seconds, and the camera tells of it late.
TEST_F(DevicesTrial, Microphone) {
    static constexpr double lateness = 0.4;
    SoundServer server;
    ASSERT_TRUE(shell("pactl -s " + server.address() +
                      " load-module module-remap-source master=nowhere.monitor "
                      "source_name=desk-microphone channels=1 channel_map=mono master_channel_map=front-left"));
    const auto sound = std::make_shared<PulseAudioDevices>(server.address());
    const auto cameras = std::make_shared<SimulatedCameras>();
    const auto camera =
        cameras->plugIn({.identity = {.uniqueID = "desk", .soundDeviceMark = "desk"}, .color = Qt::black});
    AudioDevices::setShared(sound);
    Cameras::setShared(cameras);
    HYDeviceManager::setSharedDeviceManager(nullptr);

    const auto speakers = *sound->deviceForUid("nowhere");
    const auto playing = sound->run(
        speakers.id, AudioDevices::Output,
        [rate = int(speakers.sampleRate), at = 0](auto&, uint32_t frames, const AudioBufferList& buffers) mutable {
            for (uint32_t frame = 0; frame < frames; ++frame, at = (at + 1) % (2 * rate))
                for (auto& buffer : buffers)
                    static_cast<float*>(buffer.data)[frame] = at < rate / 5 ? 0.3f * std::sin(float(at) / 8) : 0;
        });
    const auto watching = sound->run(
        sound->deviceForUid("desk-microphone")->id, AudioDevices::Input,
        [camera](auto&, uint32_t frames, const AudioBufferList& buffers) {
            const auto* samples = static_cast<const float*>(buffers.begin()->data);
            const bool isLoud = std::any_of(samples, samples + frames, [](float sample) { return sample > 0.1f; });
            Queue::main().after(Seconds(lateness), [=] { camera->setColor(isLoud ? Qt::white : Qt::black); });
        });

    newShow({320, 180}, {1, 30});
    const auto source = addCamera();
    ASSERT_TRUE(source->audioDevice());
    putOnAir(*show, "singlevideo", source);
    const auto recording = addRecording(*show, folder.path(), "desk.mov");
    startShow();
    ASSERT_TRUE(runs(*recording, 240));
    source->delayTime = lateness;
    ASSERT_TRUE(runs(*recording, 240));
    stopShow();

    const QString film = folder.filePath("desk.mov");
    const QByteArray pictures =
        outputOf("ffmpeg -v fatal -i " + film + " -vf fps=30,scale=1:1 -pix_fmt gray -f rawvideo -");
    const QByteArray samples = outputOf("ffmpeg -v fatal -i " + film + " -af pan=mono|c0=c1 -ar 8000 -f s8 -");
    const auto flashes = onsets(pictures.size(), 30, [&](qsizetype at) { return uchar(pictures[at]) > 128; });
    const auto beeps = onsets(samples.size(), 8000, [&](qsizetype at) { return qint8(samples[at]) > 10; });
    std::vector<double> leads; // of the sound
    for (double flash : flashes)
        for (double beep : beeps)
            if (std::abs(flash - beep) < 1) leads.push_back(flash - beep);
    std::cout << "The sound leads by " << ::testing::PrintToString(leads) << " s\n";
    ASSERT_GE(leads.size(), 6u);
    EXPECT_NEAR(leads[1], lateness, 0.1);
    EXPECT_NEAR(leads.back(), 0, 0.1);
}

} // namespace
} // namespace vela::testing
