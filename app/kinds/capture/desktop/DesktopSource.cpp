#include "app/kinds/capture/desktop/DesktopSource.h"

#include "app/base/shell/events/Troubles.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/show/Show.h"
#include "libs/foundation/Strings.h"
#include "platform/capture/PlayedSound.h"
#include "platform/capture/Screens.h"
#include "platform/data/Values.h"
#include "platform/object/WeakList.h"
#include "platform/threads/ThreadChecks.h"

namespace vela {

// Finding a window among many takes longer than a picture can wait.
static const Queue& lookingQueue() {
    static const auto& queue = *new Queue(QStringLiteral("Looking for what sources capture"));
    return queue;
}

// Those of all open shows.
static WeakList<DesktopSource>& sources() {
    static auto& all = *new WeakList<DesktopSource>;
    return all;
}

void DesktopSource::setup() {
    AudibleSource::setup();
    sources().add(refOf(this));
    gainActive = false;
    watch_ = Timer(lookingQueue(), Seconds(2), [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->noteObstacle();
    });
}

void DesktopSource::cleanup() {
    sources().remove(this);
    AudibleSource::cleanup();
    watch_.cancel();
    displayStreamQueue_.sync([this] { stream_.reset(); });
    audioQueue_.sync([this] { sound_.reset(); });
}

QMap<QString, QString> DesktopSource::undoablePropertiesAndActionNames() const {
    return HYSource::undoablePropertiesAndActionNames(); // without the gain
}

QStringList DesktopSource::keyPathsAffecting(const QString& key) const {
    QStringList paths = AudibleSource::keyPathsAffecting(key);
    if (key == u"summaryLine") paths << isShared.name();
    return paths;
}

// ---- Saving

Result<void> DesktopSource::setupWithProperties(const QVariantMap& properties) {
    const auto owner = show();
    const bool isOfTemplate =
        owner && owner->documentIsOpening() && owner->creator() == HYSourceOfCreation::DocumentTemplate;
    // Each show that is made of a template asks what it may see.
    ownChoice_ = isOfTemplate ? UUIDString() : stringValue(properties.value(ownChoice_.name())).value_or(QString());
    return AudibleSource::setupWithProperties(properties);
}

QVariantMap DesktopSource::dictionaryRepresentation() const {
    QVariantMap dictionary = AudibleSource::dictionaryRepresentation();
    if (!ownChoice_().isEmpty()) dictionary.insert(ownChoice_.name(), ownChoice_());
    return dictionary;
}

void DesktopSource::report(const QString& message) {
    std::fprintf(stderr, "\n%s\n", qUtf8Printable(message));
}

void DesktopSource::didActivate() {
    AudibleSource::didActivate();
    isStarted_ = true;
    updateStream();
    restartSound();
}

void DesktopSource::didDeactivate() {
    stopDisplayStream();
    displayStreamQueue_.async([self = refOf(this)] {
        self->didCapture(nullptr);
        if (std::exchange(self->hasFailed_, false)) self->troubles->withdraw("capture");
    });
    restartSound();
    AudibleSource::didDeactivate();
}

// ---- Pictures

bool DesktopSource::startDisplayStream() {
    if (!isInUse() || isStarted_.exchange(true)) return false;
    updateStream();
    return true;
}

void DesktopSource::stopDisplayStream() {
    isStarted_ = false;
    updateStream();
}

bool DesktopSource::restartDisplayStream() {
    if (!isStarted_) return false;
    updateStream(Seconds(0.2));
    return true;
}

QString DesktopSource::choice() const {
    const QString own = ownChoice_;
    return own.isEmpty() ? identifier() : own;
}

// From now on it has an answer of its own. False when nobody shares the present one.
bool DesktopSource::partFromCopies() {
    const auto hasSame = [&](const Ref<DesktopSource>& each) {
        return each.get() != this && each->choice() == choice();
    };
    if (std::ranges::none_of(sources().all(), hasSame)) return false;
    ownChoice_ = UUIDString();
    return true;
}

void DesktopSource::chooseAgain() {
    if (!partFromCopies()) Screens::shared()->forgetChoice(choice());
    restartDisplayStream();
    displayStreamQueue_.async([self = refOf(this)] { self->noteShared(false); }); // after the last picture
}

void DesktopSource::updateStream(Seconds delay) {
    displayStreamQueue_.async([self = refOf(this), delay] {
        self->stream_.reset();
        self->delayedStart_ = Timer::once(self->displayStreamQueue_, delay, [weak = Weak<DesktopSource>(self)] {
            if (const auto source = weak.lock()) source->openStream();
        });
    });
}

void DesktopSource::openStream() {
    requireCurrent(displayStreamQueue_);
    if (!isStarted_ || !isInUse()) return;
    const auto picture = [weak = weakOf(this)](const SampleBufferRef& sample) {
        if (const auto self = weak.lock()) self->receive(*sample);
    };
    const auto failed = [weak = weakOf(this)](const Error& error) {
        if (const auto self = weak.lock()) self->didFail(error);
    };
    stream_ = capture({.queue = displayStreamQueue_, .picture = picture, .failed = failed});
}

void DesktopSource::noteShared(bool value) {
    requireCurrent(displayStreamQueue_);
    if (std::exchange(hasShared_, value) == value) return;
    if (value) troubles->withdraw("sharing");
    Queue::main().async([self = refOf(this), value] { self->isShared = value; });
}

void DesktopSource::checkObstacle() {
    lookingQueue().async([self = refOf(this)] { self->noteObstacle(); });
}

void DesktopSource::noteObstacle() {
    requireCurrent(lookingQueue());
    const QString found = Screens::shared()->picksInDialog() ? QString() : findObstacle();
    if (std::exchange(knownObstacle_, found) == found) return;
    troubles->tell("desktop", {.text = found, .weight = Trouble::Weight::Error});
    if (found.isEmpty()) Queue::main().async([self = refOf(this)] { self->obstacleDidGo(); });
}

void DesktopSource::receive(const SampleBuffer& sample) {
    noteShared(true);
    if (std::exchange(hasFailed_, false)) troubles->withdraw("capture");
    const MediaTime time = sample.presentationTime(), before = std::exchange(previousDisplayTime_, time);
    const auto frame = std::make_shared<NMCoreVideoFrame>(sample.image);
    frame->setPresentationTimestamp(time);
    frame->setDuration(before.isNumeric() ? time - before : expectedFrameRate());
    didCapture(frame);
}

// Who no longer shares the screen does not want its last picture on air either.
void DesktopSource::didFail(const Error& error) {
    const bool wasRefused = isFault(error, CaptureFault::Refused), isMissing = isFault(error, CaptureFault::Missing);
    report((wasRefused || isMissing ? "" : "Error starting stream: ") + error.localizedDescription());
    // What is missing is told as an obstacle, but where the desktop's dialog picks nobody knows of any.
    hasFailed_ = !wasRefused && (!isMissing || Screens::shared()->picksInDialog());
    const QString reason = hasFailed_ ? error.localizedDescription() : QString(); // else an earlier one is over
    troubles->tell("capture", {.text = reason, .weight = Trouble::Weight::Error});
    checkObstacle();
    if (!wasRefused) return;
    const QString refused = choice();
    if (partFromCopies()) Screens::shared()->forgetChoice(refused); // nobody has asked for those
    const auto choose = [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->chooseAgain();
    };
    troubles->tell("sharing", {.text = "The desktop doesn't share it", .remedy = "Choose…", .mend = choose});
    didCapture(nullptr);
    noteShared(false);
}

// ---- Sound

void DesktopSource::restartSound() {
    audioQueue_.async([self = refOf(this)] { self->openSound(); });
}

void DesktopSource::openSound() {
    sound_.reset();
    if (isDeaf_.exchange(false)) troubles->withdraw("sound");
    if (subgraph()) disconnectFromMixer();
    if (!isInUse() || !capturesSound()) return;
    connectToMixer();
    // The token is a member, and waits for the stream's thread.
    const auto deliver = [this](const SampleBufferRef& buffer) {
        if (isDeaf_.exchange(false)) troubles->withdraw("sound");
        deliverAudio(buffer);
    };
    sound_ = capturePlayedSound({.process = soundProcess(), .sound = deliver},
                                {.queue = audioQueue_, .failed = [this](const Error& error) {
                                     report("Error setting up capturing the audio: " + error.localizedDescription());
                                     isDeaf_ = true;
                                     troubles->tell("sound", {.text = "What the desktop plays can't be heard",
                                                              .weight = Trouble::Weight::Error,
                                                              .advice = error.localizedDescription()});
                                 }});
}

} // namespace vela
