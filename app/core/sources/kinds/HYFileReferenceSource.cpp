#include "app/core/sources/kinds/HYFileReferenceSource.h"

#include "app/base/files/HYFileRepository.h"
#include "app/base/shell/events/Troubles.h"
#include "app/base/uikit/controls/images/ImageOperations.h"
#include "app/core/rendering/templates/SavingDependencies.h"
#include "app/core/show/Show.h"
#include "app/core/sources/kinds/RemoteFilePath.h"
#include "libs/foundation/Paths.h"
#include "platform/data/FileLooks.h"
#include "platform/data/FileTypes.h"
#include "platform/data/Files.h"
#include "platform/data/Values.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/Images.h"

#include <QFileInfo>

namespace vela {

static const QString fileReferenceKey = QStringLiteral("fileReference");
static const QString modeKey = QStringLiteral("fileReference.referenceMode");
static const QString filePathKey = QStringLiteral("filepath");

static WeakList<HYFileReferenceSource>& allSources() {
    static auto& sources = *new WeakList<HYFileReferenceSource>;
    return sources;
}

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

void HYFileReferenceSource::setup() {
    AudibleSource::setup();
    fileObservation_ = observe(this, fileReferenceKey, New | Prior, [this](const Change& change) {
        change.isPrior ? fileReferenceWillChange() : fileReferenceDidChange();
    });
    statusObservation_ = observe(this, "fileReference.fileStatus", [this](const Change&) {
        const auto file = needsFile() ? fileReference() : nullptr;
        seen_ = std::nullopt;
        troubles->tell("file", troubleWith(file ? file->fileStatus() : HYFileStatusFound));
    });
    allSources().add(refOf(this));
    [[maybe_unused]] static const auto* looks =
        new Timer(Queue::main(), Seconds(5), lookForFiles, Seconds(-1), Seconds(1));
}

// A disk may be pulled out long before the file is to be played. Whoever plays it now keeps what it has. One look
// serves all sources, and the main thread hears only of changes.
void HYFileReferenceSource::lookForFiles() {
    struct Look {
        Weak<HYFileReferenceSource> source;
        Ref<HYFileReference> file;
        QUrl url;
        std::optional<FilePresence> known;
    };
    std::vector<Look> looks;
    for (const auto& source : allSources().all()) {
        const auto file = source->fileReference();
        if (!file || !source->needsFile() || file->fileURL() == file->ownCopy())
            continue; // the show looks after its own
        const auto known = file->canBeOpened() ? source->seen_.load() : FilePresence::Missing;
        looks.push_back({source, file, file->fileURL(), known});
    }
    if (looks.empty()) return;
    Queue::global().async([looks = std::move(looks)] {
        for (const auto& [source, file, url, known] : looks) {
            const FilePresence presence = presenceOfFile(url.toLocalFile());
            if (presence == known) continue;
            Queue::main().async([weak = source, file = file, url = url, presence] {
                if (const auto self = weak.lock(); self && !self->isCleanedUp()) self->hearOfFile(file, url, presence);
            });
        }
    });
}

void HYFileReferenceSource::hearOfFile(const Ref<HYFileReference>& file, const QUrl& url, FilePresence presence) {
    if (fileReference() != file || file->fileURL() != url) return;
    const bool isThere = presence == FilePresence::There;
    if (isThere && !file->canBeOpened()) file->checkFileStatus();
    if (!file->canBeOpened()) return; // told already
    seen_ = presence;
    troubles->tell("file", troubleWith(isThere                             ? HYFileStatusFound
                                       : presence == FilePresence::Missing ? HYFileStatusMissing
                                                                           : HYFileStatusSilent));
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

// ---- Icons

void HYFileReferenceSource::fileReferenceDidChange() {
    onMainQueue([this] {
        const auto file = fileReference();
        const QIcon icon = file ? iconForFile(file->fileURL().toLocalFile()) : QIcon();
        fileTypeIcon = icon;
        bigPreviewIcon = icon;
        sourceRepositoryIcon = icon.isNull() ? icon : imageByFittingInSize(icon, {39, 39});
        if (file && typeConformsTo(typeIdentifierOfFile(file->fileURL().toLocalFile()), "public.audio"))
            sourceRepositoryIcon = imageNamed("SpeakerActive"); // a sound has no picture to wait for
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
    if (holds) return void(++holds_);
    // The preview may still be at the frame that the program has drawn before.
    if (const auto owner = show(); owner && holds_ == 1) clock_.skipTo(owner->masterRenderTime());
    --holds_;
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
    // A caller that sends back what it has read must not turn the show's copy into a path to a temporary folder.
    const auto file = fileReference();
    if (file && file->referenceMode() == HYFileReferenceModeCopiedIntoDocument && file->fileURL().toLocalFile() == path)
        return;
    const auto named =
        owner->fileRepository->addFileReferenceWithFileURL(QUrl::fromLocalFile(path), HYFileReferenceModeAbsolutePath);
    if (canShowFile(named)) fileReference = named;
}

} // namespace vela
