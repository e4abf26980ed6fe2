#include "app/base/shell/packages/NMRemoteResourcesPackage.h"

#include "platform/data/Files.h"
#include "platform/data/Values.h"
#include "platform/threads/Log.h"

#include <QFileInfo>

namespace vela {

namespace {

const QString FolderToken = QStringLiteral("%RemoteResources%");

// Leads down, and nowhere else.
bool isInnerPath(const QString& path) {
    return std::ranges::all_of(path.split('/'), &isPlainFileName);
}

bool isWebAddress(const QUrl& url) {
    return (url.scheme() == u"http" || url.scheme() == u"https") && !url.host().isEmpty();
}

NMRemoteResourcesPackage::Texts textsOf(const QVariant& value) {
    NMRemoteResourcesPackage::Texts result;
    for (auto [language, text] : value.toMap().asKeyValueRange())
        if (auto known = stringValue(text)) result[language] = *known;
    return result;
}

} // namespace

Ref<NMRemoteResourcesPackage> NMRemoteResourcesPackage::fromIndex(const QVariantMap& entry, const QUrl& index,
                                                                  const QString& folder) {
    auto package = make<NMRemoteResourcesPackage>();
    package->folder_ = folder;
    const QString fault = package->read(entry, index);
    if (fault.isEmpty()) return package;
    velaLog(LogGeneral, 1,
            QStringLiteral("Resource package %1 left out: its \"%2\" is missing or not valid.")
                .arg(package->identifier, fault));
    return nullptr;
}

QString NMRemoteResourcesPackage::read(const QVariantMap& entry, const QUrl& index) {
    identifier = stringValue(entry["identifier"]).value_or(QString());
    // The identifier is the last part of a file name whose parts stand between dots.
    if (!isPlainFileName(identifier) || identifier.contains('.')) return "identifier";
    typeInIndex = stringValue(entry["type"]).value_or(QString());
    if (!isPlainFileName(typeInIndex)) return "type";
    type = typeInIndex;
    titles = textsOf(entry["titles"]);
    descriptions = textsOf(entry["descriptions"]);
    helpURLs = textsOf(entry["helpURLs"]);
    if (auto thumbnail = stringValue(entry["thumbnail"])) thumbnailURL = index.resolved(QUrl(*thumbnail));
    const QString fault = readFiles(entry["files"].toList(), index);
    return fault.isEmpty() ? readInstallItems(entry["installItems"].toList()) : fault;
}

QString NMRemoteResourcesPackage::readFiles(const QVariantList& entries, const QUrl& index) {
    for (const QVariant& entry : entries) {
        const QVariantMap map = entry.toMap();
        const File file{stringValue(map["path"]).value_or(QString()),
                        index.resolved(QUrl(stringValue(map["url"]).value_or(QString()))),
                        integerValue(map["size"]).value_or(-1),
                        QByteArray::fromHex(stringValue(map["sha256"]).value_or(QString()).toLatin1())};
        if (!isInnerPath(file.path) || !isWebAddress(file.url) || file.size < 0 || file.sha256.size() != 32)
            return "files";
        files.append(file);
    }
    return files.isEmpty() ? "files" : "";
}

QString NMRemoteResourcesPackage::readInstallItems(const QVariantList& entries) {
    for (const QVariant& entry : entries) {
        const QVariantMap map = entry.toMap();
        const InstallItem item{stringValue(map["source"]).value_or(QString()),
                               stringListValue(map["destinations"]).value_or(QStringList())};
        const bool staysInside = std::ranges::all_of(item.destinations, [](const QString& destination) {
            return destination.startsWith(FolderToken + "/") && isInnerPath(destination.mid(FolderToken.size() + 1));
        });
        if (!isInnerPath(item.source) || !staysInside) return "installItems";
        installItems.append(item);
    }
    const QString show = FolderToken + "/Templates/" + title() + ".hyshow";
    if (isTemplate() && installedPaths().value(0) != replacingTokens(show)) return "installItems";
    return installedPaths().isEmpty() ? "installItems" : "";
}

qint64 NMRemoteResourcesPackage::size() const {
    qint64 sum = 0;
    for (auto& file : files) sum += file.size;
    return sum;
}

QStringList NMRemoteResourcesPackage::installedPaths() const {
    QStringList paths;
    for (auto& item : installItems)
        for (auto& destination : item.destinations)
            paths += replacingTokens(destination) + "/" + QFileInfo(item.source).fileName();
    return paths;
}

QString NMRemoteResourcesPackage::localPath() const {
    return QStringLiteral("%1/%2.%3").arg(folder_, typeInIndex.section('.', 0, 2), identifier);
}

QString NMRemoteResourcesPackage::replacingTokens(const QString& path) const {
    return QString(path).replace(FolderToken, folder_);
}

} // namespace vela
