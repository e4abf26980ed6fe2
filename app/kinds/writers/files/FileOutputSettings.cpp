#include "app/kinds/writers/files/FileOutputSettings.h"

#include "app/base/shell/diagnostics/NMDiagnostics.h"
#include "app/core/outputs/providers/HYVideoProvider.h"
#include "platform/data/Bundle.h"
#include "platform/data/Files.h"
#include "platform/data/Json.h"
#include "platform/media/DiskError.h"
#include "platform/ui/Desktop.h"

#include <QDir>
#include <cerrno>
#include <unistd.h>

namespace vela {

namespace {

constexpr Seconds volumeCheckInterval(5);

int64_t bytesAvailableIn(const QString& folder) {
    if (!QFileInfo(folder).isDir()) return -1;
    const auto volume = volumeOf(folder);
    return volume ? volume->availableBytes : -1;
}

// 0 when files can be begun in it.
int writeErrorOf(const QString& folder) {
    return access(QFile::encodeName(folder + '/').constData(), W_OK | X_OK) == 0 ? 0 : errno;
}

} // namespace

void FileOutputSettings::setup() {
    startOnShowStart = true;
    stopOnShowEnd = true;
    recordLocation = defaultRecordLocation();
    recordFilename = defaultFilename();
    HYWriterOutputDestinationSettings::setup();

    triggerVolumeCheck();
    targetVolumeCheckTimer_ = Timer(Queue::main(), volumeCheckInterval, [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->triggerVolumeCheck();
    });
    filenameToken_ = recordFilename.observe(this, [this](const QString&) { tellDiagnostics(); });
    locationToken_ = recordLocation.observe(this, [this](const QString&) {
        tellDiagnostics();
        triggerVolumeCheck();
    });
}

void FileOutputSettings::cleanup() {
    targetVolumeCheckTimer_.cancel();
    locationToken_.reset();
    filenameToken_.reset();
    HYWriterOutputDestinationSettings::cleanup();
}

Fields FileOutputSettings::locationAndFilename(const QString& aboutLocation, const QString& aboutFilename) {
    const auto text = [](const QString& apiKey, const QString& name, const QString& about) {
        return Field{.key = "record" + name,
                     .apiKey = apiKey,
                     .name = name,
                     .description = about,
                     .undoName = Bundle::main().localizedString("UndoActionRecordSettingsRecord" + name,
                                                                "Change Record " + name),
                     .defaultValue = QStringLiteral("")};
    };
    return {text("location", "Location", aboutLocation), text("filename", "Filename", aboutFilename)};
}

void FileOutputSettings::updateWithApiRepresentation(const QVariantMap& attributes) {
    QVariantMap given = attributes;
    if (isJsonNull(attributes["location"])) given["location"] = defaultRecordLocation();
    if (isJsonNull(attributes["filename"])) given["filename"] = defaultFilename();
    HYWriterOutputDestinationSettings::updateWithApiRepresentation(given);
}

void FileOutputSettings::tellDiagnostics() const {
    NMDiagnostics::setCustomValue(dictionaryRepresentation(), HYDiagnosticsKeyRecordSettings);
}

QString FileOutputSettings::folder() const {
    return pathWithoutTilde(recordLocation);
}

QString FileOutputSettings::resolvedPath() const {
    return QDir(folder()).absolutePath() + '/' + filenameTokenizer.detokenizeFilename(recordFilename);
}

void FileOutputSettings::showRecordFolderInFinder() const {
    if (!openFile(folder())) beep();
}

int64_t FileOutputSettings::queryBytesAvailable(const QString& folder) {
    return lookAtFile(folder, briefPatience, [folder] { return bytesAvailableIn(folder); }).value_or(-1);
}

void FileOutputSettings::triggerVolumeCheck() {
    bytesAvailableOnVolume = queryBytesAvailable(folder());
}

Error FileOutputSettings::prepareFolder() {
    if (const Error problem = accessProblem()) return problem;
    if (recordLocation() == defaultRecordLocation() && !makeFolder()) return diskError(ENOENT, resolvedPath());
    triggerVolumeCheck();
    return folderProblem();
}

bool FileOutputSettings::makeFolder() const {
    const auto make = [folder = folder()] { return QDir().mkpath(folder); };
    return lookAtFile(folder(), briefPatience, make).value_or(false);
}

Error FileOutputSettings::folderProblem() const {
    if (const Error problem = accessProblem()) return problem;
    return bytesAvailableOnVolume() == 0 ? diskError(ENOSPC, fileInFolder()) : Error();
}

Error FileOutputSettings::accessProblem() const {
    if (folder().isEmpty()) return Error::describing(PosixErrorDomain, ENOENT, "No folder is chosen.");
    const int error =
        lookAtFile(folder(), briefPatience, [folder = folder()] { return writeErrorOf(folder); }).value_or(ETIMEDOUT);
    const bool willBeMade = error == ENOENT && recordLocation() == defaultRecordLocation();
    return error && !willBeMade ? diskError(error, fileInFolder()) : Error();
}

bool FileOutputSettings::ready() const {
    return (hasVideo() || hasAudio()) && !folderProblem();
}

Trouble FileOutputSettings::missing() const {
    if (!hasVideo() && !hasAudio())
        return {.text = "Neither a picture nor a sound is chosen.", .weight = Trouble::Weight::Note};
    const Error problem = folderProblem();
    if (!problem) return {};
    return {.text = problem.localizedDescription(),
            .weight = Trouble::Weight::Error,
            .advice = problem.localizedRecoverySuggestion()};
}

QList<Reach> FileOutputSettings::reaches() const {
    if (recordLocation() == defaultRecordLocation()) return {};
    return {{QStringLiteral("Write recordings into"), folder()}};
}

QStringList FileOutputSettings::keyPathsAffecting(const QString& key) const {
    QStringList paths = HYWriterOutputDestinationSettings::keyPathsAffecting(key);
    if (key == "ready")
        paths << "hasVideo"
              << "bytesAvailableOnVolume";
    if (key == "summary")
        paths << "hasVideo"
              << "videoProvider.videoSource.name";
    return paths;
}

QString FileOutputSettings::summaryWith(QStringList parts) const {
    parts.prepend(recordLocation().isEmpty() ? QStringLiteral("–") : recordLocation());
    return parts.join(", ");
}

bool FileOutputSettings::providerHasVideo() const {
    const auto provider = videoProvider();
    return provider && provider->hasVideo();
}

QString FileOutputSettings::videoName(const QString& programName) const {
    const auto provider = videoProvider();
    return provider ? provider->videoProviderNameWithProgramName(programName) : programName;
}

} // namespace vela
