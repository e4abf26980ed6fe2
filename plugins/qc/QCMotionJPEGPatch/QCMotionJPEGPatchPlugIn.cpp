#include "platform/composition/OutsideCalls.h"
#include "platform/composition/PlugIn.h"
#include "platform/net/HttpClient.h"
#include "platform/threads/Locks.h"
#include "plugins/qc/QCMotionJPEGPatch/JpegFinder.h"

namespace vela {

namespace {

enum ConnectionState { NotConnected = 0, Receiving = 2, ShowingFrames = 3, Failed = 99 };

// One patch's connection. It outlives the patch until its last callback has run, and ends by itself when no execution
// has asked for pictures for two seconds.
class Stream : public std::enable_shared_from_this<Stream> {
public:
    struct News {
        Image image;
        std::optional<QString> error;
        int state = NotConnected;
    };

    // What came since the last call.
    News collect() {
        std::lock_guard lock(mutex_);
        watched_ = Clock::now();
        return {std::exchange(image_, {}), std::exchange(error_, std::nullopt), state_};
    }

    void connect(const QString& location) {
        HttpRequest request{.url = QUrl(location)};
        if (!OutsideCalls::areAllowed()) request.headers.set(OutsideCalls::OnlyPictures, "1");
        connection_.async([self = shared_from_this(), request] { self->start(request); });
    }
    void disconnect() {
        connection_.async([self = shared_from_this()] { self->stop(); });
    }

private:
    using Clock = std::chrono::steady_clock;

    // ---- On the connection's queue

    void start(const HttpRequest& request) {
        stop();
        const QUrl& url = request.url;
        if ((url.scheme() != "http" && url.scheme() != "https") || url.host().isEmpty())
            return fail(QStringLiteral("The location is no web address."));
        finder_ = {};
        const int number = ++number_;
        auto guarded = [weak = weak_from_this(), number](auto&& handle) {
            auto self = weak.lock();
            if (self && self->number_ == number) handle(*self);
        };
        task_ = streamRequest(
            request, connection_,
            {.response = [guarded](const HttpAnswer&) { guarded([](Stream& s) { s.raiseToReceiving(); }); },
             .data = [guarded](const QByteArray& bytes) { guarded([&](Stream& s) { s.receive(bytes); }); },
             .end =
                 [guarded](const Error& error) {
                     guarded([&](Stream& s) {
                         s.stop();
                         if (error) s.fail(error.localizedDescription());
                     });
                 }});
        watchdog_ = Timer(connection_, Seconds(0.5), [weak = weak_from_this()] {
            if (auto self = weak.lock()) self->stopUnwatched();
        });
    }

    void stop() {
        std::unique_lock lock(mutex_);
        ++number_;
        if (state_ != Failed) state_ = NotConnected;
        lock.unlock();
        watchdog_ = {};
        task_.cancel();
    }

    void stopUnwatched() {
        std::unique_lock lock(mutex_);
        const bool isUnwatched = Clock::now() - watched_ > std::chrono::seconds(2);
        lock.unlock();
        if (isUnwatched) stop();
    }

    void fail(const QString& text) {
        std::lock_guard lock(mutex_);
        state_ = Failed;
        error_ = text;
    }

    void raiseToReceiving() {
        std::lock_guard lock(mutex_);
        state_ = std::max<int>(state_, Receiving);
    }

    void receive(const QByteArray& bytes) {
        raiseToReceiving();
        finder_.append(bytes);
        // While two pictures are being decoded the next ones are passed over.
        if (!finder_.hasPicture() || !decoders_.tryTake()) return;
        decoding_.async(
            [self = shared_from_this(), picture = finder_.take(), number = number_] { self->decode(picture, number); });
    }

    // ---- On the decoding queue

    void decode(const QByteArray& bytes, int number) {
        const QImage picture = QImage::fromData(bytes, "JPEG");
        if (!picture.isNull()) {
            const Image image(picture);
            std::lock_guard lock(mutex_);
            image_ = image;
            if (number == number_) { // else the connection has ended, and what is told of that stays
                state_ = ShowingFrames;
                error_ = QString("");
            }
        }
        decoders_.give();
    }

    const Queue connection_{"QCMotionJPEGPatchPlugIn.connectionThread"}, decoding_{"QCMotionJPEGPatchImageDecode"};
    Semaphore decoders_{2};
    HttpTask task_;
    Timer watchdog_;
    JpegFinder finder_;

    std::mutex mutex_; // guards the rest
    int number_ = 0;   // of the connection, which alone changes it: what an older one still brings is dropped
    Image image_;
    std::optional<QString> error_;
    int state_ = NotConnected;
    Clock::time_point watched_ = Clock::now();
};

} // namespace

// Shows a stream of JPEG pictures that comes over HTTP.
class QCMotionJPEGPatchPlugIn : public Patch {
public:
    QCMotionJPEGPatchPlugIn() : Patch(TimeMode::Idle) {}
    ~QCMotionJPEGPatchPlugIn() override { stream_->disconnect(); }

private:
    Input<QString> inputLocation{this, "inputLocation", "", {.name = "Location"}};
    Input<bool> inputUpdate{this, "inputUpdate", false, {.name = "Update", .help = "Connects when it turns on"}};
    Output<Image> outputImage{this, "outputImage", {.name = "Image"}};
    Output<int> outputConnectionState{
        this,
        "outputConnectionState",
        {.name = "Connection State", .help = "0 none, 2 connected, 3 pictures, 99 failed"}};
    Output<QString> outputConnectionError{this, "outputConnectionError", {.name = "Connection Error"}};

    bool execute(const Execution&) override {
        if (inputUpdate.changed()) isPending_ = inputUpdate;
        if (isPending_ && PictureLoading::isAllowed()) {
            isPending_ = false;
            stream_->connect(inputLocation);
        }
        const Stream::News news = stream_->collect();
        if (news.image) outputImage = news.image;
        if (news.error) outputConnectionError = *news.error;
        outputConnectionState = news.state;
        return true;
    }

    const std::shared_ptr<Stream> stream_ = std::make_shared<Stream>();
    bool isPending_ = false;
};

VELA_PLUGIN(QCMotionJPEGPatchPlugIn, {"MJPEG Stream",
                                      "Connects a Motion-JPEG stream using the HTTP protocol",
                                      {"Source", "Source/Device"},
                                      {"MJPEG.qtz"},
                                      {PatchReach::Pictures, "inputLocation"}})

} // namespace vela
