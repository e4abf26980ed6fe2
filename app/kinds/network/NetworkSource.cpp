#include "app/kinds/network/NetworkSource.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/events/SecretTrouble.h"
#include "app/core/audio/inputs/InputSubgraphs.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/show/Show.h"
#include "app/core/sources/base/OnAirTrouble.h"
#include "app/core/undo/DocumentUndo.h"
#include "app/kinds/network/AddressSecrets.h"
#include "platform/data/Files.h"
#include "platform/data/Secrets.h"
#include "platform/media/live/LiveStream.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Alert.h"
#include "platform/ui/FilePanels.h"

#include <QApplication>
#include <QTime>
#include <thread>

namespace vela {

namespace {
constexpr int logLength = 1000, longestLine = 1000;
constexpr double retryInterval = 2;       // s
constexpr double longestWaitForVideo = 3; // s behind the first sound
const QString receiving = QStringLiteral("Receiving.");

std::atomic<int> runs = 0; // that have not ended

// For a program that ends: one that looks up a name can't be stopped.
void finishRuns() {
    constexpr double patience = 0.5;
    for (const double end = hostSeconds() + patience; runs > 0 && hostSeconds() < end;)
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
}

const bool provided = LaunchSteps::provide("EndFeeds", finishRuns);

bool isForeign(const Error& missingSecrets) {
    return missingSecrets.is(SecretErrorDomain, SecretNotFound);
}
} // namespace

Error NetworkSource::notAllowed() {
    return Error::describing(QStringLiteral("com.nemba.velacast.network"), 1,
                             "This was not set up here. It runs once you have allowed it.");
}

void NetworkSource::setupAsNewSource() {
    AudibleSource::setupAsNewSource();
    reach().wasEntered(show());
    begin();
}

Result<void> NetworkSource::setupWithProperties(const QVariantMap& properties) {
    const Result<void> result = AudibleSource::setupWithProperties(properties);
    if (!result) return result;
    reach().wasRead(show());
    begin();
    return result;
}

QVariantMap NetworkSource::dictionaryRepresentation() const {
    reach().wasStored(show());
    return AudibleSource::dictionaryRepresentation();
}

void NetworkSource::begin() {
    if (std::lock_guard lock(mutex_); std::exchange(hasBegun_, true)) return;
    connectToMixer();
    observations_.push_back(keepActive.observe(this, [this](bool) { update(false); }));
    observations_.push_back(missingSecrets.observe(
        this, [this](const Error& obstacle) { troubles->tell("secrets", troubleWithPassword(obstacle)); },
        New | Initial));
    // One that waits for a sender, or for an answer, has no error to tell.
    std::ranges::move(tellWhenMissedOnAir(*this, {"status"},
                                          [this] {
                                              const QString now = status;
                                              const bool isTold = now.isEmpty() || now == receiving;
                                              return isTold ? QString() : "It receives nothing. " + now;
                                          }),
                      std::back_inserter(observations_));
    observations_.push_back(Reach::observe(this, [this](const QList<Reach>& allowed) {
        if (allowed.contains(reach())) update(true);
    }));
    for (const QString& key : connectionKeys())
        observations_.push_back(observe(this, key, New | Old, [this](const Change& change) {
            if (change.newValue == change.oldValue) return;
            reach().wasEntered(show());
            restart();
        }));
    update(false);
}

void NetworkSource::cleanup() {
    observations_.clear();
    disconnect();
    AudibleSource::cleanup();
}

MediaTime NetworkSource::expectedFrameRate() const {
    const VideoFrameRef frame = unfilteredVideoFrame();
    return frame && frame->duration().isNumeric() ? frame->duration() : MediaTime(1, 30);
}

// Pictures are stamped by the host's clock. The program asks for them a quarter of a frame before their slot, or later:
// the earliest tells where its time lies on that clock. Then what it records of picture and sound belongs together.
VideoFrameRef NetworkSource::getVideoFrameForTime(double) {
    const auto show = this->show();
    const double time = show ? show->masterRenderTime() : 0, now = hostSeconds();
    if (time <= 0) return AudibleSource::getVideoFrameForTime(now);
    const double slot = now + show->frameRate().seconds() / 4 - time;
    if (slot < programBegan_) programBegan_ = slot;
    return AudibleSource::getVideoFrameForTime(programBegan_ + time);
}

Ref<HYAudioSubgraph> NetworkSource::makeAudioSubgraph(const Ref<HYAudioGraph>& engine) {
    return makeStampedInputSubgraph(*engine, audioDataProvider());
}

void NetworkSource::didActivate() {
    AudibleSource::didActivate();
    beginWithNewestPicture(); // it may have been kept connected
    {
        std::lock_guard lock(mutex_);
        isShown_ = true;
    }
    update(false);
}

void NetworkSource::didDeactivate() {
    AudibleSource::didDeactivate();
    {
        std::lock_guard lock(mutex_);
        isShown_ = false;
        if (wish_ == Wish::Connected) wish_ = Wish::None;
    }
    update(false);
}

void NetworkSource::connect() {
    if (reach().isHeldBack(show()))
        dispatch_async_to_main_if_needed(
            [show = show()] { NotificationCenter::shared().post(ReachWasRefused, show.get()); });
    {
        std::lock_guard lock(mutex_);
        wish_ = Wish::Connected;
    }
    update(true);
}

void NetworkSource::disconnect() {
    {
        std::lock_guard lock(mutex_);
        wish_ = Wish::Disconnected;
    }
    update(false);
}

// What another user has sealed counts as missing until the user changes something. What is locked may still come.
void NetworkSource::restart() {
    if (isForeign(missingSecrets)) missingSecrets = Error();
    triesWithoutSecrets_ = true;
    update(true);
}

void NetworkSource::setMissingSecrets(const Error& obstacle, Block openAgain) {
    missingSecrets = obstacle;
    if (!obstacle || isForeign(obstacle)) return;
    secretsToken_ = NotificationCenter::shared().observe(
        this, SecretsDidOpenNotification, nullptr,
        [this, openAgain](Notification&) {
            if (!missingSecrets()) return;
            const auto owner = show();
            const auto noUndo = owner ? std::make_unique<UndoDisabled>(owner->undo) : nullptr;
            openAgain();
            if (!triesWithoutSecrets_) update(true);
        },
        Queue::main());
}

void NetworkSource::update(bool isAnew) {
    const bool isHeldBack = reach().isHeldBack(show());
    if (isHeldBack != needsAgreement()) needsAgreement = isHeldBack;
    std::lock_guard lock(mutex_);
    const bool isWanted =
        hasBegun_ && !isCleanedUp() && (wish_ == Wish::None ? isShown_ || keepActive() : wish_ == Wish::Connected);
    if (run_ && (isAnew || !isWanted)) {
        std::exchange(run_, {})->isStopped_ = true;
        Queue::main().async([record = troubles()] { record->withdraw("connection"); }); // nobody tries any more
    }
    if (run_ || !isWanted) return;
    run_ = std::make_shared<Run>(weakOf(this));
    ++runs;
    const Error missing = missingSecrets;
    const bool isLocked = missing && !isForeign(missing) && !triesWithoutSecrets_;
    // After the run before, which may have the same port.
    queue_.async([run = run_, attempt = isLocked && !isHeldBack ? missing : attempt()] {
        run->repeat(attempt);
        --runs;
    });
}

// A layer that it went on air with shows a card in place of the picture that was to come.
void NetworkSource::noteVideo(bool hasVideo) {
    if (hasVideo == hasVideo_()) return;
    hasVideo_ = hasVideo;
    if (!hasVideo) scheduleVideoFrame(nullptr);
}

void NetworkSource::addToLog(const QString& line) {
    if (log_.size() >= logLength) log_.removeAt(0);
    log_.append(line);
    NotificationCenter::shared().post(HYSourceLogDidChangeNotification, this);
}

void NetworkSource::clearLog() {
    log_.clear();
    NotificationCenter::shared().post(HYSourceLogDidChangeNotification, this);
}

void NetworkSource::saveLog() {
    SavePanel panel;
    panel.nameFieldStringValue = name().replace(u'/', u'-') + ".log";
    panel.begin(QApplication::activeWindow(), [lines = logMessages().join(u'\n') + u'\n'](const QString& path) {
        if (path.isEmpty()) return;
        const auto written = writeFileAtomically(path, lines.toUtf8());
        if (!written) Alert::forError(written.error()).show();
    });
}

// ---- Run

void NetworkSource::Run::log(const QString& line) const {
    const QString entry = QTime::currentTime().toString("HH:mm:ss  ") + AddressSecrets::masked(line).left(longestLine);
    Queue::main().async([weak = source_, entry] {
        if (const auto source = weak.lock()) source->addToLog(entry);
    });
}

void NetworkSource::Run::tell(const QString& text, bool isTrouble) {
    const bool isNew = !told_.contains(text);
    if (!isNew && !isTrouble) return;
    if (isNew) {
        told_.append(text);
        log(text);
    }
    Queue::main().async([weak = source_, status = AddressSecrets::masked(text), isTrouble, isNew] {
        const auto source = weak.lock();
        if (!source) return;
        if (isTrouble && isNew) velaLog(LogSources, 1, source->name() + ": " + status);
        source->status = isTrouble ? QString() : status;
        source->troubles->tell("connection",
                               {.text = isTrouble ? status : QString(), .weight = Trouble::Weight::Error});
    });
}

Result<void> NetworkSource::Run::play(LiveStream stream) {
    stream.isCancelled = [this] { return isStopped(); };
    stream.onRemark = [this, isFirst = true](const QString& remark) mutable {
        if (std::exchange(isFirst, false)) {
            told_.clear();
            tell(receiving);
        }
        log(remark);
    };
    const auto hasVideo = std::make_shared<std::atomic<bool>>(false);
    stream.onPicture = [this, hasVideo](const SampleBufferRef& picture) {
        *hasVideo = true;
        const auto frame = std::make_shared<NMCoreVideoFrame>(picture->image);
        frame->setPresentationTimestamp(picture->presentationTime());
        frame->setDuration(picture->duration());
        if (const auto source = source_.lock()) {
            source->noteVideo(true);
            source->setVideoFrameAndApplyFilter(frame);
        }
    };
    stream.onSound = [this, hasVideo, begin = 0.0](const SampleBufferRef& sound) mutable {
        const auto source = source_.lock();
        if (!source) return;
        source->deliverAudio(sound);
        if (begin == 0) begin = hostSeconds();
        if (!*hasVideo && hostSeconds() - begin > longestWaitForVideo) source->noteVideo(false);
    };
    const Result<void> result = stream.play();
    if (const auto source = source_.lock()) { // a picture that stands still would pass for a live one
        source->resetScheduledFrameBuffer();
        source->setVideoFrameAndApplyFilter(nullptr);
    }
    return result;
}

void NetworkSource::Run::repeat(const Result<Attempt>& attempt) {
    if (isStopped()) return;
    if (!attempt) return tell(attempt.error().localizedDescription(), true);
    while (!isStopped()) {
        const Result<void> result = (*attempt)(*this);
        if (isStopped()) break;
        tell(result ? QStringLiteral("The stream has ended.") : result.error().localizedDescription(), true);
        for (const double again = hostSeconds() + retryInterval; hostSeconds() < again && !isStopped();)
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    tell("Not connected.");
}

} // namespace vela
