#pragma once

#include "platform/object/Result.h"

#include <QUrl>

namespace vela {

// Looks at the version of a package before it is opened, and asks the user about one that is newer or older. Answers
// what to open, which is a converted copy for an old one; an empty URL when the user has been told or asked, and
// nothing is to be opened. The package itself is never changed. Main thread.
Result<QUrl> validateFormatOfDocumentAtURL(const QUrl& url);

} // namespace vela
