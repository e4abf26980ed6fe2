#pragma once

#include <QUrl>

namespace vela {

// An address as a user types it, where https may be left out, and http for a server nearby. Empty for none.
QUrl webAddressFromText(const QString& text);

// The text of the same address without the login that it may hold, as in "https://name:password@host". Any other text
// stays as it is.
QString withoutLogin(const QString& text);

// Whether an address leads to the web or to what a page makes by itself, and not to this machine or its files. It goes
// by the text alone: no name server is asked.
bool isOfTheWeb(const QUrl& url);

} // namespace vela
