#pragma once

#include "platform/object/Result.h"

#include <QUrl>
#include <functional>

class QWidget;

namespace vela {

// What to open, and what has to be done before, away from the main thread.
struct OpenableDocument {
    QUrl url; // empty when the user has been told or asked, and nothing is to be opened
    std::function<Result<void>()> prepare = [] { return Result<void>(); };
};

// What a package says of its format, or why it is no show. May wait for its disk.
Result<QVariantMap> formatOfPackage(const QString& path);

// Looks at the version of a package before it is opened, and asks the user about one that is newer or older. An old one
// is opened as a converted copy; the package itself is never changed. `then` hears when that is settled. Main thread.
void validateFormat(const QString& path, const Result<QVariantMap>& format,
                    const std::function<void(const Result<OpenableDocument>&)>& then);

// For what somebody is told or asked who opens shows: the window that offers new ones, where Return would make one.
// Null when that is closed, or when they work in another.
QWidget* windowOfOpener();

} // namespace vela
