#pragma once

#include "platform/object/Object.h"
#include "platform/ui/DragAndDrop.h"

#include <QIcon>
#include <QUrl>
#include <functional>

// What the user's desktop does for the application. Main thread, unless it says otherwise.

namespace vela {

// In the user's browser. Addresses often come from outside, so only http and https with a host are opened: others
// could start programs. False when nothing was opened. A user without a browser is told so.
bool openURL(const QUrl& url);
// A file or folder with the program that the user has for its kind. Programs themselves are not started.
bool openFile(const QString& path);
// Shows the files in the file manager, selected. Those that are gone are left out; false when none is left.
bool revealFiles(const QStringList& paths);
void beep();
// The desktop's icon for the kind of file; null when the file does not exist.
QIcon iconForFile(const QString& path);

void copyToClipboard(const QList<DragItem>& items);
void copyToClipboard(const QString& text);
QList<DragItem> clipboardItems();

// Stands in for the desktop, in tests and where there is none: hears "open", "reveal" and "beep" with what they are
// about, and answers whether it was done. Answers the one before.
using DesktopAnswerer = std::function<bool(const QString& request, const QStringList& what)>;
DesktopAnswerer setDesktopAnswerer(DesktopAnswerer answerer);

} // namespace vela
