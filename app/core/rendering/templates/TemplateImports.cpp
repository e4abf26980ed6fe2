#include "app/core/rendering/templates/TemplateImports.h"

#include "app/base/shell/help/HYHelpManager.h"
#include "app/base/shell/packages/NMRemoteResourcesController.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/rendering/templates/CompositionReach.h"
#include "app/core/rendering/templates/HYCompositionRepository.h"
#include "app/core/rendering/templates/HYProtocolCompositionTemplate.h"
#include "libs/foundation/Paths.h"
#include "platform/composition/PatchDescription.h"
#include "platform/data/Files.h"
#include "platform/data/PropertyList.h"
#include "platform/data/Values.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Images.h"

#include <QDir>
#include <QFileInfo>
#include <cmath>

namespace vela {

using Store = NMRemoteResourcesController;

namespace {

const QString identifierKeys[]{HYProtocolPropertyLayerIdentifier, HYProtocolPropertyFilterIdentifier};

// The import whose place a file would take; null when it is the same. Whichever of its names and versions will count.
Ref<HYCompositionTemplate> earlierOne(const HYCompositionTemplate& read, const HYCompositionRepository& repository) {
    QStringList identifiers{QFileInfo(read.compositionURL().toLocalFile()).fileName()}; // as layers without any get it
    for (const QString& key : identifierKeys) identifiers += stringValue(read.rootValueForKey(key)).value_or(QString());
    QList<double> versions{1};
    for (const QString& key : {HYProtocolPropertyLayerVersion, HYProtocolPropertyFilterVersion})
        versions += doubleValue(read.rootValueForKey(key)).value_or(1);
    for (const QString& identifier : std::as_const(identifiers))
        for (const double version : std::as_const(versions)) {
            const auto known = repository.templateForCompositionIdentifier(identifier, std::floor(version));
            if (known && !repository.isReserved(identifier) &&
                known->rootValueForKey("rootPatch") != read.rootValueForKey("rootPatch"))
                return known;
        }
    return nullptr;
}

QStringList warningsAbout(HYCompositionTemplate& read, const HYCompositionRepository& repository) {
    QStringList warnings;
    if (const auto known = earlierOne(read, repository))
        warnings += QStringLiteral("It takes the place of \"%1\", also in your shows.").arg(known->name());
    const auto composition = read.composition();
    if (!composition) return warnings;
    const auto& patch = *composition->rootPatch();
    if (patch.callsAddresses)
        warnings += "It calls web addresses: it can send away what you type into it, and steer your shows.";
    if (!CompositionReach::of(read).clicks.isHarmless())
        warnings += "It clicks in web pages, where you may be signed in.";
    if (!CompositionReach::of(read).accounts.isHarmless())
        warnings += "It gets accounts of yours, with all that it takes to sign in there.";
    if (const QStringList& places = patch.picturePlaces; !places.isEmpty())
        warnings += "It loads pictures from " +
                    (places.contains("") ? QStringLiteral("any file or address") : places.join(", ")) + '.';
    return warnings;
}

} // namespace

void importWhenAllowed(const QString& noun, const QUrl& url, const Ref<HYCompositionRepository>& repository,
                       Block import) {
    static const auto& oneByOne = *new Queue(QStringLiteral("TemplateImports"));
    oneByOne.async([=] {
        repository->waitUntilLoaded(); // the file may have started the program
        const auto read = HYCompositionTemplate::withCompositionURL<HYCompositionTemplate>(url);
        const QStringList warnings = read ? warningsAbout(*read, *repository) : QStringList();
        Queue::main().async([=] {
            if (warnings.isEmpty()) return import();
            Alert alert(QStringLiteral("Do you want to import the %1 \"%2\"?").arg(noun, read->name()),
                        warnings.join("\n\n"), {"Import", "Cancel"});
            alert.beginSheet(nullptr, [=](int answer, bool) {
                if (answer == Alert::FirstButton) import();
            });
        });
    });
}

QVariantMap withoutReservedIdentifier(QVariantMap composition, const HYCompositionRepository& repository) {
    for (const QString& key : identifierKeys)
        if (repository.isReserved(composition.value(key).toString())) composition.remove(key);
    return composition;
}

// The file whose place an import takes: of the same composition and major version, and not newer. Empty without one.
static QString earlierImport(const QString& path, const HYCompositionRepository& repository) {
    const auto read = repository.templateAtURL(QUrl::fromLocalFile(path));
    if (!read || repository.isReserved(read->compositionIdentifier())) return {};
    const auto known =
        repository.templateForCompositionIdentifier(read->compositionIdentifier(), std::floor(read->version()));
    return known && known->version() <= read->version() ? known->compositionURL().toLocalFile() : QString();
}

Result<QString> installTemplateFile(const QString& path, const QString& folder,
                                    const HYCompositionRepository& repository) {
    const QString name = QFileInfo(path).fileName(), wanted = folder + '/' + name;
    if (!isPlainFileName(name)) return posixError(EINVAL, path);
    if (!QDir().mkpath(folder)) return posixError(EACCES, folder);
    if (isSameItem(path, wanted)) return wanted;
    const QString earlier = earlierImport(path, repository);
    const QString destination = earlier.isEmpty() ? uniquePath(wanted, " ", 2) : earlier;
    const auto workplace = replacementFolder(destination);
    if (!workplace) return workplace.error();
    const QString copy = *workplace + '/' + name;
    Result<void> done = copyItem(path, copy);
    if (const auto read = readPropertyListFile(copy)) {
        const QVariantMap own = withoutReservedIdentifier(read->root.toMap(), repository);
        if (own != read->root.toMap()) done = writePropertyListFile(copy, own, read->format);
    }
    if (done) done = earlier.isEmpty() ? moveItem(copy, destination) : replaceItem(destination, copy);
    (void)removeItem(*workplace); // only a leftover
    if (!done) return done.error();
    return destination;
}

void reportTemplateImport(const QString& kind, const QString& noun, const QUrl& url,
                          const Ref<HYCompositionTemplate>& imported, const Error& error) {
    Queue::main().async([=] {
        const QString file = QFileInfo(url.toLocalFile()).completeBaseName();
        Alert alert(kind + (imported ? " Import successful" : " Import failed"),
                    imported ? QStringLiteral("The %1 '%2' has been successfully imported.").arg(noun, imported->name())
                             : QStringLiteral("The file '%1' could not be imported\n%2")
                                   .arg(file, error ? error.localizedDescription() : "It holds no composition."));
        alert.icon = imageNamed("velaCast" + kind);
        if (imported) alert.style = Alert::Informational;
        alert.beginSheet(nullptr, [](int, bool) {});
    });
}

bool addInstalledPackage(HYCompositionRepository& repository, const QString& package) {
    const QUrl url = Store::getLayerPackageDestinationURL(package);
    if (url.isEmpty()) return false;
    const auto read = repository.templateAtURL(url);
    if (!read) return true;
    auto known = repository.templateForCompositionIdentifier(read->compositionIdentifier(), read->version());
    if (!known) {
        repository.addRemoteResourceTemplateAtURL(url, package);
    } else if (isSameItem(known->compositionURL().toLocalFile(), url.toLocalFile())) {
        known->isRemoteResource = true;
        known->isInstalled = true;
        known->remoteResourceUUID = package;
    }
    return true;
}

void describePackage(const Ref<HYProtocolCompositionTemplate>& offer, const QString& package,
                     const QString& packagePrefix, HYCompositionRepository& repository) {
    const QString category = Store::getCategory(package, packagePrefix), title = Store::getPackageTitle(package);
    repository.addCategories({category});
    offer->identifier = package;
    offer->remoteResourceUUID = package;
    offer->isRemoteResource = true;
    offer->name = title;
    offer->originalName = title;
    offer->sortKeyTableViewSorting = title;
    offer->tagline = Store::getPackageDescription(package);
    const QUrl help(HYHelpManager::processOnlineHelpURLString(Store::getPackageHelpURL(package)));
    if (help.scheme() == u"https" || help.scheme() == u"http") offer->helpURL = help;
    offer->sortIndex = repository.getSortIndexForCategory(category);
    offer->category = category;
    Store::setPackageThumbnail(package, [offer](const QImage& image) { offer->previewImage = image; });
}

} // namespace vela
