#pragma once

#include "app/remote/pictures/PictureFormat.h"
#include "platform/net/HttpServer.h"

namespace vela {

// An answer of pictures without end. The next one is made only when the client has taken the last, so a slow client
// gets fewer and never a backlog. It works on a queue of its own, behind all that is live.
class HYRenderingEngineMJPEGResponse : public std::enable_shared_from_this<HYRenderingEngineMJPEGResponse> {
public:
    // Called on the queue. Null while there is no picture; none when there will never be one again.
    using LatestFrame = std::function<std::optional<std::shared_ptr<NMVideoFrame>>()>;

    static constexpr int streamLimit = 16;

    // False, and nothing was answered, when as many as the limit run already.
    static bool start(const HttpResponder& connection, LatestFrame latestFrame, const PictureFormat& format,
                      Seconds minimumWaitTime);

    HYRenderingEngineMJPEGResponse(LatestFrame latestFrame, const PictureFormat& format, Seconds minimumWaitTime);

private:
    void generateNewImageSnapshot();
    void continueAfter(Seconds delay);

    const LatestFrame latestFrame_;
    const PictureFormat format_;
    const Seconds minimumWaitTime_;
    const Queue snapshotQueue_{QStringLiteral("snapshotQueue"), Queue::Serial, Queue::Quality::Utility};
    std::atomic<bool> isClosed_ = false;
    // Of the queue.
    HttpOutlet outlet_;
    std::optional<std::chrono::steady_clock::time_point> lastFrameDate_;
};

} // namespace vela
