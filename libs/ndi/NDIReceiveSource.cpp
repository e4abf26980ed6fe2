#include "libs/ndi/NDIReceiveSource.h"

#include "libs/ndi/NDIFrames.h"
#include "libs/ndi/NDIInformation.h"
#include "platform/data/Values.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"

#include <QScopeGuard>
#include <cmath>
#include <thread>

namespace vela {

namespace {

constexpr int mostWaitingCalls = 10;
constexpr Seconds idleTime(10);       // for which a connection stays that nobody uses
constexpr double longestHandover = 1; // s
constexpr double usualSilence = 3;    // s

float clipped(double value, double lowest = -1) {
    return std::isnan(value) ? 0 : float(std::clamp(value, lowest, 1.0));
}

bool isPictureOrSound(const NDIFrame& frame) {
    return std::holds_alternative<NDIVideoFrame>(frame) || std::holds_alternative<NDIAudioFrame>(frame);
}

} // namespace

struct NDIReceiveSource::Reception {
    Reception(NDIBandwidth bandwidth, std::shared_ptr<Reception> before)
        : bandwidth(bandwidth), number(before ? before->number + 1 : 1), before(std::move(before)) {}

    void run(const Weak<NDIReceiveSource>& weak);
    bool connect(NDIReceiveSource& source);
    void look(NDIReceiveSource& source);
    bool isUnplugged(NDIReceiveSource& source);
    void takeSecond(NDIReceiveSource& source);
    void show(NDIReceiveSource& source);
    void take(NDIReceiveSource& source, const NDIFrame& frame);

    const NDIBandwidth bandwidth;
    const int number; // among those that follow each other
    std::atomic<bool> isOver = false;

    // The thread's.
    std::shared_ptr<NDIRuntime::Receiver> receiver; // null until it is made, and when the sender is gone
    std::shared_ptr<NDIRuntime::Receiver> second;   // beside a silent one, until either brings something
    std::shared_ptr<Reception> before;              // goes on until this one has taken over
    std::optional<PixelBufferPool> pool;
    SampleBufferRef picture; // the latest; a slide comes once, whoever wants it later
    double lastLook = 0, lastPTZUpdate = 0, lastConnected = hostSeconds(), lastPicture = hostSeconds(), lastFrame = 0;
    double begun = hostSeconds(), secondConnected = 0, longestSilence = usualSilence;
    int64_t lastSound = 0;
    bool isConnected = false, hasTurn = false, hasPicture = false, isRefused = false;
    bool standsStill = false;           // its picture was the latest for a while, and the sender was there
    int failureToldTo = 0, shownTo = 0; // the listener's turn
};

NDIReceiveSource::NDIReceiveSource(const NDISourceRecord& source) : NDISource(source.name), source_(source) {}

NDIReceiveSource::~NDIReceiveSource() {
    if (reception_) reception_->isOver = true;
}

QString NDIReceiveSource::description() const {
    return QStringLiteral("<%1: %2 @%3>").arg(className(), name(), IPAddress());
}

// ---- Delegates

template <typename Delegate>
void NDIReceiveSource::listen(Listener<Delegate>& listener, const Weak<Delegate>& delegate, const Queue& queue) {
    std::lock_guard lock(mutex_);
    listener.delegate = delegate;
    listener.queue = queue;
    listener.turn = ++turns_;
    follow(true);
}

template <typename Delegate>
NDIReceiveSource::Listener<Delegate> NDIReceiveSource::present(const Listener<Delegate>& listener) const {
    std::lock_guard lock(mutex_);
    return listener;
}

template <typename Delegate, typename Call>
void NDIReceiveSource::deliver(const Listener<Delegate>& listener, Call call) {
    const Listener<Delegate> now = present(listener);
    if (!now.queue || *now.waiting >= mostWaitingCalls) return;
    ++*now.waiting;
    now.queue.async([self = refOf(this), now, call] {
        const auto done = qScopeGuard([&] { --*now.waiting; });
        if (const auto delegate = now.delegate.lock()) call(*delegate);
    });
}

void NDIReceiveSource::setVideoDelegate(const Weak<NDIReceiveSourceVideoDelegate>& delegate, const Queue& queue) {
    listen(video_, delegate, queue);
}

void NDIReceiveSource::repeatPicture() {
    std::lock_guard lock(mutex_);
    video_.turn = ++turns_;
}

void NDIReceiveSource::setAudioDelegate(const Weak<NDIReceiveSourceAudioDelegate>& delegate, const Queue& queue) {
    listen(audio_, delegate, queue);
}

void NDIReceiveSource::setPTZDelegate(const Weak<NDIReceiveSourcePTZDelegate>& delegate, const Queue& queue) {
    listen(ptz_, delegate, queue);
}

bool NDIReceiveSource::isWanted() const {
    std::lock_guard lock(mutex_);
    return video_.queue || audio_.queue;
}

void NDIReceiveSource::setLowBandwidth(bool isLow) {
    std::lock_guard lock(mutex_);
    lowBandwidth_ = isLow;
    follow(true);
}

// Under the lock. What is wanted more comes at once; what is wanted less, after a while.
void NDIReceiveSource::follow(bool isPatient) {
    std::optional<NDIBandwidth> wanted, present;
    if (audio_.queue) wanted = lowBandwidth_ ? NDIBandwidth::Lowest : NDIBandwidth::AudioOnly;
    if (video_.queue) wanted = lowBandwidth_ ? NDIBandwidth::Lowest : NDIBandwidth::Highest;
    if (reception_) present = reception_->bandwidth;
    idleTimer_.cancel();
    if (wanted == present) return;
    if (isPatient && present && !video_.queue) {
        idleTimer_ = Timer::once(queue_, idleTime, [weak = weakOf(this)] {
            const auto self = weak.lock();
            if (!self) return;
            std::lock_guard lock(self->mutex_);
            self->follow(false);
        });
        return;
    }
    const auto before = std::exchange(reception_, nullptr);
    if (!before) soundFrom_ = 0;
    if (wanted) {
        reception_ = std::make_shared<Reception>(*wanted, before);
        Queue(queue_.label() + ".reception", Queue::Serial, Queue::Quality::UserInteractive)
            .async([weak = weakOf(this), reception = reception_] { reception->run(weak); });
    } else {
        before->isOver = true;
    }
}

// ---- Receiving

void NDIReceiveSource::Reception::run(const Weak<NDIReceiveSource>& weak) {
    constexpr int timeout = 100;      // ms
    constexpr double lookTime = 0.25; // s
    constexpr double standing = 0.1;  // s; until then the next picture is soon there
    while (!isOver) {
        auto source = weak.lock();
        if (!source) break;
        if (!receiver && !connect(*source)) {
            source.reset();
            std::this_thread::sleep_for(Seconds(1));
            continue;
        }
        if (hostSeconds() > lastLook + lookTime) look(*source);
        if (!receiver) continue;
        if (isConnected && hostSeconds() > lastPicture + standing && source->present(source->video_).turn != shownTo)
            show(*source);
        source.reset(); // it may go meanwhile
        NDIFrame frame = receiver->capture(timeout);
        const bool isFromSecond = second && std::holds_alternative<std::monostate>(frame);
        if (isFromSecond) frame = second->capture(0);
        if (isOver || !(source = weak.lock())) continue;
        if (isFromSecond && isPictureOrSound(frame)) takeSecond(*source);
        take(*source, frame);
    }
    if (before) before->isOver = true;
    const auto source = weak.lock();
    if (!source) return;
    // When another reception follows, the receiver is that one's.
    std::unique_lock lock(source->mutex_);
    if (source->reception_) return;
    const auto last = std::exchange(source->receiver_, nullptr); // goes after the lock
    lock.unlock();
    source->connected = false;
}

bool NDIReceiveSource::Reception::connect(NDIReceiveSource& source) {
    const auto runtime = NDIRuntime::shared();
    std::shared_ptr<NDIRuntime::Receiver> made = runtime ? runtime->makeReceiver(source.source_, bandwidth) : nullptr;
    if (!made) {
        if (!std::exchange(isRefused, true))
            logMessage(QStringLiteral("Error (%1): %2").arg(NDIErrorDomain).arg(NDIRuntimeRefused));
        return false;
    }
    source.setConnectionMetadata(*made);
    receiver = made;
    source.setReceiver(made);
    made->setTally(source.tallyState_);
    begun = lastConnected = hostSeconds();
    return true;
}

// The runtime takes long to find a sender again that went for a moment. A new receiver has it at once.
void NDIReceiveSource::Reception::look(NDIReceiveSource& source) {
    constexpr double longestAbsence = 2, settling = 3; // s
    const double now = lastLook = hostSeconds();
    const bool wasConnected = std::exchange(isConnected, receiver->connectionCount() > 0);
    if (isConnected) lastConnected = now;
    if (isConnected && !wasConnected) failureToldTo = 0; // what it lacks from now on is another failure
    if (isConnected && !source.connected()) source.connected = true;
    if (isConnected && now > lastPTZUpdate + 1) {
        lastPTZUpdate = now;
        // The runtime may not know yet.
        if (const bool isSteerable = receiver->isPTZSupported(); isSteerable || now > begun + settling)
            source.updatePTZSupported(isSteerable);
    }
    const bool isLost = now > lastConnected + longestAbsence || isUnplugged(source);
    const bool hasNoPictures =
        bandwidth != NDIBandwidth::AudioOnly && !hasPicture && now > std::max(begun, lastPicture) + usualSilence;
    if (!isLost && hasNoPictures) source.tellFailure(*this, QStringLiteral("It sends no pictures."), false);
    if (!isLost) return; // who is gone for a moment may have sent its receivers to its failsafe source
    if (source.connected()) source.connected = false;
    if (source.ptzSupported()) source.updatePTZSupported(false);
    source.tellFailure(*this, QStringLiteral("There is no connection to it."), true);
    second.reset();
    receiver.reset();
    isConnected = false;
    // What still stands there when it is back tells that all is well. What a camera would show by then nobody knows.
    shownTo = 0;
    if (!standsStill) picture.reset();
    hasPicture = picture != nullptr;
    source.setReceiver(nullptr);
}

// Many senders stand still: a slide comes once. The runtime takes minutes to miss one whose cable was pulled, and tells
// the two apart by nothing. So a second receiver tries to connect.
bool NDIReceiveSource::Reception::isUnplugged(NDIReceiveSource& source) {
    constexpr double longestAttempt = 3; // s
    const double now = hostSeconds();
    if (lastFrame <= begun || now < lastFrame + longestSilence) return false;
    if (!second) {
        const auto runtime = NDIRuntime::shared();
        second = runtime ? runtime->makeReceiver(source.source_, bandwidth) : nullptr;
        if (second) source.setConnectionMetadata(*second);
        secondConnected = now;
    }
    if (second && second->connectionCount() > 0) {
        secondConnected = now;
        standsStill = true;
    }
    return now > secondConnected + longestAttempt;
}

// Senders that greet each receiver with their picture are asked ever more rarely.
void NDIReceiveSource::Reception::takeSecond(NDIReceiveSource& source) {
    receiver = std::exchange(second, nullptr);
    source.setReceiver(receiver);
    receiver->setTally(source.tallyState_);
    longestSilence = std::min(2 * longestSilence, 60.0);
}

void NDIReceiveSource::Reception::show(NDIReceiveSource& source) {
    shownTo = source.present(source.video_).turn;
    if (!picture) return;
    failureToldTo = 0; // the picture ends it
    source.deliver(source.video_, [&source, buffer = picture](auto& delegate) {
        delegate.sourceDidOutputVideoSampleBuffer(source, buffer);
    });
}

void NDIReceiveSource::Reception::take(NDIReceiveSource& source, const NDIFrame& frame) {
    const auto* video = std::get_if<NDIVideoFrame>(&frame);
    const auto* audio = std::get_if<NDIAudioFrame>(&frame);
    if (isPictureOrSound(frame)) {
        if (hostSeconds() < lastFrame + 1) longestSilence = usualSilence; // it sends all the time
        lastFrame = hostSeconds();
        standsStill = lastFrame > lastPicture + 1;
        if (video || !source.present(source.video_).queue) failureToldTo = 0;
        second.reset();
    }
    if (video) {
        lastPicture = lastFrame;
        hasPicture = true;
        if (const auto converted = sampleBufferFromNDIFrame(*video, pool)) {
            picture = converted;
            show(source);
        }
    } else if (audio && source.isTurnOf(*this, audio->timecode)) {
        source.process(*audio);
    } else if (const auto* metadata = std::get_if<NDIMetadataFrame>(&frame)) {
        source.processMetadataFrame(*metadata);
    } else if (std::holds_alternative<NDIStatusChange>(frame)) {
        if (const QString page = receiver->webControl(); !page.isEmpty()) source.remoteControlURL = QUrl(page);
    }

    const bool needsPicture = bandwidth != NDIBandwidth::AudioOnly && before && before->bandwidth != bandwidth &&
                              before->bandwidth != NDIBandwidth::AudioOnly;
    if (before && (hasTurn || hostSeconds() > begun + longestHandover) && (hasPicture || !needsPicture))
        std::exchange(before, nullptr)->isOver = true;
}

// Once to each who listens.
void NDIReceiveSource::tellFailure(Reception& reception, const QString& reason, bool concernsSound) {
    const auto tell = [&](const auto& listener) {
        const auto now = present(listener);
        if (now.queue && std::exchange(reception.failureToldTo, now.turn) != now.turn)
            deliver(listener, [this, reason](auto& delegate) { delegate.sourceDidFail(*this, reason); });
        return bool(now.queue);
    };
    if (!tell(video_) && concernsSound) tell(audio_);
}

// Two receptions bring the same sound while one follows the other. The newer one goes on where the older one is.
bool NDIReceiveSource::isTurnOf(Reception& reception, int64_t timecode) {
    std::lock_guard lock(mutex_);
    const int64_t previous = std::exchange(reception.lastSound, timecode);
    if (reception.number < soundFrom_) return false;
    if (!reception.hasTurn) {
        const bool isInStep = soundTime_ == timecode || soundTime_ == previous;
        if (reception.before && !isInStep && hostSeconds() < reception.begun + longestHandover) return false;
        reception.hasTurn = true;
        soundFrom_ = reception.number;
        if (reception.before && soundTime_ == timecode) return false;
    }
    soundTime_ = timecode;
    return true;
}

void NDIReceiveSource::process(const NDIAudioFrame& frame) {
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

void NDIReceiveSource::setReceiver(std::shared_ptr<NDIRuntime::Receiver> receiver) {
    std::lock_guard lock(mutex_);
    receiver_.swap(receiver); // the one before goes after the lock
}

void NDIReceiveSource::tellSender(std::function<void(NDIRuntime::Receiver&)> call) {
    queue_.async([self = refOf(this), call = std::move(call)] {
        std::unique_lock lock(self->mutex_);
        const auto receiver = self->receiver_;
        lock.unlock();
        if (receiver) call(*receiver);
    });
}

void NDIReceiveSource::setTally(bool NDITally::*flag, bool isOn) {
    {
        std::lock_guard lock(mutex_);
        NDITally tally = tallyState_;
        if (std::exchange(tally.*flag, isOn) == isOn) return;
        tallyState_ = tally;
    }
    tellSender([this](auto& receiver) { receiver.setTally(tallyState_); });
}

void NDIReceiveSource::handleIncomingMetadata(const QVariantMap& element) {
    NDIMetadata merged = senderMetadata().value_or(NDIMetadata());
    merged.updateWithDictionary(element);
    senderMetadata = merged;
}

void NDIReceiveSource::metadataWasUpdated() {
    tellSender([this](auto& receiver) { setConnectionMetadata(receiver); });
}

void NDIReceiveSource::setConnectionMetadata(NDIRuntime::Receiver& receiver) const {
    const NDIMetadata own = *metadata();
    receiver.setConnectionMetadata({{own.productMetadataXML().toUtf8()}, {own.formatMetadataXML().toUtf8()}});
}

// ---- Pan, tilt and zoom

void NDIReceiveSource::updatePTZSupported(bool isSupported) {
    ptzSupported = isSupported;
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
    tellSender([command](auto& receiver) { receiver.steer(command); });
}

} // namespace vela
