#pragma once

#include "platform/object/Property.h"

#include <QMap>
#include <QUrl>

namespace vela {

// A package of templates that can be downloaded, as the maker's index describes it:
//
//     {"identifier": "P1", "type": "remote.layer.lowerthirds", "thumbnail": "p1.png",
//      "titles": {"en": "Fancy"}, "descriptions": {"en": "…"}, "helpURLs": {"en": "https://…"},
//      "files": [{"path": "Fancy.hylayer", "url": "p1/Fancy.hylayer", "size": 1234, "sha256": "…"}],
//      "installItems": [{"source": "Fancy.hylayer", "destinations": ["%RemoteResources%/Layers"]}]}
//
// Addresses may be relative to the index. A source may be a folder of several files. A package of the type
// "remote.template.…" begins with the item "<English title>.hyshow" in "%RemoteResources%/Templates".
// After reading, only `type` changes.
class NMRemoteResourcesPackage : public Object {
public:
    struct File {
        QString path;
        QUrl url;
        qint64 size = 0;
        QByteArray sha256;
    };
    struct InstallItem {
        QString source;
        QStringList destinations;
    };
    using Texts = QMap<QString, QString>; // by language code

    // Null, with a line in the log, when something is missing or the package would write outside of `folder`, for which
    // the token "%RemoteResources%" stands.
    static Ref<NMRemoteResourcesPackage> fromIndex(const QVariantMap& entry, const QUrl& index, const QString& folder);

    QString identifier;
    QString typeInIndex;
    // The list of templates adds the identifier to it and takes it away again.
    Property<QString> type{this, "type"};
    Texts titles, descriptions, helpURLs;
    QUrl thumbnailURL;
    QList<File> files;
    QList<InstallItem> installItems;

    QString title() const { return titles.value(QStringLiteral("en")); }
    bool isTemplate() const { return typeInIndex.startsWith(QStringLiteral("remote.template.")); }
    qint64 size() const;
    // Where the items lie when they are installed.
    QStringList installedPaths() const;
    // Where a template is found by its type and identifier: ".../remote.template.quickstart.P1".
    QString localPath() const;
    // The path with the folder in the token's place.
    QString replacingTokens(const QString& path) const;

private:
    // The name of the part that is wrong, or nothing.
    QString read(const QVariantMap& entry, const QUrl& index);
    QString readFiles(const QVariantList& entries, const QUrl& index);
    QString readInstallItems(const QVariantList& entries);

    QString folder_;
};

} // namespace vela
