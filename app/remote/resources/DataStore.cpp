#include "app/remote/resources/DataStore.h"

#include "app/core/document/HYDocument.h"
#include "app/remote/api/ApiSelection.h"
#include "app/remote/api/ApiType.h"
#include "app/remote/server/RemoteRoute.h"
#include "platform/object/NotificationCenter.h"
#include "platform/object/Try.h"

namespace vela {

namespace {

constexpr qint64 SizeLimit = 64 << 20;

QByteArray bytesOf(const QVariant& entry) {
    return entry.toMap().value("data").toByteArray();
}

QString mimeOf(const QVariant& entry) {
    const QString mime = entry.toMap().value("mime").toString();
    return mime.isEmpty() ? QStringLiteral("application/octet-stream") : mime;
}

// Keys and types count too, or empty entries could fill the memory.
qint64 sizeOf(const QVariantMap& store) {
    qint64 size = 0;
    for (auto entry = store.begin(); entry != store.end(); ++entry)
        size += entry.key().size() + mimeOf(*entry).size() + bytesOf(*entry).size();
    return size;
}

void setStore(HYDocument& document, const QVariantMap& store, const QString& key, DataStoreModification what) {
    document.remoteDataStore = store;
    NotificationCenter::shared().post(
        HYDocumentDidModifyDataStore, &document,
        {{HYDocumentDataStoreEntryIdentifierKey, key}, {HYDocumentDataStoreModificationTypeKey, int(what)}});
}

void getOrDelete(const RemoteExchange& exchange, const QStringList& path) {
    const bool deletes = exchange.request.method == "DELETE";
    const auto entry = resultFromMain([&]() -> Result<QVariant> {
        TRY(const ApiObject found, ApiObject::find(path));
        if (deletes) {
            QVariantMap store = found.document()->remoteDataStore;
            store.remove(found.id);
            setStore(*found.document(), store, found.id, DataStoreEntryRemoved);
        }
        return found.value;
    });
    if (!entry) return exchange.sendError(entry.error());
    if (deletes) return exchange.send({204});
    exchange.send(
        {200, {{"Content-Type", mimeOf(*entry).toLatin1()}, {"Content-Security-Policy", "sandbox"}}, bytesOf(*entry)});
}

void put(const RemoteExchange& exchange, const QStringList& path) {
    const Result<ApiSelection> selection = ApiSelection::of(exchange.request);
    if (!selection) return exchange.sendError(selection.error());
    QVariantMap entry{{"data", exchange.request.body},
                      {"mime", QString::fromLatin1(exchange.request.headers.value("Content-Type"))}};
    entry["mime"] = mimeOf(entry);
    bool isNew = false;
    const auto resource = resultFromMain([&]() -> Result<QVariantMap> {
        TRY(const ApiObject show, ApiObject::find(path.first(2)));
        QVariantMap store = show.document()->remoteDataStore;
        isNew = !store.contains(path.last());
        store[path.last()] = entry;
        if (sizeOf(store) > SizeLimit) return apiError(413, "The data store of this document is full.");
        setStore(*show.document(), store, path.last(), isNew ? DataStoreEntryAdded : DataStoreEntryModified);
        return ApiObject::find(path)->resource();
    });
    if (!resource) return exchange.sendError(resource.error());
    const QString self = resource->value("links").toMap().value("self").toString();
    exchange.sendDocument(isNew ? 201 : 200, selection->document(*resource, self),
                          isNew ? HttpHeaders{{"Location", self.toLatin1()}} : HttpHeaders());
}

void handleEntryRequest(const RemoteExchange& exchange) {
    const QStringList path = exchange.request.pathParts().mid(2);
    exchange.request.method == "PUT" ? put(exchange, path) : getOrDelete(exchange, path);
}

const bool addedRoute =
    addRemoteRoute({"/api/v1/documents/*/data-store/*", {"GET", "PUT", "DELETE"}, handleEntryRequest});

const bool addedType = addApiType({
    .name = "data-store",
    .parent = "documents",
    .notFound = "Data store entry not found: ",
    .members =
        [](const ApiObject& show) {
            const QVariantMap store = show.document()->remoteDataStore;
            QList<ApiMember> members;
            for (auto entry = store.begin(); entry != store.end(); ++entry)
                members.append({entry.key(), nullptr, *entry});
            return members;
        },
    .attributes =
        [](const ApiObject& entry) {
            return QVariantMap{{"mime", mimeOf(entry.value)}, {"size", qint64(bytesOf(entry.value).size())}};
        },
    .observeMembers = [](const ApiObject& show,
                         const Block& changed) { return observeKeyPaths(*show.object, {"remoteDataStore"}, changed); },
});

} // namespace

} // namespace vela
