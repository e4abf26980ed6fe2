#pragma once

#include <QString>
#include <QStringList>

// Uniform type identifiers ("public.jpeg", "public.movie", "com.nemba.vela.show") and how they conform.

namespace vela {

// By extension, then by content; "public.folder" for folders, "public.data" for what is unknown, empty when absent.
QString typeIdentifierOfFile(const QString& path);
// Empty for an unknown extension.
QString typeIdentifierForExtension(const QString& extension);
bool typeConformsTo(const QString& type, const QString& ancestor);
// The extensions of the type and of all that conform to it.
QStringList extensionsOfType(const QString& type);
QString typeDescription(const QString& type);

// What libraries tell the kind of a file by; empty when it can't be read. Qt's look at the file themselves while nobody
// else in the program can ask for a kind, read a picture or write one. With a disk that hangs or has to wake up, saving
// and the icons of the main thread would wait for it.
QByteArray beginningOfFile(const QString& path);

} // namespace vela
