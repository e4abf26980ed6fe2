#pragma once

#include "platform/data/FileLooks.h"
#include "platform/data/Files.h"

#include <QUrl>

namespace vela {

// The file that a client of remote control means: it may begin with a tilde, or be encoded as in an address.
inline QString pathFromRemoteControl(const QString& text) {
    const QString path = pathWithoutTilde(text), decoded = QUrl::fromPercentEncoding(path.toUtf8());
    const bool isEncoded = decoded != path && presenceOfFile(path) == FilePresence::Missing &&
                           presenceOfFile(decoded) == FilePresence::There;
    return isEncoded ? decoded : path;
}

} // namespace vela
