#include "app/kinds/writers/recording/HYFileWriterOutputDestination.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/base/uikit/values/Texts.h"
#include "app/core/outputs/HYOutputDestinationError.h"
#include "app/kinds/writers/recording/HYRecordingManager.h"
#include "libs/foundation/Paths.h"
#include "libs/mediawriters/MovieFileWriter.h"
#include "platform/data/Files.h"
#include "platform/data/UserDefaults.h"
#include "platform/media/Asset.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/HostClock.h"
#include "platform/ui/Actions.h"

#include <QDir>
#include <cerrno>

namespace vela {

namespace {

using OutputError = HYOutputDestinationError;

constexpr int attemptsAtAFreeName = 100;
constexpr double shortestRun = 5; // s, after which a codec that has failed is tried again with a new file
const QString roomOnDisk = QStringLiteral("room on the disk"); // a subject of issues

// Whether a disk has failed. Each kind has a word of its own for that: the host of a share is down, and a file system
// that can't note its changes any more can only be read. So it is all that tells neither of room nor of a wrong place.
bool isDiskGone(const Error& reason) {
    constexpr int others[] = {ENOENT, ENOTDIR, EEXIST, EACCES, EPERM, ENOSPC, EDQUOT, EFBIG};
    return reason.domain() == PosixErrorDomain && std::ranges::find(others, reason.code()) == std::end(others);
}

bool isDiskFull(const Error& reason) {
    return reason.is(PosixErrorDomain, ENOSPC) || reason.is(PosixErrorDomain, EDQUOT);
}

// For some minutes: a folder on the disk that has just become full has none.
bool hasRoom(const QString& folder) {
    constexpr qint64 leastRoom = 256 << 20; // bytes
    const auto look = [folder] {
        const auto volume = volumeOf(folder);
        return volume && volume->availableBytes > leastRoom;
    };
    return lookAtFile(folder, briefPatience, look).value_or(false);
}

const bool added = addOutputKind<HYFileWriterOutputDestination>(
    {.representedType = "HYFileWriterOutputDestination",
     .typeIdentifier = "com.nemba.velaCast.outputDestination.fileRecording",
     .outputType = HYShowStateProvider::Recording,
     .typeDescription = "File Recording",
     .settingsKey = "recordSettings",
     .name = "File Recording",
     .categoryKey = "cccc Writer",
     .iconType = HYImageRecordingOutputType,
     .helpText = "Records the program or one source to a movie or audio file.",
     .otherWords = "record video save disk mp4 mov",
     .helpTopic = "HYHTOutputDestinationsRecording"});

} // namespace

Ref<HYOutputDestinationSettings> HYFileWriterOutputDestination::makeSettings() {
    return make<HYRecordSettings>(context(), videoProvider(), audioProvider());
}

void HYFileWriterOutputDestination::didJoinShow() {
    FileOutputDestination::didJoinShow();
    estimateToken_ = recordSettings()->estimatedTimeRemaining.observe(
        this, [this](const MediaTime& estimate) { estimatedTimeRemainingChanged(estimate); });
}

void HYFileWriterOutputDestination::willLeaveShow() {
    estimateToken_.reset();
    FileOutputDestination::willLeaveShow();
}

void HYFileWriterOutputDestination::begin() {
    if (isActive()) return didStart(OutputError::errorWithCode(OutputError::AlreadyActive));
    otherFolder_.clear();
    const double delay = UserDefaults::standard().doubleValue("MovieRecordingDelay");
    if (!(delay > 0.001)) return startNow();
    delayedStart_ = Timer::once(Queue::main(), Seconds(delay), [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->startNow();
    });
}

void HYFileWriterOutputDestination::startNow(int attempt) {
    delayedStart_.reset();
    if (otherFolder_.isEmpty() && !mayStart([this, attempt] { startNow(attempt); })) return;
    startRun([this] { return makeDispatcher(); },
             [this, attempt](const Result<void>& result) {
                 const Error& error = result.error();
                 // The free name was chosen by another recording too, which was first.
                 if (error.is(PosixErrorDomain, EEXIST) && attempt < attemptsAtAFreeName) return startNow(attempt + 1);
                 if (result) {
                     recordingDidStart();
                 } else if (!error.is(OutputError::domain, OutputError::NotActive)) {
                     cannotBegin(error);
                     if (isActive()) return; // in another folder, and will tell how that went
                 }
                 didStart(error);
             });
}

Result<Ref<NMMOWriter>> HYFileWriterOutputDestination::recordWriter() const {
    const auto own = recordSettings();
    QString path = own->resolvedPath();
    if (!otherFolder_.isEmpty()) path = otherFolder_ + path.sliced(QDir(own->folder()).absolutePath().size());
    // Of "Take 0.4" the end is no extension, and other kinds of movies are not written.
    if (!QStringList{"mov", "mp4", "m4v", "m4a"}.contains(pathExtension(path).toLower())) path += ".mov";
    const QUrl wanted = QUrl::fromLocalFile(path); // never overwritten, so it may be tried unseen
    const auto free = lookAtFile(path, briefPatience, [wanted] { return hy_uniqueFileURL(wanted); });
    const auto writer = NMMOAVFoundationURLWriter::create(free.value_or(wanted));
    if (!writer) return OutputError::errorWithCode(OutputError::FailedToCreateWriter);

    const auto encoders = own->streamAdvancedSettings();
    if (own->hasVideo())
        encoders->videoDataSettings->configureWriter(**writer, HYMovieUtilities::sharedUtilities().defaultVideoCodec);
    if (own->hasAudio()) encoders->audioDataSettings->configureWriter(**writer);
    return Ref<NMMOWriter>(*writer);
}

Result<Ref<HYOutputDispatcher>> HYFileWriterOutputDestination::makeDispatcher() {
    const auto writer = recordWriter();
    if (!writer) return writer.error();
    const auto dispatcher =
        make<HYRecordOutputDispatcher>(context(), videoProvider(), *writer, audioProviderAudioMix());
    dispatcher->setFrameRateOption(recordSettings()->streamAdvancedSettings->videoDataSettings->frameRateOption);
    return dispatcher;
}

void HYFileWriterOutputDestination::recordingDidStart() {
    presentDetails(Details::Status);
    lastFileRecordingURL = writer()->URL();
    HYRecordingManager::sharedManager().recordingDidBegin(lastFileRecordingURL);
    logEvent(QStringLiteral("Started"));
    recordSettings()->folderInUse = QFileInfo(lastFileRecordingURL().toLocalFile()).path();
    changeEstimation(HYRecordSettings::Dynamic);

    const auto& utilities = HYMovieUtilities::sharedUtilities();
    const auto encoders = recordSettings()->streamAdvancedSettings();
    HYDiagnostics::shared().reportEventWithName(
        "RecordingStarted",
        {{"VideoFormat", utilities.displayValueForVideoCodec(encoders->videoDataSettings->videoCodecType)},
         {"AudioFormat", utilities.displayValueForAudioCodec(encoders->audioDataSettings->audioCodec)}});
}

void HYFileWriterOutputDestination::stopWithError(const Error& reason) {
    delayedStart_.reset();
    stopWaitingForDisk();
    const auto dispatcher = outputDispatcher();
    if (!dispatcher) return stopRun([this](const Result<void>& result) { didStop(result.error()); });

    const double duration = dispatcher->secondsRunning();
    QVariantMap usage{{"Duration", duration}};
    if (reason) usage["Error"] = reason.localizedDescription();
    const QUrl begun = lastFileRecordingURL, url = dispatcher->URL();
    if (url != begun) { // somebody has moved it
        lastFileRecordingURL = url;
        HYRecordingManager::sharedManager().recordingDidMove(begun, url);
    }
    const QVariantMap told{{HYFileWriterOutputDestinationDidStopNotificationURLKey, url},
                           {RecordingStopTimeKey, hostSeconds()},
                           {RecordingIsProgramKey, videoProvider()->providerType() == HYVideoProviderKind::ProgramOut}};
    // What follows from a disk that is gone is no news, and that the file could be closed says little.
    const bool wasDiskGone = isDiskGone(reason);
    if (wasDiskGone) dispatcher->setDelegate({});
    stopRun([self = refOf(this), url, told, reason, wasDiskGone, announces = isInShow()](const Result<void>& closed) {
        if (!closed && closed.error() != reason && !wasDiskGone) self->logError(closed.error());
        HYRecordingManager::sharedManager().recordingDidEnd(url, !wasDiskGone && !isDiskGone(closed.error()));
        if (announces) self->fileDidClose(told);
    });
    presentDetails(Details::Settings);
    logEvent(QStringLiteral("Stopped"));
    recordSettings()->folderInUse = QString();
    if (!reason && !otherFolder_.isEmpty())
        logError(QStringLiteral("The folder \"%1\" does not have the whole recording.").arg(recordSettings()->folder()),
                 QStringLiteral("The recording was continued in \"%1\".").arg(pathWithTilde(otherFolder_)));
    if (reason) // which no warning about the room shall push aside
        recordSettings()->estimationStrategy = HYRecordSettings::Static;
    else
        changeEstimation(HYRecordSettings::Static);
    HYDiagnostics::shared().reportEventWithName("RecordingStopped", usage);
    didStop(reason);
    if (isInShow()) goOnAfter(reason, duration);
}

// A share may have gone to sleep since the show was opened, or hang just as the file is made.
void HYFileWriterOutputDestination::cannotBegin(const Error& problem) {
    FileOutputDestination::cannotBegin(problem);
    goOnAfter(problem);
}

// In a new file, when it was only the old one that failed, and in the usual folder when a disk has failed or is full.
void HYFileWriterOutputDestination::goOnAfter(const Error& reason, double duration) {
    const QString usual = HYMovieUtilities::defaultRecordLocation().toLocalFile();
    QString place = QStringLiteral("a new file");
    if (reason.is(WriterErrorDomain, MovieFileWriter::FileGone)) {
        recordSettings()->makeFolder(); // whoever took the file away may have taken its folder along
        return startNow();
    }
    const bool mayGoElsewhere = otherFolder_.isEmpty() && recordSettings()->folder() != usual;
    if (mayGoElsewhere && (isDiskGone(reason) || (isDiskFull(reason) && hasRoom(usual))) && QDir().mkpath(usual))
        place = '"' + pathWithTilde(otherFolder_ = usual) + '"';
    else if (!reason.is(PosixErrorDomain, EFBIG) && // many sticks take no file of more than 4 GB
             !(reason.domain() == MediaErrorDomain && duration > shortestRun))
        return;
    logError(reason.localizedDescription(), QStringLiteral("The recording goes on in %1.").arg(place));
    startNow();
}

void HYFileWriterOutputDestination::fileDidClose(const QVariantMap& told) {
    NotificationCenter::shared().post(HYFileWriterOutputDestinationDidStopNotification, this, told);
    if (UserDefaults::standard().boolValue("RecentRecordingsWindowShowAutomatically"))
        Actions::send("showRecordings:", {.representedObject = toVariant(Ref<Object>(refOf(this)))});
}

// A disk that is short of room is told of again.
void HYFileWriterOutputDestination::changeEstimation(HYRecordSettings::EstimationStrategy strategy) {
    troubles->withdraw(roomOnDisk);
    timeRemainingStatus = Plenty;
    recordSettings()->estimationStrategy = strategy;
}

void HYFileWriterOutputDestination::estimatedTimeRemainingChanged(const MediaTime& estimate) {
    if (!estimate.isNumeric()) return;
    const auto levelAt = [this](double seconds) {
        if (seconds <= 0 && !isLive()) return Plenty; // a full disk is told of by the settings
        return seconds < 600 ? UnderTenMinutes : seconds < 1800 ? UnderThirtyMinutes : Plenty;
    };
    // While it records the estimate goes up and down: what was told ends only when there is clearly more room.
    const unsigned least = levelAt(estimate.seconds()), most = levelAt(estimate.seconds() / (isLive() ? 1.25 : 1));
    const unsigned level = std::clamp<unsigned>(timeRemainingStatus(), least, most);
    if (level == timeRemainingStatus()) return;
    timeRemainingStatus = level;
    troubles->withdraw(roomOnDisk);
    if (level == UnderThirtyMinutes)
        troubles->tell(roomOnDisk,
                       {.text = isLive() ? "Disk space is running low. Recording will stop in less than ~30 minutes."
                                         : "Disk space will not fit recordings longer than ~30 minutes."});
    else if (level == UnderTenMinutes)
        troubles->tell(
            roomOnDisk,
            {.text = isLive() ? "Disk space is running very low. Recording will stop in less than ~10 minutes."
                              : "Disk space will not fit recordings longer than ~10 minutes.",
             .weight = Trouble::Weight::Error,
             .advice = isLive()
                           ? "Delete files or start another recording to a different volume."
                           : "Delete files, select a different video codec, or choose a different destination volume.",
             .kind = Trouble::Kind::CallsForUser});
}

} // namespace vela
