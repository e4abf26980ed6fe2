#include "app/core/document/ShowPackage.h"

#include "app/base/uikit/controls/images/ImageOperations.h"
#include "app/core/layers/templates/HYLayerTemplateRepository.h"
#include "app/core/rendering/templates/HYFilterTemplateRepository.h"
#include "app/core/sources/templates/HYAnimationTemplateRepository.h"
#include "libs/foundation/BundleInformation.h"
#include "libs/foundation/Versions.h"
#include "platform/data/Bundle.h"
#include "platform/data/Files.h"
#include "platform/data/PropertyList.h"
#include "platform/threads/Log.h"

#include <QBuffer>
#include <QDir>
#include <QPixmap>
#include <QScopeGuard>
#include <QThread>
#include <filesystem>
#include <thread>
#include <unistd.h>

namespace vela {

namespace {

Result<void> makeFolder(const QString& path) {
    std::error_code error;
    std::filesystem::create_directories(QFile::encodeName(path).toStdString(), error);
    return error ? posixError(error.value(), path) : Result<void>();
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
    format.insert({{"HYMacOSVersion", NMSystemVersionString()},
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
    const QString name = QStringLiteral("%1 x %2").arg(picture.width()).arg(picture.height());
    const QPixmap shown = imageWithCheckerboardBackground(QPixmap::fromImage(picture)).pixmap(picture.size(), 1.0);
    if (shown.isNull()) return none("failed to create bitmap representation of image " + name);
    QBuffer file;
    return shown.save(&file, "JPEG") ? file.data() : none("could not generate quicklook PNG representation of " + name);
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
    for (const auto& kind : compositionKinds())
        while (!kind.repository.templatesLoaded()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
}

ShowPackage::ShowPackage(const QString& path) : path_(QDir::cleanPath(path)) {}

QString ShowPackage::name() const {
    return QFileInfo(path_).completeBaseName();
}

Result<void> ShowPackage::writeBasicBundle(const PixelBufferRef& latestFrame) const {
    if (QFileInfo::exists(path_)) return posixError(EEXIST, path_);
    const QString contents = path_ + "/Contents";
    Result<void> done = makeFolder(contents);
    if (done) done = writePropertyListFile(contents + "/Info.plist", information(), PropertyListFormat::Xml);
    if (done) done = writeFileAtomically(contents + "/PkgInfo", "VELAShow");
    if (done) done = writeQuickLookFiles(latestFrame);
    if (done) done = writePropertyListFile(formatPath(), versionsAndMachine(), PropertyListFormat::Xml);
    for (const Compositions& kind : compositionKinds())
        if (done) done = makeFolder(path_ + '/' + kind.folder);
    return done;
}

// A show without its preview is a whole show.
Result<void> ShowPackage::writeQuickLookFiles(const PixelBufferRef& frame) const {
    const QString folder = path_ + "/QuickLook";
    if (auto made = makeFolder(folder); !made) return made;
    const QByteArray preview = previewOf(frame);
    if (preview.isEmpty()) return {};
    if (const auto written = writeFileAtomically(folder + "/Preview.jpg", preview); !written)
        velaLog(LogSaving, 2, "failed to write quicklook preview because " + written.error().localizedDescription());
    return {};
}

Result<void> ShowPackage::markAsConverted() const {
    if (auto removed = removeItem(formatPath()); !removed) return removed; // it may be a link that leads anywhere
    return writePropertyListFile(formatPath(), versions(), PropertyListFormat::Xml);
}

Result<void> ShowPackage::replaceWith(const std::function<Result<void>(const ShowPackage&)>& write) const {
    const QString target = QFileInfo::exists(path_) ? pathWithoutLinks(path_) : path_; // a link stays one
    const auto folder = replacementFolder(target);
    if (!folder) return folder.error();
    const auto clearAway = qScopeGuard([&] { (void)removeItem(*folder); });
    const ShowPackage fresh(*folder + '/' + QFileInfo(path_).fileName());
    if (auto written = write(fresh); !written) return written;
    return replaceItem(target, fresh.path());
}

} // namespace vela
