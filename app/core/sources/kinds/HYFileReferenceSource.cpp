#include "app/core/sources/kinds/HYFileReferenceSource.h"

#include "app/base/files/HYFileRepository.h"
#include "app/base/files/HYMovieUtilities.h"
#include "app/base/shell/events/Troubles.h"
#include "app/base/uikit/controls/images/ImageOperations.h"
#include "app/core/rendering/templates/SavingDependencies.h"
#include "app/core/show/Show.h"
#include "app/core/sources/base/SourceFilters.h"
#include "app/core/sources/kinds/RemoteFilePath.h"
#include "libs/foundation/Paths.h"
#include "platform/data/FileLooks.h"
#include "platform/data/Files.h"
#include "platform/data/Values.h"
#include "platform/threads/Queue.h"
#include "platform/ui/FileIcons.h"
#include "platform/ui/Images.h"

namespace vela {

static const QString fileReferenceKey = QStringLiteral("fileReference");
static const QString modeKey = QStringLiteral("fileReference.referenceMode");
static const QString filePathKey = QStringLiteral("filepath");

static Trouble troubleWith(HYFileStatus status) {
    constexpr auto error = Trouble::Weight::Error;
    switch (status) {
    case HYFileStatusMissing:
        return {.text = "The file can't be found.", .weight = error};
    case HYFileStatusSilent:
        return {.text = "The disk of the file doesn't answer.", .weight = error};
    default:
        return {};
    }
}

// What was chosen for the show goes with it again.
static Trouble lostCopy(const Ref<HYFileReference>& file) {
    const auto copy = [weak = Weak<HYFileReference>(file)] {
        const auto file = weak.lock();
        if (!file) return;
        file->wasChosenHere = true;
        file->takeCopyOf(file->fileURL());
    };
    return {.text = "The show's own copy of the file is missing.",
            .advice = QStringLiteral("It plays from %1.").arg(file->fileURL().toLocalFile()),
            .remedy = "Copy It Again",
            .mend = copy};
}

void HYFileReferenceSource::setup() {
    AudibleSource::setup();
    fileObservation_ = observe(this, fileReferenceKey, New | Prior, [this](const Change& change) {
        change.isPrior ? fileReferenceWillChange() : fileReferenceDidChange();
    });
    statusObservation_ = observe(this, "fileReference.fileStatus", [this](const Change&) { fileStatusDidChange(); });
    copyObservation_ = observe(this, "fileReference.lacksCopy", [this](const Change&) {
        const auto file = fileReference();
        troubles->tell("copy", file && needsFile() && file->lacksCopy() ? lostCopy(file) : Trouble());
    });
    tallyObservation_ = observe(this, "tallyState", [this](const Change&) {
        if (tallyState() == HYTallyStateProgram) wasTaken();
    });
}

// Nothing on air begins anew because its disk was away: it is read again when nobody shows it any more.
void HYFileReferenceSource::fileStatusDidChange() {
    const auto file = fileReference();
    troubles->tell("file", troubleWith(file && needsFile() ? file->fileStatus() : HYFileStatusFound));
    if (file && file->fileStatus() == HYFileStatusMissing) awayFile_ = file;
    if (!file || !file->canBeOpened() || awayFile_.load().lock() != file || (active() && hasRead())) return;
    awayFile_ = Weak<HYFileReference>();
    fileIsBack();
}

void HYFileReferenceSource::didDeactivate() {
    AudibleSource::didDeactivate();
    if (awayFile_.load().lock()) onMainQueue([this] { fileStatusDidChange(); });
}

void HYFileReferenceSource::setupWithFileReference(const Ref<HYFileReference>& file) {
    fileReference = file;
    nameFallback = pathWithoutExtension(file->filename());
}

void HYFileReferenceSource::onMainQueue(std::function<void()> block) {
    Queue::main().async([weak = weakOf(this), block = std::move(block)] {
        if (const auto self = weak.lock(); self && !self->isCleanedUp()) block();
    });
}

QString HYFileReferenceSource::fileSizeDescriptionString() const {
    const auto file = fileReference();
    const qint64 size = file ? file->fileSize() : 0;
    if (size <= 0) return {};
    return QStringLiteral("Size:\u2008") + HYMovieUtilities::sharedUtilities().displayValueForFileSize(size);
}

// ---- Icons

// By its kind, which the disk may tell late: what is shown in the meantime stays.
void HYFileReferenceSource::fileReferenceDidChange() {
    onMainQueue([this] {
        const auto file = fileReference();
        const QString path = file ? file->fileURL().toLocalFile() : QString();
        const auto show = [weak = weakOf(this), file](const QMimeType& kind) {
            const auto self = weak.lock();
            const QIcon icon = iconForKind(kind);
            if (!self || self->isCleanedUp() || self->fileReference() != file || icon.isNull()) return;
            const bool isSound = kind.name().startsWith("audio/"); // which has no picture to wait for
            const auto fill = [](Property<QIcon>& place, const QIcon& with) {
                if (place().isNull()) place = with;
            };
            fill(self->fileTypeIcon, icon);
            fill(self->bigPreviewIcon, icon);
            fill(self->sourceRepositoryIcon,
                 isSound ? imageNamed("SpeakerActive") : imageByFittingInSize(icon, {39, 39}));
        };
        for (auto* place : {&fileTypeIcon, &bigPreviewIcon, &sourceRepositoryIcon}) *place = QIcon();
        const auto look = [path] { return kindOfFile(path); };
        if (const auto kind = lookAtFile(path, Seconds(0), look, show)) show(*kind);
        layerSettingIcon = defaultLayerSettingIcon();
        updateQuicklookInformation();
    });
}

void HYFileReferenceSource::updateQuicklookInformation() {
    const auto file = fileReference();
    if (!file || !file->canBeOpened()) return;
    Queue::global().async([weak = weakOf(this), file] {
        const QIcon thumbnail = quickLookImageWithURL(file->fileURL(), {256, 256});
        if (thumbnail.isNull()) return;
        Queue::main().async([weak, file, thumbnail] {
            if (const auto self = weak.lock(); self && self->fileReference() == file)
                self->sourceRepositoryIcon = thumbnail;
        });
    });
}

// ---- Frames

bool HYFileReferenceSource::bringFirstPicture() {
    return !hasVideo() || (videoFrame() && bringFilteredPicture());
}

void HYFileReferenceSource::holdFirstPicture(bool holds) {
    if (holds) filterChain().isUpToDate = false;
    if (holds) return void(++holds_);
    // The preview may still be at the frame that the program has drawn before.
    if (const auto owner = show(); owner && holds_ == 1) clock_.skipTo(owner->masterRenderTime());
    --holds_;
}

// A switcher has all of its sources running, and takes one that may be over by then. It is asked at once: a brief sound
// that has just begun may end before the main thread gets there, and would be heard twice.
void HYFileReferenceSource::wasTaken() {
    if (remainingTime() == 0) onMainQueue([this] { playAgainIfOver(); });
}

// ---- Saving and undo

Error HYFileReferenceSource::restoreError(const QString& reason) {
    constexpr int fileReadCorruptFile = 259;
    return Error::describing(CocoaErrorDomain, fileReadCorruptFile, reason);
}

Result<void> HYFileReferenceSource::setupWithProperties(const QVariantMap& properties) {
    if (auto done = AudibleSource::setupWithProperties(properties); !done) return done;
    const auto stored = stringValue(properties.value(fileReferenceKey));
    if (!stored) return {};
    const auto owner = show();
    const auto file =
        owner && owner->fileRepository ? owner->fileRepository->fileReferenceForIdentifier(*stored) : nullptr;
    if (!file) return restoreError(QStringLiteral("The show has no media file %1.").arg(*stored));
    if (file != fileReference()) fileReference = file;
    return {};
}

QVariantMap HYFileReferenceSource::dictionaryRepresentation() const {
    QVariantMap dictionary = AudibleSource::dictionaryRepresentation();
    if (const auto file = fileReference()) dictionary[fileReferenceKey] = file->identifier();
    return dictionary;
}

QVariantMap HYFileReferenceSource::pasteboardPropertyList() const {
    QVariantMap dictionary = AudibleSource::pasteboardPropertyList();
    if (const auto file = fileReference())
        dictionary["fileReferenceDehydrated"] = file->dictionaryRepresentationForPasteboard();
    return dictionary;
}

bool HYFileReferenceSource::isEquivalentToDictionaryRepresentation(const QVariantMap& dictionary) const {
    const auto file = fileReference();
    return file && dictionary.value(fileReferenceKey) == file->identifier();
}

void HYFileReferenceSource::determineSavingDependencies(QVariantMap& dependencies) const {
    AudibleSource::determineSavingDependencies(dependencies);
    if (const auto file = fileReference()) addSavingDependency(dependencies, "fileReferences", file->identifier());
}

QMap<QString, QString> HYFileReferenceSource::undoablePropertiesAndActionNames() const {
    auto names = AudibleSource::undoablePropertiesAndActionNames();
    names["name"] = "UndoActionSourceName";
    names[modeKey] = "UndoActionFileReferenceSourceFileRefererenceMode";
    names[fileReferenceKey] = "UndoActionFileReferenceSourceFile";
    return names;
}

QVariant HYFileReferenceSource::valueForUndefinedKey(const QString& key) const {
    if (key != modeKey) return AudibleSource::valueForUndefinedKey(key);
    const auto file = fileReference();
    return file ? file->referenceMode.variant() : QVariant();
}

bool HYFileReferenceSource::setValueForUndefinedKey(const QString& key, const QVariant& value) {
    if (key != modeKey) return AudibleSource::setValueForUndefinedKey(key, value);
    const auto file = fileReference();
    return file && file->referenceMode.setVariant(value);
}

// ---- Remote control

void HYFileReferenceSource::addSourceParameterDescriptions(QVariantList& descriptions) {
    AudibleSource::addSourceParameterDescriptions(descriptions);
    descriptions.append(QVariantMap{{"key", filePathKey},
                                    {"name", "File Path"},
                                    {"description", "Absolute path to the referenced media file."},
                                    {"type", "string"},
                                    {"default-value", ""}});
}

void HYFileReferenceSource::addSourceSpecificAPIData(QVariantMap& attributes) const {
    AudibleSource::addSourceSpecificAPIData(attributes);
    if (const auto file = fileReference()) attributes[filePathKey] = file->fileURL().toLocalFile();
}

void HYFileReferenceSource::updateWithAPIData(const QVariantMap& attributes) {
    AudibleSource::updateWithAPIData(attributes);
    const QString path = pathFromRemoteControl(stringValue(attributes.value(filePathKey)).value_or(QString()));
    const auto owner = show();
    if (!path.startsWith('/') || !owner || !owner->fileRepository) return;
    if (const auto file = fileReference(); file && file->fileURL().toLocalFile() == path) return fileWasNamedAgain();
    const auto named =
        owner->fileRepository->addFileReferenceWithFileURL(QUrl::fromLocalFile(path), HYFileReferenceModeAbsolutePath);
    if (canShowFile(named)) fileReference = named;
}

} // namespace vela
