#pragma once

#include <QString>

namespace vela {

// What clients of remote control keep in a show: its `remoteDataStore` has {"data", "mime"} under each key.

// Posted on the main thread after each change, with the show as sender.
inline const QString HYDocumentDidModifyDataStore = QStringLiteral("HYDocumentDidModifyDataStore");
// In its user info: the entry's key, and what happened to it.
inline const QString HYDocumentDataStoreEntryIdentifierKey = QStringLiteral("HYDocumentDataStoreEntryIdentifierKey");
inline const QString HYDocumentDataStoreModificationTypeKey = QStringLiteral("HYDocumentDataStoreModificationTypeKey");
enum DataStoreModification : int { DataStoreEntryAdded = 0, DataStoreEntryRemoved = 1, DataStoreEntryModified = 2 };

} // namespace vela
