#include "app/core/sources/templates/HYAnimationTemplateRepository.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/Openers.h"
#include "app/base/shell/packages/NMRemoteResourcesController.h"
#include "app/core/rendering/templates/TemplateImports.h"
#include "app/core/sources/templates/HYSourceTemplatesRepository.h"
#include "platform/data/Bundle.h"
#include "platform/data/Folders.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

static const QString sourcesFolder = QStringLiteral("/Sources");
static const QString packagePrefix = QStringLiteral("remote.source.");

static void openAnimationFile(const QString& path) {
    HYAnimationTemplateRepository::sharedAnimationTemplateRepository().importAnimationAtURLWithAlertConfirmation(
        QUrl::fromLocalFile(path));
}

static const bool provided =
    LaunchSteps::provide(
        "TemplateRepositories",
        [] { HYAnimationTemplateRepository::sharedAnimationTemplateRepository().updateRemoteTemplates(); }) &&
    addFileOpener("hysource", openAnimationFile);

HYAnimationTemplateRepository::Places HYAnimationTemplateRepository::Places::standard() {
    Places places{{Bundle::main().resourcePath() + sourcesFolder}, groupContainerFolder("com.nemba.HYSources")};
    places.folders.append(places.imports);
    for (const QString& folder : applicationSupportFolders())
        places.folders << folder + sourcesFolder << folder + "/Remote Resources" + sourcesFolder;
    return places;
}

HYAnimationTemplateRepository& HYAnimationTemplateRepository::sharedAnimationTemplateRepository() {
    static const auto& shared = *new Ref(make<HYAnimationTemplateRepository>());
    return *shared;
}

HYAnimationTemplateRepository::HYAnimationTemplateRepository(const Places& places)
    : HYCompositionRepository(places.imports, {"Animations", "animationTemplates"}), places_(places) {}

void HYAnimationTemplateRepository::setup() {
    HYCompositionRepository::setup();
    for (const auto& category : HYSourceTemplatesRepository::standardSourceCategories())
        addCategories({category.categoryKey});
    files_.async([self = refOf(this)] {
        self->loadTemplatesFromPaths(self->places_.folders);
        self->templatesLoaded = true;
    });
}

QStringList HYAnimationTemplateRepository::fileExtensions() const {
    return HYCompositionRepository::fileExtensions() << QStringLiteral("hysource");
}

HYCompositionRepository::Template HYAnimationTemplateRepository::templateAtURL(const QUrl& url) const {
    return HYCompositionTemplate::withCompositionURL<HYAnimationTemplate>(url);
}

// ---- The maker's packages

void HYAnimationTemplateRepository::updateRemoteTemplates() {
    NMRemoteResourcesController::shared().waitForResourceIndexToBeLoaded([self = refOf(this)] {
        self->files_.async([self] {
            for (const QString& package : NMRemoteResourcesController::getPackagesIDs(packagePrefix))
                self->updateRemotePackage(package);
        });
    });
}

void HYAnimationTemplateRepository::updateRemotePackage(const QString& package) {
    const auto listed = templateWithIdentifier(package);
    if (NMRemoteResourcesController::isPackageInstalled(package)) {
        if (listed && !listed->isInstalled()) removeTemplate(listed);
        addInstalledPackage(*this, package);
    } else if (!listed) {
        const auto offer = make<HYAnimationTemplate>();
        offer->compositionIdentifier = package; // until the composition tells its own
        describePackage(offer, package, packagePrefix, *this);
        addTemplate(offer);
    }
}

// ---- Importing

void HYAnimationTemplateRepository::importAnimation(const QUrl& url, ImportHandler completionHandler) {
    files_.async([self = refOf(this), url, completionHandler] {
        const auto path = installTemplateFile(url.toLocalFile(), self->places_.imports, *self);
        const auto imported =
            path ? HYCompositionTemplate::withCompositionURL<HYAnimationTemplate>(QUrl::fromLocalFile(*path)) : nullptr;
        if (imported) {
            self->addTemplate(imported);
            Queue::main().async([added = toVariant(imported)] {
                NotificationCenter::shared().post(HYAnimationTemplateRepositoryDidImportAnimationTemplateNotification,
                                                  nullptr,
                                                  {{HYAnimationTemplateRepositoryAnimationTemplateKey, added}});
            });
        }
        if (completionHandler) completionHandler(imported, path.error());
    });
}

void HYAnimationTemplateRepository::importAnimationAtURLWithAlertConfirmation(const QUrl& url) {
    importWhenAllowed("source", url, refOf(this), [self = refOf(this), url] {
        self->importAnimation(url, [url](const Ref<HYAnimationTemplate>& imported, const Error& error) {
            reportTemplateImport("Source", "Source", url, imported, error);
        });
    });
}

} // namespace vela
