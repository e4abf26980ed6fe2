#include "app/base/shell/packages/NMRemoteResourcesController.h"

#include "libs/networking/NMOnlineDefaults.h"
#include "libs/networking/WebAddresses.h"
#include "platform/data/Files.h"
#include "platform/data/Folders.h"
#include "platform/data/Json.h"
#include "platform/data/Values.h"
#include "platform/graphics/PictureFile.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"

#include <QFile>
#include <QFileInfo>

namespace vela {

using Package = NMRemoteResourcesPackage;

NMRemoteResourcesController& NMRemoteResourcesController::shared() {
    static const auto controller = make<NMRemoteResourcesController>(applicationSupportFolder() + "/Remote Resources");
    return *controller;
}

NMRemoteResourcesController::NMRemoteResourcesController(const QString& folder) : folder_(folder) {}

QList<Ref<Package>> NMRemoteResourcesController::packages() const {
    std::lock_guard lock(mutex_);
    return packages_;
}

bool NMRemoteResourcesController::isInstalled(const Package& package) const {
    return std::ranges::all_of(package.installedPaths(), [](const QString& path) { return QFileInfo::exists(path); });
}

Result<void> NMRemoteResourcesController::uninstall(const Package& package) {
    if (package.isTemplate()) QFile::remove(package.localPath());
    Result<void> result;
    for (const QString& path : package.installedPaths()) {
        if (!QFileInfo::exists(path)) continue;
        if (auto removed = removeItem(path); !removed) result = removed;
    }
    return result;
}

void NMRemoteResourcesController::resetInstalledPackages() {
    for (auto& package : packages()) (void)uninstall(*package);
}

Ref<RemoteResourcesJob> NMRemoteResourcesController::downloadAndInstall(const Ref<Package>& package,
                                                                        Job::Completion completion) {
    std::lock_guard lock(mutex_);
    auto job = make<Job>(package, [self = refOf(this), package, completion](const Error& error) {
        {
            std::lock_guard lock(self->mutex_);
            self->jobs_.removeIf([&](auto& job) { return job->package == package; });
        }
        if (error) velaLog(LogGeneral, 1, error.localizedDescription());
        if (completion) completion(error);
    });
    jobs_.append(job);
    return job;
}

QList<Ref<RemoteResourcesJob>> NMRemoteResourcesController::jobs() const {
    std::lock_guard lock(mutex_);
    return jobs_;
}

void NMRemoteResourcesController::loadIndex(const QUrl& url, Block completion) {
    {
        std::lock_guard lock(mutex_);
        waiting_.append(std::move(completion));
        if (std::exchange(isLoading_, true)) return;
    }
    auto task = sendRequest({.url = url, .timeout = Seconds(5), .ignoresCaches = true}, Queue::global(),
                            [self = refOf(this)](const Result<HttpAnswer>& answer) { self->takeIndex(answer); });
    // Documents open only when this is done, however slowly the server speaks.
    Queue::global().after(Seconds(10), [task] { task.cancel(); });
}

void NMRemoteResourcesController::takeIndex(const Result<HttpAnswer>& answer) {
    auto index = answer ? readJson(answer->body) : Result<QVariant>(answer.error());
    const auto entries = listValue(index.valueOr({}).toMap().value("packages"));
    if (!entries) {
        velaLog(LogGeneral, 1,
                QStringLiteral("The index of resource packages could not be loaded: %1")
                    .arg(index ? "it lists no packages." : index.error().localizedDescription()));
    }
    QList<Ref<Package>> packages;
    for (const QVariant& entry : entries.value_or(QVariantList()))
        if (auto package = Package::fromIndex(entry.toMap(), answer->url, folder_)) packages.append(package);

    QList<Block> waiting;
    {
        std::lock_guard lock(mutex_);
        if (entries) packages_ = packages;
        isLoading_ = false;
        waiting.swap(waiting_);
    }
    for (auto& completion : waiting) Queue::main().async(completion);
}

bool NMRemoteResourcesController::isLoading() const {
    std::lock_guard lock(mutex_);
    return isLoading_;
}

void NMRemoteResourcesController::waitForResourceIndexToBeLoaded(Block completion) {
    {
        std::lock_guard lock(mutex_);
        if (isLoading_) return waiting_.append(std::move(completion));
    }
    dispatch_async_to_main_if_needed(std::move(completion));
}

void NMRemoteResourcesController::thumbnailImage(const Ref<Package>& package, ThumbnailHandler completionHandler) {
    const QUrl url = package->thumbnailURL;
    auto answer = [completionHandler](const QImage& image, const Error& error = {}) {
        Queue::main().async([=] { completionHandler(image, error); });
    };
    {
        std::lock_guard lock(mutex_);
        if (auto known = thumbnails_.find(url); known != thumbnails_.end()) return answer(known->second);
    }
    sendRequest({.url = url}, Queue::global(), [self = refOf(this), url, answer](const Result<HttpAnswer>& loaded) {
        if (!loaded) return answer({}, loaded.error());
        const QImage image = strangersPicture(loaded->body);
        if (image.isNull()) return answer({}, Error::describing(CocoaErrorDomain, 259, "The picture can't be read."));
        {
            std::lock_guard lock(self->mutex_);
            self->thumbnails_[url] = image;
        }
        answer(image);
    });
}

void NMRemoteResourcesController::loadRemoteResources(Block completion) {
    const QUrl url = NMOnlineDefaults::sharedOnlineDefaults().URLForKey("HYRemoteResourcesURL");
    if (url.isEmpty() || !hasMakersServers()) return completion();
    shared().loadIndex(url, std::move(completion)); // without a network it fails at once
}

Ref<Package> NMRemoteResourcesController::getPackage(const QString& identifier) {
    for (auto& package : shared().packages())
        if (package->identifier == identifier) return package;
    return nullptr;
}

QList<Ref<Package>> NMRemoteResourcesController::getPackages(const QString& typePrefix) {
    auto packages = shared().packages();
    packages.removeIf([&](auto& package) { return !package->typeInIndex.startsWith(typePrefix); });
    return packages;
}

namespace {

// What the function answers for the package, else the value of nothing.
template <typename F> auto ofPackage(const QString& identifier, F read) -> std::invoke_result_t<F, const Package&> {
    auto package = NMRemoteResourcesController::getPackage(identifier);
    return package ? read(*package) : std::invoke_result_t<F, const Package&>();
}

template <typename F> QStringList ofPackages(const QString& typePrefix, F read) {
    QStringList result;
    for (auto& package : NMRemoteResourcesController::getPackages(typePrefix)) result += read(*package);
    return result;
}

} // namespace

QStringList NMRemoteResourcesController::getPackagesIDs(const QString& typePrefix) {
    return ofPackages(typePrefix, [](const Package& package) { return package.identifier; });
}

QStringList NMRemoteResourcesController::getPackagesTypes(const QString& typePrefix) {
    return ofPackages(typePrefix, [](const Package& package) { return package.typeInIndex; });
}

QStringList NMRemoteResourcesController::getPackageNames(const QString& typePrefix) {
    return ofPackages(typePrefix, [](const Package& package) { return package.titles.value("en", "-"); });
}

QString NMRemoteResourcesController::getPackageTitle(const QString& identifier) {
    return ofPackage(identifier, [](const Package& package) { return package.title(); });
}

QString NMRemoteResourcesController::getPackageType(const QString& identifier) {
    return ofPackage(identifier, [](const Package& package) { return package.typeInIndex; });
}

QString NMRemoteResourcesController::getCategory(const QString& identifier, const QString& without) {
    return getPackageType(identifier).remove(without);
}

QString NMRemoteResourcesController::getPackageDescription(const QString& identifier) {
    return ofPackage(identifier, [](const Package& package) { return package.descriptions.value("en"); });
}

QString NMRemoteResourcesController::getPackageHelpURL(const QString& identifier) {
    return ofPackage(identifier, [](const Package& package) { return package.helpURLs.value("en"); });
}

QUrl NMRemoteResourcesController::getLayerPackageDestinationURL(const QString& identifier) {
    return ofPackage(identifier, [](const Package& package) {
        return shared().isInstalled(package) ? QUrl::fromLocalFile(package.installedPaths().first()) : QUrl();
    });
}

bool NMRemoteResourcesController::isRemotePackage(const QString& identifier) {
    return bool(getPackage(identifier));
}

bool NMRemoteResourcesController::isPackageInstalled(const QString& identifier) {
    return ofPackage(identifier, [](const Package& package) { return shared().isInstalled(package); });
}

void NMRemoteResourcesController::setPackageThumbnail(const QString& identifier,
                                                      std::function<void(const QImage&)> completion) {
    if (auto package = getPackage(identifier))
        shared().thumbnailImage(package, [completion](const QImage& image, const Error&) { completion(image); });
}

Ref<RemoteResourcesJob> NMRemoteResourcesController::downloadAndInstallPackage(const QString& identifier,
                                                                               Block completion) {
    auto package = getPackage(identifier);
    if (!package) return nullptr;
    return shared().downloadAndInstall(package, [completion](const Error&) { completion(); });
}

void NMRemoteResourcesController::uninstallPackage(const QString& identifier) {
    if (auto package = getPackage(identifier)) (void)shared().uninstall(*package);
}

} // namespace vela
