#include "app/kinds/writers/files/FileOutputSettings.h"

#include "app/base/shell/diagnostics/NMDiagnostics.h"
#include "app/core/outputs/providers/HYVideoProvider.h"
#include "platform/data/Bundle.h"
#include "platform/data/Files.h"
#include "platform/data/Json.h"
#include "platform/media/DiskError.h"
#include "platform/ui/Desktop.h"

#include <QDir>

namespace vela {

void FileOutputSettings::setup() {
    startOnShowStart = true;
    stopOnShowEnd = true;
    recordLocation = defaultRecordLocation();
    recordFilename = defaultFilename();
    HYWriterOutputDestinationSettings::setup();

    followFolder();
    filenameToken_ = recordFilename.observe(this, [this](const QString&) { tellDiagnostics(); });
    locationToken_ = recordLocation.observe(this, [this](const QString&) {
        tellDiagnostics();
        followFolder();
    });
}

void FileOutputSettings::cleanup() {
    roomToken_.reset();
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

QString FileOutputSettings::resolvedPathIn(const QString& folder) const {
    return QDir(folder).absolutePath() + '/' + filenameTokenizer.detokenizeFilename(recordFilename);
}

void FileOutputSettings::showRecordFolderInFinder() const {
    if (!openFile(folder())) beep();
}

void FileOutputSettings::followFolder() {
    chosenFolder_ = FolderState::of(folder());
    const QString measured = measuredFolder();
    measuredFolder_ = measured == folder() ? chosenFolder_() : FolderState::of(measured);
    const auto measure = [this](int64_t bytes) { roomWasMeasured(measuredFolder_->obstacle() == ENOENT ? -1 : bytes); };
    roomToken_ = measuredFolder_->bytesAvailable.observe(this, measure, New | Initial);
}

bool FileOutputSettings::makesFolder() const {
    return isUsual(folder()) || QFileInfo(QDir::cleanPath(folder())).path() == QDir::homePath();
}

Error FileOutputSettings::folderProblem() const {
    if (folder().isEmpty()) return Error::describing(PosixErrorDomain, ENOENT, "No folder is chosen.");
    const auto chosen = chosenFolder_();
    const int obstacle = chosen ? chosen->obstacle() : 0;
    const bool willBeMade = obstacle == ENOENT && makesFolder();
    const bool isFull = bytesAvailableOnVolume() == 0;
    return (obstacle && !willBeMade) || isFull ? diskError(isFull ? ENOSPC : obstacle, folder() + "/file") : Error();
}

// A disk that does not answer may only have to wake up.
bool FileOutputSettings::ready() const {
    const Error problem = folderProblem();
    return (hasVideo() || hasAudio()) && (!problem || problem.code() == ETIMEDOUT);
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

bool FileOutputSettings::isUsual(const QString& folder) const {
    return folder == pathWithoutTilde(defaultRecordLocation());
}

Reach FileOutputSettings::reachOf(const QString& folder) const {
    return isUsual(folder) ? Reach::harmless() : Reach{QStringLiteral("Write recordings into"), folder};
}

QList<Reach> FileOutputSettings::reaches() const {
    return {reachOf(folder())};
}

Result<Granted<QString>> FileOutputSettings::grantedPathIn(const QString& folder) const {
    const QString path = resolvedPathIn(folder);
    const auto granted = Reach::grant(context()->document(), {reachOf(folder)}, path);
    return granted ? Result<Granted<QString>>(*granted) : posixError(EACCES, path);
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
