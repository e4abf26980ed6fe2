#include "app/remote/pictures/HYRenderingEngineMJPEGResponse.h"

#include "app/remote/server/AccessRules.h"

namespace vela {

using Response = HYRenderingEngineMJPEGResponse;

static std::atomic<int> runningStreams = 0;

Response::HYRenderingEngineMJPEGResponse(LatestFrame latestFrame, const PictureFormat& format, Seconds minimumWaitTime)
    : latestFrame_(std::move(latestFrame)), format_(format), minimumWaitTime_(minimumWaitTime) {}

bool Response::start(const HttpResponder& connection, LatestFrame latestFrame, const PictureFormat& format,
                     Seconds minimumWaitTime) {
    if (++runningStreams > streamLimit) {
        --runningStreams;
        return false;
    }
    const auto response = std::make_shared<Response>(std::move(latestFrame), format, minimumWaitTime);
    HttpHeaders headers{{"Content-Type", "multipart/x-mixed-replace; boundary=velaCastMJPEGStreamBoundary"}};
    addCommonHeaders(headers);
    response->outlet_ = connection.stream(200, headers, [response] {
        response->isClosed_ = true;
        --runningStreams;
    });
    response->continueAfter(Seconds(0));
    return true;
}

void Response::continueAfter(Seconds delay) {
    snapshotQueue_.after(delay, [self = shared_from_this()] { self->generateNewImageSnapshot(); });
}

void Response::generateNewImageSnapshot() {
    constexpr Seconds shortestWait{0.01}, longestWait{0.5}; // after which it looks whether its show is still there
    if (isClosed_) return;
    const auto frame = latestFrame_();
    if (!frame) return outlet_.end();
    const Seconds left =
        lastFrameDate_ ? minimumWaitTime_ - Seconds(std::chrono::steady_clock::now() - *lastFrameDate_) : Seconds(0);
    if (left > Seconds(0)) return continueAfter(std::clamp(left, shortestWait, longestWait));

    const QByteArray picture = *frame ? format_.encode(**frame) : QByteArray();
    if (picture.isEmpty()) return continueAfter(Seconds(0.1));
    lastFrameDate_ = std::chrono::steady_clock::now();
    outlet_.write("\r\n--velaCastMJPEGStreamBoundary\r\nContent-Type: " + format_.type() +
                      "\r\nContent-Length:" + QByteArray::number(picture.size()) + "\r\n\r\n" + picture,
                  [self = shared_from_this()] { self->continueAfter(Seconds(0)); });
}

} // namespace vela
