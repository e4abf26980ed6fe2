// The virtual camera through the real v4l2loopback driver. Runs in the virtual machine.
#include "../camera/CameraShow.h"
#include "app/kinds/camera/HYVCamerasManager.h"
#include "platform/data/FileDescriptor.h"

#include <fcntl.h>
#include <unistd.h>

namespace vela::testing {
namespace {

TEST_F(CameraShow, AnotherProgramReadsTheLoopback) {
    addCamera();
    EXPECT_FALSE(output->settings->missing().text.isEmpty()) << "it is a microphone alone";
    outputOf("modprobe v4l2loopback devices=2 exclusive_caps=1,1 card_label=Other,velaCast");
    ASSERT_TRUE(eventually([&] { return outputOf("v4l2-ctl -d 1 -D").contains("Video Capture"); }));
    EXPECT_FALSE(outputOf("v4l2-ctl -d 0 -D").contains("Video Capture"));
    ASSERT_TRUE(eventually([&] { return output->settings->missing().text.isEmpty() && !isWatched(); }));
    {
        const CameraReader reader("exec " + readBy("-f v4l2 -i /dev/video1"));
        ASSERT_TRUE(reader.sees(placeholder));
        const FileDescriptor opened(::open("/dev/video1", O_RDWR | O_CLOEXEC)), sameAgain(::dup(opened)); // some do so
        output->start();
        EXPECT_TRUE(reader.sees(program));
        EXPECT_TRUE(isWatched());
        HYVCamerasManager::shared().crashCameraExtension();
        EXPECT_TRUE(reader.sees(program)) << "who reads stays, whoever begins anew";
        show->showController->showSettings->width = 640;
        show->showController->showSettings->height = 360;
        EXPECT_TRUE(reader.sees(program)) << "in the size that the reader knows";
    }
    EXPECT_TRUE(eventually([&] { return !isWatched(); }));
    EXPECT_TRUE(eventually([&] { return outputOf("v4l2-ctl -d 1 -V").contains("640/360"); }));
    EXPECT_TRUE(CameraReader("exec " + readBy("-f v4l2 -i /dev/video1")).sees(program));
    EXPECT_TRUE(eventually([&] { return !isWatched(); }));
    output->stop();
    const QByteArray first = outputOf(readBy("-f v4l2 -i /dev/video1 -frames:v 1"));
    ASSERT_EQ(first.size(), 3);
    EXPECT_LT(uchar(first[0]), 100) << "who comes next sees nothing of what the one before has seen";
    output.reset();
}

} // namespace
} // namespace vela::testing
