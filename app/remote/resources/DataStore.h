#pragma once

#include <QString>

namespace vela {

// What clients of remote control keep in a show: its `remoteDataStore` has {"data", "mime"} under each key.

// Posted on the main thread after each change, with the show as sender.
inline const QString HYDocumentDidModifyDataStore = QStringLiteral("HYDocumentDidModifyDataStore");

} // namespace vela
