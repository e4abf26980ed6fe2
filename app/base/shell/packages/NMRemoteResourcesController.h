#pragma once

#include "app/base/shell/packages/RemoteResourcesJob.h"

#include <QImage>
#include <map>

namespace vela {

// The packages of templates that the maker offers: the index of them, what is installed, downloads and removals. Safe
// from any thread; what is asked for later comes on the main thread.
class NMRemoteResourcesController : public Object {
public:
    using Package = NMRemoteResourcesPackage;
    using Job = RemoteResourcesJob;

    static NMRemoteResourcesController& shared();
    // Installs below that folder.
    explicit NMRemoteResourcesController(const QString& folder);

    // In the order of the index; empty until it is loaded.
    QList<Ref<Package>> packages() const;
    bool isInstalled(const Package& package) const;
    Result<void> uninstall(const Package& package);
    void resetInstalledPackages(); // uninstalls all

    Ref<Job> downloadAndInstall(const Ref<Package>& package, Job::Completion completion);
    QList<Ref<Job>> jobs() const; // those that run

    // Replaces the packages by those of the index. When that fails they stay.
    void loadIndex(const QUrl& url, Block completion);
    bool isLoading() const;
    // Calls at once when nothing loads and this is the main thread.
    void waitForResourceIndexToBeLoaded(Block completion);

    using ThumbnailHandler = std::function<void(const QImage& image, const Error& error)>;
    void thumbnailImage(const Ref<Package>& package, ThumbnailHandler completionHandler);

    // Of the shared controller, by identifier. Unknown ones give empty texts and lists; texts are the English ones.

    // Loads the index that the online defaults name. Without an address it only calls the completion.
    static void loadRemoteResources(Block completion);
    // The first of that identifier, or null.
    static Ref<Package> getPackage(const QString& identifier);
    static QList<Ref<Package>> getPackages(const QString& typePrefix);
    static QStringList getPackagesIDs(const QString& typePrefix);
    static QStringList getPackagesTypes(const QString& typePrefix);
    static QStringList getPackageNames(const QString& typePrefix); // "-" for those without a title
    static QString getPackageTitle(const QString& identifier);
    static QString getPackageType(const QString& identifier);
    // The type without every occurrence of the text: "lowerthirds" of "remote.layer.lowerthirds".
    static QString getCategory(const QString& identifier, const QString& without);
    static QString getPackageDescription(const QString& identifier);
    static QString getPackageHelpURL(const QString& identifier);
    // The installed file; an empty URL while there is none.
    static QUrl getLayerPackageDestinationURL(const QString& identifier);
    static bool isRemotePackage(const QString& identifier);
    static bool isPackageInstalled(const QString& identifier);
    // For unknown identifiers these do nothing and call nobody. The image is null when there is none.
    static void setPackageThumbnail(const QString& identifier, std::function<void(const QImage& image)> completion);
    static Ref<Job> downloadAndInstallPackage(const QString& identifier, Block completion);
    static void uninstallPackage(const QString& identifier);

private:
    void takeIndex(const Result<HttpAnswer>& answer);

    const QString folder_;
    mutable std::mutex mutex_; // guards what follows
    QList<Ref<Package>> packages_;
    QList<Ref<Job>> jobs_;
    bool isLoading_ = false;
    QList<Block> waiting_; // for the index
    std::map<QUrl, QImage> thumbnails_;
};

} // namespace vela
