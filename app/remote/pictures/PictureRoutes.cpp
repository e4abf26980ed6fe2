// The pictures of a show's program and of its sources.
#include "app/core/document/HYDocument.h"
#include "app/core/engines/HYProgramRenderingEngine.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/sources/HYSource.h"
#include "app/remote/api/ApiType.h"
#include "app/remote/pictures/HYRenderingEngineMJPEGResponse.h"
#include "app/remote/server/RemoteRoute.h"

namespace vela {

namespace {

using LatestFrame = HYRenderingEngineMJPEGResponse::LatestFrame;

// Gives the latest frame of an object, and keeps neither show nor source.
LatestFrame latestFrameOf(const ApiObject& object) {
    const auto document = object.document();
    const auto source = std::dynamic_pointer_cast<HYSource>(object.object);
    return [show = Weak<Show>(document), weakSource = Weak<HYSource>(source),
            isProgram = !source]() -> std::optional<VideoFrameRef> {
        const auto open = show.lock();
        if (!open || open->documentIsClosing) return {};
        if (isProgram) {
            const PixelBufferRef pixels = open->programRenderingEngine->latestFrame();
            return pixels ? std::make_shared<NMCoreVideoFrame>(pixels) : VideoFrameRef();
        }
        const auto shown = weakSource.lock();
        if (!shown || shown->isCleanedUp()) return {};
        return shown->videoFrame();
    };
}

// 0 unless it is a number above that.
double positiveParameter(const HttpServerRequest& request, const char* name) {
    const double value = request.parameter(name).value_or(QString()).toDouble();
    return std::isfinite(value) && value > 0 ? value : 0;
}

QSizeF desiredSize(const HttpServerRequest& request) {
    constexpr double any = 1e6;
    const auto side = [&](const char* name) {
        const double value = positiveParameter(request, name);
        return value > 0 ? std::clamp(value, 1.0, any) : any;
    };
    return {side("width"), side("height")};
}

Error noPicture() {
    return apiError(404, "There is no picture.");
}

// One by one, and behind all that is live: the handlers are for those who press something. A panel that asks by the
// clock may have given up on a picture before it is made, so only so many wait.
void sendPicture(const RemoteExchange& exchange, const LatestFrame& latestFrame, const PictureFormat& format) {
    constexpr int mostWaiting = 64;
    static const auto& encoding = *new Queue(QStringLiteral("Pictures"), Queue::Serial, Queue::Quality::Utility);
    static std::atomic<int> waiting = 0;
    if (++waiting > mostWaiting) {
        --waiting;
        return exchange.sendError(apiError(503, "Too many pictures are waiting to be made."));
    }
    encoding.async([exchange, latestFrame, format] {
        --waiting;
        const VideoFrameRef frame = latestFrame().value_or(nullptr);
        const QByteArray picture = frame ? format.encode(*frame) : QByteArray();
        picture.isEmpty() ? exchange.sendError(noPicture())
                          : exchange.send({200, {{"Content-Type", format.type()}}, picture});
    });
}

void handlePictureRequest(const RemoteExchange& exchange) {
    if (!exchange.connection) return;
    const HttpServerRequest& request = exchange.request;
    const auto latestFrame = resultFromMain([&]() -> Result<LatestFrame> {
        const Result<ApiObject> object = ApiObject::find(request.pathParts().mid(2));
        return object ? Result<LatestFrame>(latestFrameOf(*object)) : object.error();
    });
    if (!latestFrame) return exchange.sendError(latestFrame.error());

    const QString name = request.parameter("format").value_or("png");
    if (!QStringList{"png", "jpg", "jpeg", "mpng", "mjpeg", "mjpg"}.contains(name))
        return exchange.sendError(apiError(
            400, "Format parameter not understood. Available formats: png (default), jpg, jpeg, mpng, mjpeg, mjpg."));
    const PictureFormat format{name.endsWith("png"), desiredSize(request)};
    if (!(*latestFrame)().value_or(nullptr)) return exchange.sendError(noPicture());

    if (name.startsWith('m')) {
        const double rate = std::min(positiveParameter(request, "fps"), 120.0); // no show has more
        if (!HYRenderingEngineMJPEGResponse::start(*exchange.connection, *latestFrame, format,
                                                   Seconds(rate > 0 ? 1 / rate : 0.1)))
            exchange.sendError(apiError(503, "There are too many picture streams."));
        return;
    }
    sendPicture(exchange, *latestFrame, format);
}

const bool added = addRemoteRoute({"/api/v1/documents/*/picture", {"GET"}, handlePictureRequest}) &&
                   addRemoteRoute({"/api/v1/documents/*/sources/*/picture", {"GET"}, handlePictureRequest});

} // namespace

} // namespace vela
