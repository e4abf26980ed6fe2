#include "app/remote/control/surfaces/HYRemoteSurfaceManager.h"

#include "app/core/show/RemoteAddresses.h"
#include "app/core/show/Show.h"
#include "app/remote/resources/DataStore.h"
#include "platform/data/Json.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

namespace {

const QString KeyPrefix = QStringLiteral("live.vela.remote-control.canvases.");
const QString Index = QStringLiteral("index");

const bool added = addShowAttachment<HYRemoteSurfaceManager>();

} // namespace

void HYRemoteSurfaceManager::setup() {
    token_ = NotificationCenter::shared().observe(this, HYDocumentDidModifyDataStore, show().get(),
                                                  [this](Notification& change) { dataStoreDidChange(change); });
}

void HYRemoteSurfaceManager::dataStoreDidChange(const Notification& change) {
    const QString key = change.userInfo.value(HYDocumentDataStoreEntryIdentifierKey).toString();
    const QString identifier = key.mid(KeyPrefix.size());
    const auto type = integerValue(change.userInfo.value(HYDocumentDataStoreModificationTypeKey));
    if (!key.startsWith(KeyPrefix) || identifier == Index) return;
    const auto post = [&](const QString& name, const Ref<HYRemoteSurface>& surface) {
        if (surface)
            NotificationCenter::shared().post(name, change.sender.get(),
                                              {{HYDocumentRemoteSurfaceKey, toVariant(surface)}});
    };
    if (type == DataStoreEntryAdded) post(HYDocumentDidAddRemoteSurface, remoteSurface(identifier));
    if (type == DataStoreEntryModified) post(HYDocumentDidModifyRemoteSurface, remoteSurface(identifier));
    if (type == DataStoreEntryRemoved) post(HYDocumentDidRemoveRemoteSurface, surfaces_.take(identifier));
}

std::optional<QVariantMap> HYRemoteSurfaceManager::dataStoreEntry(const QString& identifier) const {
    const auto document = show();
    if (!document) return {};
    const auto bytes = dataValue(document->remoteDataStore().value(KeyPrefix + identifier).toMap().value("data"));
    return bytes ? mapValue(readJson(*bytes).valueOr({})) : std::nullopt;
}

QStringList HYRemoteSurfaceManager::remoteSurfaceIdentifiers() const {
    return stringListValue(dataStoreEntry(Index).value_or(QVariantMap()).value("canvases")).value_or(QStringList());
}

Ref<HYRemoteSurface> HYRemoteSurfaceManager::remoteSurface(const QString& identifier) {
    const auto record = dataStoreEntry(identifier);
    if (!record) return nullptr;
    if (const auto known = surfaces_.value(identifier)) {
        known->updateProperties(*record);
        return known;
    }
    const auto surface = HYRemoteSurface::fromRecord(*record, refOf(this));
    if (surface) surfaces_.insert(identifier, surface);
    return surface;
}

QList<Ref<HYRemoteSurface>> HYRemoteSurfaceManager::remoteSurfaces() {
    QList<Ref<HYRemoteSurface>> surfaces;
    for (const QString& identifier : remoteSurfaceIdentifiers())
        if (const auto surface = remoteSurface(identifier)) surfaces.append(surface);
    std::ranges::stable_sort(surfaces, {}, &HYRemoteSurface::createdAt);
    return surfaces;
}

// Not by the host's name: that may lead nowhere, or to another machine, which would then be sent the password.
QUrl HYRemoteSurfaceManager::baseURL() const {
    const auto document = show();
    if (!document || !isRemoteControlListening()) return {};
    return httpUrlForEndpoint("/#/documents/" + document->identifier());
}

} // namespace vela
