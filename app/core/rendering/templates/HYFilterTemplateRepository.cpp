#include "app/core/rendering/templates/HYFilterTemplateRepository.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/Openers.h"
#include "app/core/rendering/templates/TemplateImports.h"
#include "platform/data/Bundle.h"
#include "platform/data/Files.h"
#include "platform/data/Folders.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

static const QString filtersFolder = QStringLiteral("Filters");

static void openFilterFile(const QString& path) {
    HYFilterTemplateRepository::sharedFilterTemplateRepository().importFilterWithAlertConfirmation(
        QUrl::fromLocalFile(path));
}

static const bool provided =
    LaunchSteps::provide("TemplateRepositories",
                         [] { HYFilterTemplateRepository::sharedFilterTemplateRepository(); }) &&
    addFileOpener("hyfilter", openFilterFile);

HYFilterTemplateRepository::Places HYFilterTemplateRepository::Places::standard() {
    const QString resources = Bundle::main().resourcePath() + '/';
    Places places{{resources + QStringLiteral("System Filters")},
                  {resources + filtersFolder},
                  groupContainerFolder(QStringLiteral("com.nemba.HYFilters"))};
    places.customFilters.append(places.imports);
    for (const QString& folder : applicationSupportFolders()) places.customFilters.append(folder + '/' + filtersFolder);
    return places;
}

HYFilterTemplateRepository& HYFilterTemplateRepository::sharedFilterTemplateRepository() {
    static const auto& shared = *new Ref(make<HYFilterTemplateRepository>());
    return *shared;
}

HYFilterTemplateRepository::HYFilterTemplateRepository(const Places& places)
    : HYCompositionRepository(places.imports, {"Filters", "filterTemplates"}), places_(places) {}

void HYFilterTemplateRepository::setup() {
    HYCompositionRepository::setup();
    templatesController()->setSortKeys({{QStringLiteral("fromSystem")}, {QStringLiteral("name")}});
    Queue::global(Queue::Quality::UserInitiated).async([self = refOf(this)] { self->loadTemplates(); });
}

void HYFilterTemplateRepository::loadTemplates() {
    for (const QString& folder : places_.systemFilters)
        for (const QString& path : filesBelow(folder, fileExtensions()))
            if (const auto known =
                    HYCompositionTemplate::withCompositionURL<HYFilterTemplate>(QUrl::fromLocalFile(path))) {
                known->fromSystem = true;
                addTemplate(known);
            }
    loadTemplatesFromPaths(places_.customFilters);
    templatesLoaded = true;
}

QStringList HYFilterTemplateRepository::fileExtensions() const {
    return HYCompositionRepository::fileExtensions() << QStringLiteral("hyfilter");
}

HYCompositionRepository::Template HYFilterTemplateRepository::templateAtURL(const QUrl& url) const {
    return HYCompositionTemplate::withCompositionURL<HYFilterTemplate>(url);
}

// ---- Importing

Result<Ref<HYFilterTemplate>> HYFilterTemplateRepository::copyAndRead(const QUrl& url) const {
    const auto path = installTemplateFile(url.toLocalFile(), places_.imports, *this);
    if (!path) return path.error();
    return HYCompositionTemplate::withCompositionURL<HYFilterTemplate>(QUrl::fromLocalFile(*path));
}

void HYFilterTemplateRepository::importFilter(const QUrl& url, ImportHandler completionHandler) {
    Queue::global(Queue::Quality::UserInitiated).async([self = refOf(this), url, completionHandler] {
        const auto imported = self->copyAndRead(url);
        if (imported && *imported) {
            self->addTemplate(*imported);
            Queue::main().async([added = toVariant(*imported)] {
                NotificationCenter::shared().post(HYFilterTemplateRepositoryDidImportFilterTemplateNotification,
                                                  nullptr, {{"filterTemplate", added}});
            });
        }
        if (completionHandler) completionHandler(imported.valueOr(nullptr), imported.error());
    });
}

void HYFilterTemplateRepository::importFilterWithAlertConfirmation(const QUrl& url) {
    importWhenAllowed("filter", url, refOf(this), [self = refOf(this), url] {
        self->importFilter(url, [url](const Ref<HYFilterTemplate>& imported, const Error& error) {
            reportTemplateImport("Filter", "filter", url, imported, error);
        });
    });
}

} // namespace vela
