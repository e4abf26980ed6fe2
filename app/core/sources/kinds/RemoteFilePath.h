#pragma once

#include "platform/data/Files.h"

#include <QFileInfo>
#include <QUrl>

namespace vela {

// The file that a client of remote control means: it may begin with a tilde, or be encoded as in an address.
inline QString pathFromRemoteControl(const QString& text) {
    const QString path = pathWithoutTilde(text), decoded = QUrl::fromPercentEncoding(path.toUtf8());
    return !QFileInfo::exists(path) && QFileInfo::exists(decoded) ? decoded : path;
}

} // namespace vela
