#include "libs/ndi/NDIReceiveSource.h"

#include "libs/ndi/NDIFrames.h"
#include "libs/ndi/NDIInformation.h"
#include "platform/data/Values.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThreadChecks.h"

#include <QScopeGuard>
#include <cmath>

namespace vela {

namespace {

constexpr int mostWaitingCalls = 10;
constexpr int mostFramesAtOnce = 256; // so that a sender who never pauses can't keep a stop waiting

float clipped(double value, double lowest = -1) {
    return std::isnan(value) ? 0 : float(std::clamp(value, lowest, 1.0));
}

} // namespace

NDIReceiveSource::NDIReceiveSource(const NDISourceRecord& source)
    : NDISource(source.name), source_(source), receiverDestructionQueue_(queue_.label() + ".recvdestr") {}

QString NDIReceiveSource::description() const {
    return QStringLiteral("<%1: %2 @%3>").arg(className(), name(), IPAddress());
}

// ---- Delegates

template <typename Delegate>
void NDIReceiveSource::listen(Listener<Delegate>& listener, const Weak<Delegate>& delegate, const Queue& queue) {
    queue_.async([self = refOf(this), &listener, delegate, queue] {
        listener.delegate = delegate;
        listener.queue = queue;
    });
}

template <typename Delegate, typename Call> void NDIReceiveSource::deliver(Listener<Delegate>& listener, Call call) {
    if (!listener.queue || listener.waiting >= mostWaitingCalls) return;
    ++listener.waiting;
    listener.queue.async([self = refOf(this), &waiting = listener.waiting, weak = listener.delegate, call] {
        const auto done = qScopeGuard([&] { --waiting; });
        if (const auto delegate = weak.lock()) call(*delegate);
    });
}

void NDIReceiveSource::setVideoDelegate(const Weak<NDIReceiveSourceVideoDelegate>& delegate, const Queue& queue) {
    listen(video_, delegate, queue);
}

void NDIReceiveSource::setAudioDelegate(const Weak<NDIReceiveSourceAudioDelegate>& delegate, const Queue& queue) {
    listen(audio_, delegate, queue);
}

void NDIReceiveSource::setPTZDelegate(const Weak<NDIReceiveSourcePTZDelegate>& delegate, const Queue& queue) {
    listen(ptz_, delegate, queue);
    queue_.async([self = refOf(this)] { self->lastPTZSupportedUpdate_ = 0; });
}

// ---- Starting and stopping

Result<void> NDIReceiveSource::startReceivingWithFPS(double rate, bool audioOnly) {
    if (!(rate > 0)) return Error(NDIErrorDomain, NDIBadArgument);
    frameRate = rate;
    return queue_.syncResult([&]() -> Result<void> {
        const bool wasStopped = !pullTimer_;
        stopReceiving();
        if (wasStopped && receiver_) takeWaitingFrames(); // which are stale
        const auto result = connect(lowBandwidth_ ? NDIBandwidth::Lowest
                                    : audioOnly   ? NDIBandwidth::AudioOnly
                                                  : NDIBandwidth::Highest);
        if (!result) return result;
        if (!pullInterval_) pullInterval_ = Seconds(1 / rate);
        const auto tick = [weak = weakOf(this)] {
            if (const auto self = weak.lock()) self->pull();
        };
        pullTimer_.emplace(queue_, *pullInterval_, tick, Seconds(0), *pullInterval_ / 2);
        return {};
    });
}

Result<void> NDIReceiveSource::connect(NDIBandwidth bandwidth) {
    requireCurrent(queue_);
    if (std::exchange(bandwidth_, bandwidth) != bandwidth && receiver_)
        receiversToDestroy_.push_back(std::exchange(receiver_, nullptr));
    if (receiver_) return {};
    if (const auto runtime = NDIRuntime::shared()) receiver_ = runtime->makeReceiver(source_, bandwidth);
    if (!receiver_) return Error(NDIErrorDomain, NDIRuntimeRefused);
    setConnectionMetadata();
    return {};
}

void NDIReceiveSource::stopReceiving() {
    queue_.sync([this] {
        pullTimer_.reset();
        connected = false;
    });
}

void NDIReceiveSource::setLowBandwidth(bool isLow) {
    if (lowBandwidth_.exchange(isLow) == isLow) return;
    queue_.sync([this] {
        if (pullTimer_) std::ignore = startReceivingWithFPS(frameRate);
    });
}

// ---- Receiving

void NDIReceiveSource::pull() {
    requireCurrent(queue_);
    if (!pullTimer_ || receiver_->connectionCount() < 1) return;
    if (const bool isConnected = takeWaitingFrames(); isConnected != connected()) {
        connected = isConnected;
        updatePTZSupported();
    }
    if (const double now = hostSeconds(); now > lastPTZSupportedUpdate_ + 1) {
        lastPTZSupportedUpdate_ = now;
        updatePTZSupported();
    }
    if (!receiversToDestroy_.empty())
        receiverDestructionQueue_.async(
            [retired = std::exchange(receiversToDestroy_, {})]() mutable { retired.clear(); });
}

// False when the connection was lost. Pictures and sound are passed on only while it is started.
bool NDIReceiveSource::takeWaitingFrames() {
    bool isConnected = true;
    for (int taken = 0; taken < mostFramesAtOnce && receiver_->waitingFrames() > 0; ++taken) {
        const NDIFrame frame = receiver_->capture(int(pullInterval_->count() * 1000));
        if (const auto* video = std::get_if<NDIVideoFrame>(&frame)) {
            if (pullTimer_) processNDIVideoFrame(*video);
        } else if (const auto* audio = std::get_if<NDIAudioFrame>(&frame)) {
            if (pullTimer_) processNDIAudioFrame(*audio);
        } else if (const auto* metadata = std::get_if<NDIMetadataFrame>(&frame)) {
            processMetadataFrame(*metadata);
            updatePTZSupported();
        } else if (std::holds_alternative<NDIStatusChange>(frame)) {
            if (const QString page = receiver_->webControl(); !page.isEmpty()) remoteControlURL = QUrl(page);
        } else if (std::holds_alternative<NDIConnectionLost>(frame)) {
            logMessage(QStringLiteral("Connection lost."));
            isConnected = false;
        } else {
            logMessage(QStringLiteral("No data received."));
        }
    }
    return isConnected;
}

void NDIReceiveSource::processNDIVideoFrame(const NDIVideoFrame& frame) {
    if (!video_.queue) return;
    if (const auto buffer = sampleBufferFromNDIFrame(frame, pixelBufferPool_))
        deliver(video_, [this, buffer](auto& delegate) { delegate.sourceDidOutputVideoSampleBuffer(*this, buffer); });
}

void NDIReceiveSource::processNDIAudioFrame(const NDIAudioFrame& frame) {
    const auto buffer = sampleBufferFromNDIFrame(frame);
    if (!buffer) return;
    const auto count = unsigned(frame.channelCount);
    const bool isNewCount = count != channelCount();
    if (isNewCount) channelCount = count;
    deliver(audio_, [this, buffer, count, isNewCount](auto& delegate) {
        delegate.sourceDidOutputAudioSampleBuffer(*this, buffer);
        if (isNewCount) delegate.sourceUpdatedChannelCount(*this, count);
    });
}

// ---- What the two ends tell each other

void NDIReceiveSource::setTally(bool NDITally::*flag, bool isOn) {
    queue_.async([self = refOf(this), flag, isOn] {
        NDITally tally = self->tallyState_;
        tally.*flag = isOn;
        self->tallyState_ = tally;
        if (self->receiver_) self->receiver_->setTally(tally);
    });
}

void NDIReceiveSource::handleIncomingMetadata(const QVariantMap& element) {
    NDIMetadata merged = senderMetadata().value_or(NDIMetadata());
    merged.updateWithDictionary(element);
    senderMetadata = merged;
}

void NDIReceiveSource::metadataWasUpdated() {
    queue_.async([self = refOf(this)] { self->setConnectionMetadata(); });
}

void NDIReceiveSource::setConnectionMetadata() {
    requireCurrent(queue_);
    if (!receiver_) return;
    const NDIMetadata own = *metadata();
    receiver_->setConnectionMetadata({{own.productMetadataXML().toUtf8()}, {own.formatMetadataXML().toUtf8()}});
}

// ---- Pan, tilt and zoom

void NDIReceiveSource::updatePTZSupported() {
    ptzSupported = connected() && receiver_->isPTZSupported();
    deliver(ptz_, [this](auto& delegate) {
        delegate.sourceDidUpdatePTZValues(*this, {{NDIReceiveSourcePTZSupported, ptzSupported()}});
    });
}

void NDIReceiveSource::updatePTZValues(const QVariantMap& values) {
    using Command = NDIPTZCommand;
    const auto number = [&](const QString& key) { return doubleValue(values.value(key)); };
    if (const auto pan = number(NDIReceiveSourcePTZPan), tilt = number(NDIReceiveSourcePTZTilt); pan && tilt)
        steer({Command::PanTilt, clipped(*pan), clipped(*tilt)});
    if (const auto pan = number(NDIReceiveSourcePTZPanSpeed), tilt = number(NDIReceiveSourcePTZTiltSpeed); pan || tilt)
        steer({Command::PanTiltSpeed, clipped(pan.value_or(0)), clipped(tilt.value_or(0))});
    if (const auto zoom = number(NDIReceiveSourcePTZZoom)) steer({Command::Zoom, clipped(*zoom)});
    if (const auto speed = number(NDIReceiveSourcePTZZoomSpeed)) steer({Command::ZoomSpeed, clipped(*speed)});
    if (const auto preset = integerValue(values.value(NDIReceiveSourcePTZStorePreset)))
        steer({.kind = Command::StorePreset, .preset = int(*preset)});
    if (const auto preset = integerValue(values.value(NDIReceiveSourcePTZRecallPreset)))
        steer({.kind = Command::RecallPreset,
               .first = clipped(number(NDIReceiveSourcePTZRecallSpeed).value_or(0.5), 0),
               .preset = int(*preset)});
}

void NDIReceiveSource::steer(const NDIPTZCommand& command) {
    queue_.async([self = refOf(this), command] {
        if (self->receiver_) self->receiver_->steer(command);
    });
}

} // namespace vela
