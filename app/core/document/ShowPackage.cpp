#include "app/core/document/ShowPackage.h"

#include "app/base/files/HYFileReference.h"
#include "app/base/uikit/controls/images/ImageOperations.h"
#include "app/core/layers/templates/HYLayerTemplateRepository.h"
#include "app/core/rendering/templates/HYFilterTemplateRepository.h"
#include "app/core/sources/templates/HYAnimationTemplateRepository.h"
#include "libs/foundation/BundleInformation.h"
#include "platform/data/Bundle.h"
#include "platform/data/FileDescriptor.h"
#include "platform/data/FileLooks.h"
#include "platform/data/Files.h"
#include "platform/data/PropertyList.h"
#include "platform/object/Try.h"
#include "platform/threads/Log.h"

#include <QBuffer>
#include <QCryptographicHash>
#include <QDir>
#include <QDirIterator>
#include <QScopeGuard>
#include <QSysInfo>
#include <QThread>
#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

namespace vela {

namespace {

Result<void> makeFolder(const QString& path) {
    std::error_code error;
    std::filesystem::create_directories(QFile::encodeName(path).toStdString(), error);
    return error ? posixError(error.value(), path) : Result<void>();
}

// Into a package that nobody sees yet: `replaceItem` brings it to the disk, all at once.
Result<void> writeNew(const QString& path, const QByteArray& data) {
    FileDescriptor file(::open(QFile::encodeName(path).constData(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    const bool isWritten = file >= 0 && file.write(data.constData(), data.size()) && file.close();
    return isWritten ? Result<void>() : posixError(errno, path);
}

Result<void> writeNew(const QString& path, const QVariantMap& root, PropertyListFormat format) {
    TRY(const QByteArray data, writePropertyList(root, format));
    return writeNew(path, data);
}

QVariantMap versions() {
    return {{"HYDocumentFormatVersion", QString::number(ShowPackage::CurrentFormatVersion, 'f', 3)},
            {"HYApplicationRevision", bundleVersionAsNumber()},
            {"HYApplicationVersion", shortVersionString()}};
}

QVariantMap versionsAndMachine() {
    const QByteArray model = readFile("/sys/class/dmi/id/product_name").valueOr({}).trimmed();
    const double gigabytes = double(sysconf(_SC_PHYS_PAGES)) * double(sysconf(_SC_PAGESIZE)) / (1 << 30);
    QVariantMap format = versions();
    format.insert({{"HYMacOSVersion", QSysInfo::prettyProductName()},
                   {"HYProcessorCount", QThread::idealThreadCount()},
                   {"HYHardwareModel", QString::fromLatin1(model.isEmpty() ? "unknown" : model)},
                   {"HYPhysicalMemory", QString::number(gigabytes, 'f', 2) + " GB"}});
    return format;
}

QVariantMap information() {
    const QString savedWith = Bundle::main().localizedString("SavedWithVersion", "Saved with velaCast %1");
    return {{"CFBundleInfoDictionaryVersion", "6.0"},
            {"CFBundlePackageType", "Show"},
            {"CFBundleShortVersionString", shortVersionString()},
            {"CFBundleGetInfoString", savedWith.arg(shortVersionString())}};
}

// Empty when there is none; the log says why.
QByteArray previewOf(const PixelBufferRef& frame) {
    const auto none = [](const QString& reason) {
        velaLog(LogSaving, 2, reason);
        return QByteArray();
    };
    if (!frame) return none("layer container view returned nil content image when trying to create quicklook files");
    const QImage picture = PixelBuffer::image(frame);
    QBuffer file;
    if (pictureOnCheckerboard(picture).save(&file, "JPEG")) return file.data();
    return none(QStringLiteral("could not generate quicklook PNG representation of %1 x %2")
                    .arg(picture.width())
                    .arg(picture.height()));
}

// A folder that can't be listed may hold films that nobody knows of.
Result<void> canListMedia(const QString& package) {
    const QString folder = mediaFolderInPackage(package);
    std::error_code error;
    const std::filesystem::directory_iterator entries(QFile::encodeName(folder).toStdString(), error);
    return !error || error == std::errc::no_such_file_or_directory ? Result<void>() : posixError(error.value(), folder);
}

// Many sticks refuse signs that other disks take, and give odd reasons. Tried where nothing else lies.
Result<void> canBeNamed(const QString& path) {
    const QByteArray name = QFile::encodeName(path);
    if (::mkdir(name.constData(), 0777) == 0) return ::rmdir(name.constData()), Result<void>();
    const int number = errno;
    if (number == ENAMETOOLONG)
        return Error::describing(PosixErrorDomain, number, "The name is too long for its disk. Choose a shorter one.");
    if (number != EINVAL && number != ENOENT && number != EILSEQ) return posixError(number, path);
    return Error::describing(PosixErrorDomain, number,
                             "Its disk can't store this name. Choose one without the signs : ? * \" < > | and \\.");
}

} // namespace

const std::vector<ShowPackage::Compositions>& ShowPackage::compositionKinds() {
    static const std::vector<Compositions> kinds{
        {"filterTemplates", "Filters", HYFilterTemplateRepository::sharedFilterTemplateRepository()},
        {"animationTemplates", "Animations", HYAnimationTemplateRepository::sharedAnimationTemplateRepository()},
        {"layerTemplates", "Layers", HYLayerTemplateRepository::sharedLayerTemplateRepository()}};
    return kinds;
}

void ShowPackage::waitForTemplates() {
    for (const auto& kind : compositionKinds()) kind.repository.waitUntilLoaded();
}

ShowPackage::ShowPackage(const QString& path) : path_(QDir::cleanPath(path)) {}

QString ShowPackage::name() const {
    return QFileInfo(path_).completeBaseName();
}

QString ShowPackage::nameAmong(const QStringList& names) const {
    return names.count(name()) < 2 ? name() : QStringLiteral("%1 — %2").arg(name(), pathWithTilde(path_));
}

Result<void> ShowPackage::writeBasicBundle(const PixelBufferRef& latestFrame) const {
    if (QFileInfo::exists(path_)) return posixError(EEXIST, path_);
    const QString contents = path_ + "/Contents";
    Result<void> done = makeFolder(contents);
    if (done) done = writeNew(contents + "/Info.plist", information(), PropertyListFormat::Xml);
    if (done) done = writeNew(contents + "/PkgInfo", "VELAShow");
    if (done) done = writeQuickLookFiles(latestFrame);
    if (done) done = writeNew(formatPath(), versionsAndMachine(), PropertyListFormat::Xml);
    for (const Compositions& kind : compositionKinds())
        if (done) done = makeFolder(path_ + '/' + kind.folder);
    return done;
}

// A show without its preview is a whole show.
Result<void> ShowPackage::writeQuickLookFiles(const PixelBufferRef& frame) const {
    const QString folder = path_ + "/QuickLook";
    TRY(makeFolder(folder));
    const QByteArray preview = previewOf(frame);
    if (preview.isEmpty()) return {};
    if (const auto written = writeNew(folder + "/Preview.jpg", preview); !written)
        velaLog(LogSaving, 2, "failed to write quicklook preview because " + written.error().localizedDescription());
    return {};
}

Result<void> ShowPackage::markAsConverted() const {
    if (auto removed = removeItem(formatPath()); !removed) return removed; // it may be a link that leads anywhere
    return writePropertyListFile(formatPath(), versions(), PropertyListFormat::Xml);
}

Result<void> ShowPackage::writeCompositions(const Compositions& kind, const ShowContents& contents, bool staysInPlace,
                                            QVariantMap& document) const {
    TRY(auto entries, kind.repository.propertyListRepresentationWithSavingDependencies(contents.dependencies, path_));
    for (const auto& kept : contents.unreadableCompositions) {
        const QString name = kept.entry.value("filename").toString(), path = path_ + '/' + kind.folder + '/' + name;
        if (kept.key != kind.key || QFileInfo::exists(path)) continue; // it has been installed meanwhile
        entries.append(kept.entry);
        // All of it may have come only since the show was opened. In its own place it is left alone: it may still be
        // coming.
        const auto look = [former = ShowPackage(contents.formerPackage), folder = kind.folder, name] {
            return former.compositionFile(folder, name).value_or(QByteArray());
        };
        const QByteArray now = lookAtFile(contents.formerPackage, playingPatience, look).value_or(QByteArray());
        const QByteArray file = now.isEmpty() ? kept.file : staysInPlace ? QByteArray() : now;
        if (!file.isEmpty()) TRY(writeNew(path, file));
    }
    document.insert(kind.key, entries);
    return {};
}

Result<QByteArray> ShowPackage::store(ShowContents& contents, MediaProgress& progress) const {
    const auto findReplacedShow = [&]() -> Result<void> {
        const QByteArray there = contents.replacedShow.isEmpty() ? QByteArray() : fingerprint();
        if (there == contents.replacedShow) return {};
        if (!there.isEmpty()) return posixError(ESTALE, path_);
        return Error::describing(PosixErrorDomain, ENOENT,
                                 "It was moved or removed before all media files were copied into it.");
    };
    TRY(findReplacedShow());
    const bool staysInPlace = QFileInfo::exists(path_) && isSameItem(path_, contents.formerPackage);
    if (staysInPlace) TRY(canListMedia(path_));
    QByteArray stored;
    const Write write = [&](const ShowPackage& fresh) -> Result<void> {
        QVariantMap document = contents.propertyList;
        TRY(fresh.writeBasicBundle(contents.latestFrame));
        for (const Compositions& kind : compositionKinds())
            TRY(fresh.writeCompositions(kind, contents, staysInPlace, document));
        TRY(writeNew(fresh.documentPath(), document, PropertyListFormat::Binary));
        stored = fresh.fingerprint();
        TRY(contents.lostMedia,
            placeMedia(contents.media, fresh.path(), contents.formerPackage, staysInPlace, progress));
        return findReplacedShow();
    };
    const auto built = build(write, staysInPlace ? &ShowPackage::takeOver : &ShowPackage::giveWayTo);
    // It may have been removed meanwhile, and another one put there.
    if (built.error().is(PosixErrorDomain, ENOENT)) TRY(findReplacedShow());
    TRY(built);
    return stored;
}

QByteArray ShowPackage::fingerprint() const {
    const auto document = readFile(documentPath());
    return document ? QCryptographicHash::hash(*document, QCryptographicHash::Sha1) : QByteArray();
}

std::optional<QByteArray> ShowPackage::compositionFile(const QString& folder, const QString& name) const {
    constexpr qint64 largest = 256 << 20;
    const QString package = pathWithoutLinks(path_), file = pathWithoutLinks(path_ + '/' + folder + '/' + name);
    const bool leadsOut = !file.isEmpty() && (package.isEmpty() || !file.startsWith(package + '/'));
    if (!isPlainFileName(name) || leadsOut) return std::nullopt;
    return readFile(file, largest).valueOr({});
}

Result<QStringList> ShowPackage::listedCompositions() const {
    TRY(const QVariantMap document, readDictionaryFile(documentPath()));
    QStringList names;
    for (const Compositions& kind : compositionKinds())
        for (const QVariant& entry : document.value(kind.key).toList())
            if (const QString name = entry.toMap().value("filename").toString(); isPlainFileName(name))
                names.append(kind.folder + '/' + name);
    return names;
}

Result<void> ShowPackage::build(const Write& write,
                                Result<void> (ShowPackage::*finish)(const ShowPackage& fresh) const) const {
    const ShowPackage target(QFileInfo::exists(path_) ? pathWithoutLinks(path_) : path_); // a link stays one
    TRY(const auto folder, replacementFolder(target.path()));
    const auto clearAway = qScopeGuard([&] { (void)removeItem(folder); });
    const ShowPackage fresh(folder + '/' + QFileInfo(path_).fileName());
    TRY(canBeNamed(fresh.path()));
    TRY(write(fresh));
    return (target.*finish)(fresh);
}

Result<void> ShowPackage::giveWayTo(const ShowPackage& fresh) const {
    return replaceItem(path_, fresh.path());
}

// Until the document is exchanged the old show is whole, and from then on the new one. Its folder is held: all goes
// where that is, also when somebody moves it away meanwhile and puts another show there.
Result<void> ShowPackage::takeOver(const ShowPackage& fresh) const {
    const FileDescriptor folder(::open(QFile::encodeName(path_).constData(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (folder < 0) return posixError(errno, path_);
    const ShowPackage held(QStringLiteral("/proc/self/fd/%1").arg(int(folder)));
    const QStringList former = held.listedCompositions().valueOr({});
    TRY(const QStringList listed, fresh.listedCompositions());
    // Nothing is written or removed elsewhere, wherever the folders of the package lead.
    const QString media = QFileInfo(mediaFolderInPackage(path_)).fileName();
    for (const QString& inner : QDir(fresh.path()).entryList(QDir::Dirs | QDir::NoDotAndDotDot) + QStringList{media})
        if (QFileInfo(held.path() + '/' + inner).isSymLink()) (void)removeItem(held.path() + '/' + inner);
    const QString document = QFileInfo(documentPath()).fileName();
    QStringList names;
    for (QDirIterator files(fresh.path(), QDir::Files | QDir::Hidden | QDir::System, QDirIterator::Subdirectories);
         files.hasNext();)
        names.append(QDir(fresh.path()).relativeFilePath(files.next()));
    names.removeOne(document);
    names.append(document);
    for (const QString& name : std::as_const(names)) {
        const QString place = held.path() + '/' + name;
        Result<void> done = makeFolder(QFileInfo(place).path());
        if (done) done = replaceItem(place, fresh.path() + '/' + name);
        if (!done) return posixError(int(done.error().code()), path_ + '/' + name);
    }
    // Compositions go that the show had and has no more. All else is somebody's: the history of the show, what a sync
    // client has kept of two computers that saved at once, or what it brings before the document that lists it.
    for (const QString& name : former)
        if (!listed.contains(name)) (void)removeItem(held.path() + '/' + name);
    removeAbandonedParts(held.path());
    return {};
}

} // namespace vela
