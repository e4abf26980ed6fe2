#include "rendering/templates/HYFilterTemplateRepository.h"

#include "data/Bundle.h"
#include "data/Files.h"
#include "data/Folders.h"
#include "object/NotificationCenter.h"
#include "threads/MainThread.h"
#include "ui/Alert.h"
#include "ui/Images.h"

#include <QDir>
#include <QFileInfo>

namespace vela {

static const QString filtersFolder = QStringLiteral("Filters");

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

HYFilterTemplateRepository::HYFilterTemplateRepository(const Places& places) : places_(places) {}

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

// The file at its new place, which is whole at every moment; also when it lies there already.
static Result<QString> installFile(const QString& path, const QString& folder) {
    const QString name = QFileInfo(path).fileName(), destination = folder + '/' + name;
    if (!isPlainFileName(name)) return posixError(EINVAL, path);
    if (!QDir().mkpath(folder)) return posixError(EACCES, folder);
    if (isSameItem(path, destination)) return destination;
    const auto workplace = replacementFolder(destination);
    if (!workplace) return workplace.error();
    const QString copy = *workplace + '/' + name;
    Result<void> done = copyItem(path, copy);
    if (done) done = QFileInfo::exists(destination) ? replaceItem(destination, copy) : moveItem(copy, destination);
    (void)removeItem(*workplace); // only a leftover
    if (!done) return done.error();
    return destination;
}

Result<Ref<HYFilterTemplate>> HYFilterTemplateRepository::copyAndRead(const QUrl& url) const {
    const auto path = installFile(url.toLocalFile(), places_.imports);
    if (!path) return path.error();
    return HYCompositionTemplate::withCompositionURL<HYFilterTemplate>(QUrl::fromLocalFile(*path));
}

void HYFilterTemplateRepository::importFilter(const QUrl& url, ImportHandler completionHandler) {
    Queue::global(Queue::Quality::UserInitiated).async([self = refOf(this), url, completionHandler] {
        const auto imported = self->copyAndRead(url);
        if (imported && *imported) self->addTemplate(*imported);
        if (completionHandler) completionHandler(imported.valueOr(nullptr), imported.error());
    });
}

void HYFilterTemplateRepository::importFilterWithAlertConfirmation(const QUrl& url) {
    importFilter(url, [url](const Ref<HYFilterTemplate>& imported, const Error& error) {
        Queue::main().async([=] {
            Alert alert(QStringLiteral("Filter Import sucessful"),
                        imported
                            ? QStringLiteral("The filter '%1' has been succesfully imported.").arg(imported->name())
                            : QString());
            if (!imported) {
                alert.messageText = QStringLiteral("Filter Import failed");
                const QString name = QFileInfo(url.toString(QUrl::FullyEncoded)).completeBaseName();
                alert.informativeText = QStringLiteral("The file '%1' could not be imported\n%2")
                                            .arg(name, error ? error.localizedDescription() : QString());
            }
            alert.icon = imageNamed(QStringLiteral("velaCastFilter.icns"));
            alert.runModal();
        });
    });
}

// ---- Documents

Result<QVariantList>
HYFilterTemplateRepository::propertyListRepresentationWithSavingDependencies(const QVariantMap& dependencies,
                                                                             const QString& documentLocation) {
    const QString folder = documentLocation + '/' + filtersFolder;
    if (!QDir().mkpath(folder)) return posixError(EACCES, folder);
    return propertyListRepresentation(dependencies.value(QStringLiteral("filterTemplates")).toStringList(), folder);
}

bool HYFilterTemplateRepository::addCompositionTemplatesFromPropertyList(const QVariantList& entries,
                                                                         const QString& documentLocation) {
    addCompositionTemplates(entries, documentLocation + '/' + filtersFolder);
    return true;
}

} // namespace vela
