#include "CameraShow.h"
#include "app/kinds/camera/HYVCamerasManager.h"
#include "platform/testing/SoundServer.h"
#include "platform/testing/UnpackedServers.h"

namespace vela::testing {
namespace {

TEST_F(CameraShow, PipeWireReadsTheProgramAndElseThePlaceholder) {
    const SoundServer server(SoundServer::PipeWire);
    addCamera();
    ASSERT_TRUE(eventually([&] { return output->isReadyToGoLive(); }));
    const QString command =
        QStringLiteral(
            "while :; do timeout 20 gst-launch-1.0 -q --gst-plugin-load=%1 pipewiresrc target-object=velaCast-%2 ! "
            "video/x-raw,format=YUY2,width=320,height=180 ! fdsink sync=false; sleep 0.3; done | ")
            .arg(unpackedFile("usr/lib/*/gstreamer-1.0/libgstpipewire.so"), output->uuid().left(8)) +
        readBy("-f rawvideo -pix_fmt yuyv422 -s 320x180 -probesize 32 -i -");
    {
        const CameraReader first(command), second(command);
        ASSERT_TRUE(first.sees(placeholder) && second.sees(placeholder));
        output->start();
        ASSERT_TRUE(first.sees(program) && second.sees(program));
        EXPECT_TRUE(eventually([&] { return isWatched(); }));
        show->outputDestinationManager->stopAll(); // with the show
        EXPECT_TRUE(eventually([&] {
            return std::ranges::any_of(output->troubles->shown(), [](auto& told) { return told.text == "Still on"; });
        }));
        const QVariant name = output->settings->valueForKey("cameraName");
        output->title_backingStore = QStringLiteral("Meeting");
        EXPECT_EQ(output->settings->valueForKey("cameraName"), name) << "readers keep their camera";
        output->stop();
        EXPECT_TRUE(first.sees(placeholder));
        output->start();
    }
    ASSERT_TRUE(eventually([&] { return !isWatched(); }));
    HYVCamerasManager::shared().crashCameraExtension();
    EXPECT_TRUE(CameraReader(command).sees(program)) << "the next list brings the camera back";
    output.reset();
}

} // namespace
} // namespace vela::testing
