#include "app/window/templates/TemplateFiles.h"

#include "app/base/shell/packages/NMRemoteResourcesController.h"
#include "platform/data/Files.h"

#include <QFileInfo>

namespace vela {

QString templateName(const QUrl& url) {
    return QFileInfo(url.fileName()).completeBaseName();
}

Ref<NMRemoteResourcesPackage> remotePackageOfTemplate(const QUrl& url) {
    const QStringList parts = url.fileName().split('.', Qt::SkipEmptyParts);
    if (parts.size() != 4 || parts[0] != u"remote" || parts[1] != u"template") return nullptr;
    const auto package = NMRemoteResourcesController::getPackage(parts[3]);
    return package && package->localPath() == url.toLocalFile() ? package : nullptr;
}

Error checkTemplateName(const QString& name) {
    if (isPlainFileName(name) && !name.startsWith('.') && !name.trimmed().isEmpty()) return {};
    return Error::describing(PosixErrorDomain, EINVAL, "A name can't be empty, begin with a dot or contain \"/\".");
}

Result<void> renameTemplate(const QUrl& url, const QString& name) {
    const QString before = templateName(url);
    if (name == before) return {};
    if (const Error refusal = checkTemplateName(name)) return refusal;
    const QFileInfo file(url.toLocalFile());
    return moveItem(file.filePath(), file.path() + '/' + name + file.fileName().mid(before.size()));
}

} // namespace vela
