// A show with a virtual camera, and other programs that read it.
#pragma once

#include "../broadcast/Broadcast.h"
#include "app/kinds/camera/HYCameraExtensionOutputDestination.h"
#include "platform/data/ChildProcess.h"

namespace vela::testing {

// Runs a shell command that writes one pixel of red, green and blue for each picture.
class CameraReader {
public:
    explicit CameraReader(const QString& command)
        : process_(ChildProcess::start(Granted<ChildProcess::Options>::ofProgram(
                                           {.program = "sh",
                                            .arguments = {"-c", command},
                                            .onOutput = [bytes = bytes_](const QByteArray& more) { *bytes += more; }}))
                       .value()) {}
    // Until ten more pictures have come, the last in that colour.
    bool sees(const QColor& color) const {
        return spinUntil(
            [&, least = bytes_->size() + 30] {
                if (bytes_->size() < least) return false;
                const auto* pixel = reinterpret_cast<const uchar*>(bytes_->constData()) + bytes_->size() / 3 * 3 - 3;
                return std::abs(pixel[0] - color.red()) + std::abs(pixel[1] - color.green()) +
                           std::abs(pixel[2] - color.blue()) <
                       20;
            },
            60'000);
    }

private:
    const std::shared_ptr<QByteArray> bytes_ = std::make_shared<QByteArray>();
    const std::unique_ptr<ChildProcess> process_;
};

struct CameraShow : Broadcast {
    const QColor program{200, 120, 40}, placeholder{31, 36, 48};
    Ref<HYOutputDestination> output;

    void addCamera() {
        newShow({320, 180}, {1, 15});
        putOnAir(*show, "singlevideo", addPicture(show, "Wall", {160, 90}, program));
        output = show->outputDestinationManager->addOutputDestination(
            *HYOutputDestinationTemplate::forClassName("HYCameraExtensionOutputDestination"));
    }
    bool isWatched() const { return output->settings->valueForKey("isWatched").toBool(); }
    // What makes one pixel of each picture of that input.
    static QString readBy(const QString& input) {
        return "ffmpeg -v quiet " + input +
               " -vf crop=16:16:0:0,format=rgb24,crop=1:1:0:0 -fps_mode passthrough -flush_packets 1 -f rawvideo -";
    }
};

} // namespace vela::testing
