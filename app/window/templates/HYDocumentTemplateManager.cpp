#include "app/window/templates/HYDocumentTemplateManager.h"

#include "app/base/shell/Openers.h"
#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "app/window/templates/HYShowSettingsDocumentSegment.h"
#include "app/window/templates/TemplateFiles.h"
#include "libs/foundation/Paths.h"
#include "platform/data/Bundle.h"
#include "platform/data/Files.h"
#include "platform/data/FolderWatcher.h"
#include "platform/data/Folders.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Images.h"

#include <QDirIterator>
#include <QScopeGuard>

namespace vela {

namespace {

using Manager = HYDocumentTemplateManager;
constexpr QDir::Filters Everything = QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot;

QString bundledFolder() {
    return Bundle::main().resourcePath() + QStringLiteral("/Templates");
}

void postChange() {
    NotificationCenter::shared().post(HYTemplateRepositoryTemplatesChangedNotification);
}

Result<QUrl> copyToUserTemplates(const QUrl& url, Manager::NameTaken nameTaken) {
    const QString source = QDir::cleanPath(url.toLocalFile()), folder = Manager::userTemplateURL().toLocalFile();
    if (folder.isEmpty()) return Error::describing(PosixErrorDomain, ENOENT, "There is no folder for templates.");
    const QString wanted = folder + '/' + QFileInfo(source).fileName();
    if (isSameItem(source, wanted))
        return Error::describing(
            {}, 0,
            QStringLiteral("Could not re-import the same template because the template is already located at %1.")
                .arg(url.toString()));
    if (nameTaken == Manager::NameTaken::Refuse && QFileInfo::exists(wanted)) return posixError(EEXIST, wanted);
    if (!HYShowSettingsDocumentSegment::withURL(QUrl::fromLocalFile(source)))
        return Error::describing(PosixErrorDomain, EINVAL, "It is damaged, or is no velaCast template.");

    const QString destination = uniquePath(wanted, " ", 2);
    const auto aside = replacementFolder(destination);
    if (!aside) return aside.error();
    const auto clearAway = qScopeGuard([&] { (void)removeItem(*aside); });
    const QString copy = *aside + "/Template";
    Result<void> done = copyItem(source, copy);
    if (done) done = replaceItem(destination, copy);
    if (!done) return done.error();
    return QUrl::fromLocalFile(destination);
}

const bool added = addFileOpener(TemplateExtension, [](const QString& path) {
    Manager::importTemplateWithAlertConformation(QUrl::fromLocalFile(QDir::cleanPath(path)));
});

} // namespace

HYDocumentTemplateManager& HYDocumentTemplateManager::shared() {
    static auto& manager = *new HYDocumentTemplateManager;
    return manager;
}

HYDocumentTemplateManager::HYDocumentTemplateManager() {
    if (const QUrl container = userTemplateURL(); !container.isEmpty()) userTemplatePaths_ += container.toLocalFile();
    for (const QString& folder : applicationSupportFolders()) userTemplatePaths_ += folder + "/Templates";
    for (const QString& folder : QStringList{bundledFolder()} + userTemplatePaths_)
        if (auto watcher = FolderWatcher::watch(folder, postChange)) directoryObservers_.push_back(std::move(watcher));
}

HYDocumentTemplateManager::~HYDocumentTemplateManager() = default;

QUrl HYDocumentTemplateManager::userTemplateURL() {
    return QUrl::fromLocalFile(groupContainerFolder(TemplatesGroupIdentifier));
}

QList<QUrl> HYDocumentTemplateManager::readInUserTemplates() const {
    QList<QUrl> urls;
    for (const QString& folder : userTemplatePaths_) {
        for (QDirIterator items(folder, Everything, QDirIterator::Subdirectories); items.hasNext();) {
            const QFileInfo item = items.nextFileInfo();
            if (item.suffix() == TemplateExtension || item.suffix() == u"hyshow")
                urls += QUrl::fromLocalFile(item.filePath());
        }
    }
    std::ranges::stable_sort(urls, {}, [](const QUrl& url) { return url.fileName().toLower(); });
    return urls;
}

QList<QUrl> HYDocumentTemplateManager::readInBundledTemplates() const {
    const QDir folder(bundledFolder());
    if (!folder.isReadable())
        HYDiagnostics::shared().reportErrorWithMessage(
            QStringLiteral("Fetching contents of url failed with error - %1.")
                .arg(posixError(folder.exists() ? EACCES : ENOENT, folder.path()).localizedDescription()));
    QList<QUrl> urls;
    for (const QString& name : folder.entryList(Everything)) urls += QUrl::fromLocalFile(folder.filePath(name));
    return urls;
}

void HYDocumentTemplateManager::importTemplate(const QUrl& url, NameTaken nameTaken, Completion completion) {
    Queue::global(Queue::Quality::Utility).async([=] {
        Queue::main().async([completion, copy = copyToUserTemplates(url, nameTaken)] {
            if (copy) postChange();
            completion(copy);
        });
    });
}

void HYDocumentTemplateManager::importTemplateWithAlertConformation(const QUrl& sourceUrl) {
    importTemplate(sourceUrl, NameTaken::Number, [sourceUrl](const Result<QUrl>& copy) {
        const QString name = templateName(copy.valueOr(sourceUrl));
        if (name.isEmpty()) return;
        Alert alert =
            copy ? Alert("Template Import successful.", "The template " + name + " has been successfully imported.")
                 : Alert("Template Import failed.",
                         "The file " + name + " could not be imported.\n" + copy.error().localizedDescription());
        alert.icon = imageNamed("velaCastTemplate");
        if (copy) alert.style = Alert::Informational;
        alert.beginSheet(nullptr, [](int, bool) {});
    });
}

} // namespace vela
