#include "app/core/layers/templates/HYLayerTemplateRepository.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/Openers.h"
#include "app/base/shell/packages/NMRemoteResourcesController.h"
#include "app/core/layers/templates/LayerFiles.h"
#include "app/core/rendering/templates/TemplateImports.h"
#include "platform/data/Bundle.h"
#include "platform/data/Folders.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

using Store = NMRemoteResourcesController;

static const QString layersFolder = QStringLiteral("/Layers");
static const QString packagePrefix = QStringLiteral("remote.layer.");

static void openLayerFile(const QString& path) {
    HYLayerTemplateRepository::sharedLayerTemplateRepository().importLayerWithAlertConfirmation(
        QUrl::fromLocalFile(path));
}

static const bool provided =
    LaunchSteps::provide("TemplateRepositories",
                         [] { HYLayerTemplateRepository::sharedLayerTemplateRepository().loadRemotePackages(); }) &&
    addFileOpener("hylayer", openLayerFile) && addFileOpener("qtz", openLayerFile);

HYLayerTemplateRepository::Places HYLayerTemplateRepository::Places::standard() {
    Places places{{Bundle::main().resourcePath() + "/Compositions"}, groupContainerFolder("com.nemba.HYLayers")};
    places.folders.append(places.imports);
    for (const QString& folder : applicationSupportFolders())
        places.folders << folder + layersFolder << folder + "/Remote Resources" + layersFolder;
    return places;
}

HYLayerTemplateRepository& HYLayerTemplateRepository::sharedLayerTemplateRepository() {
    static const auto& shared = *new Ref(make<HYLayerTemplateRepository>());
    return *shared;
}

HYLayerTemplateRepository::HYLayerTemplateRepository(const Places& places)
    : HYCompositionRepository(places.imports, {"Layers", "layerTemplates"}), places_(places) {}

void HYLayerTemplateRepository::setup() {
    HYCompositionRepository::setup();
    addCategories({"Favorites", "Audio",     "Layout",      "Switcher",   "Lower Third", "Text",          "Graphics",
                   "Time",      "Backdrop",  "Interaction", "Sports",     "Weather",     "Data Viz",      "Effects",
                   "Portrait",  "Spherical", "Tools",       "Diagnostic", "Control",     "Miscellaneous", "Debug"});
    templatesController()->setSortKeys({{"isFavorited", false},
                                        {"sortIndex"},
                                        {"category"},
                                        {"isCategoryHeadline", false},
                                        {"name", true, ListController::isLessIgnoringCase}});
    QVariantList favorites;
    for (const char* name : {"pipwindow", "singlevideo", "logo", "videoswitcher", "lowerthirds"})
        favorites.append(QString(QStringLiteral("com.nemba.marbeck.layer.") + name));
    UserDefaults::standard().registerDefaults({{HYLayerTemplatesUserFavorites, favorites}});
    files_.async([self = refOf(this)] { self->loadLayerTemplates(); });
}

// ---- Loading

void HYLayerTemplateRepository::loadLayerTemplates() {
    loadTemplatesFromPaths(places_.folders);
    addTemplate(HYLayerTemplate::getMoreLayersLayerTemplate());
    addTemplate(HYLayerTemplate::importLayersFromDiskLayerTemplate());
    templatesLoaded = true;
}

void HYLayerTemplateRepository::loadRemotePackages() {
    Store::shared().waitForResourceIndexToBeLoaded([self = refOf(this)] {
        self->files_.async([self] {
            for (const QString& package : Store::getPackagesIDs(packagePrefix)) self->addRemotePackage(package);
        });
    });
}

void HYLayerTemplateRepository::addRemotePackage(const QString& package) {
    if (addInstalledPackage(*this, package)) return;
    const auto offer = make<HYLayerTemplate>(weakOf(this));
    describePackage(offer, package, packagePrefix, *this);
    addTemplate(offer);
}

Ref<HYLayerTemplate> HYLayerTemplateRepository::read(const QString& path) const {
    return std::static_pointer_cast<HYLayerTemplate>(templateAtURL(QUrl::fromLocalFile(path)));
}

HYCompositionRepository::Template HYLayerTemplateRepository::templateAtURL(const QUrl& url) const {
    auto read = make<HYLayerTemplate>(weakOf(this));
    return read->updateTemplateWithCompositionURL(url) ? read : nullptr;
}

Ref<HYLayerTemplate> HYLayerTemplateRepository::layerTemplate(const QString& compositionIdentifier,
                                                              std::optional<double> version) const {
    return std::dynamic_pointer_cast<HYLayerTemplate>(
        version ? templateForCompositionIdentifier(compositionIdentifier, *version)
                : templateForCompositionIdentifier(compositionIdentifier));
}

Ref<HYLayerTemplate> HYLayerTemplateRepository::layerTemplateForShow(const Ref<Show>& show,
                                                                     const QString& compositionIdentifier,
                                                                     std::optional<double> version) {
    return std::dynamic_pointer_cast<HYLayerTemplate>(templateForShow(show, compositionIdentifier, version));
}

// ---- Importing and exporting

static void announce(const QString& name, const Ref<HYLayerTemplate>& layerTemplate) {
    if (layerTemplate)
        NotificationCenter::shared().post(name, nullptr,
                                          {{HYLayerTemplateRepositoryLayerTemplateKey, toVariant(layerTemplate)}});
}

void HYLayerTemplateRepository::importLayer(const QUrl& url, ImportHandler completionHandler) {
    files_.async([self = refOf(this), url, completionHandler] {
        const auto path = installLayerFile(url.toLocalFile(), self->places_.imports, *self);
        const auto imported = path ? self->read(*path) : nullptr;
        if (imported) self->addTemplate(imported); // before the next one looks for an earlier import
        Queue::main().async([completionHandler, imported, error = path.error()] {
            if (completionHandler) completionHandler(imported, error);
            announce(HYLayerTemplateRepositoryDidImportLayerTemplateNotification, imported);
        });
    });
}

void HYLayerTemplateRepository::importLayerWithAlertConfirmation(const QUrl& url) {
    importWhenAllowed("layer", url, refOf(this), [self = refOf(this), url] {
        self->importLayer(url, [url](const Ref<HYLayerTemplate>& imported, const Error& error) {
            reportTemplateImport("Layer", "layer", url, imported, error);
        });
    });
}

void HYLayerTemplateRepository::exportLayer(const Ref<HYLayerTemplate>& layerTemplate, const QUrl& url,
                                            std::function<void(const Result<void>&)> completionHandler) {
    files_.async([self = refOf(this), from = layerTemplate->compositionURL(), url, completionHandler] {
        const auto result = exportLayerFile(from.toLocalFile(), url.toLocalFile());
        Queue::main().async([result, completionHandler, exported = result ? self->read(url.toLocalFile()) : nullptr] {
            if (completionHandler) completionHandler(result);
            announce(HYLayerTemplateRepositoryDidExportLayerTemplateNotification, exported);
        });
    });
}

// ---- Headings

void HYLayerTemplateRepository::updateCategoryHeadlines() {
    constexpr qint64 favorites = -1;
    templatesController()->rearrangeObjects();
    QSet<Group> groups;
    for (const auto& entry : templatesController()->arrangedObjects()) {
        const auto& shown = static_cast<const HYLayerTemplate&>(*entry);
        if (!shown.isCategoryHeadline())
            groups.insert(shown.isFavorited() ? Group(favorites, "Favorites")
                                              : Group(shown.sortIndex(), shown.category()));
    }
    for (const Group& group : headlines_.keys())
        if (!groups.contains(group)) removeTemplate(headlines_.take(group));
    for (const Group& group : std::as_const(groups)) {
        if (headlines_.contains(group)) continue;
        const auto headline = make<HYLayerTemplate>();
        headline->isCategoryHeadline = true;
        headline->isFavorited = group.first == favorites;
        headline->sortIndex = std::max<qint64>(group.first, 0);
        headline->name = group.second;
        headline->category = group.second;
        headlines_.insert(group, headline);
        addTemplate(headline);
    }
}

} // namespace vela
