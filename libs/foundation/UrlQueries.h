#pragma once

#include <QUrl>
#include <QVariantMap>

// URL queries of the form key=value&key=value, and the URLs by which applications send each other commands.

namespace vela {

// Every character that means something in a query is escaped, so any text comes back as it was.
QString stringFromQueryComponents(const QMap<QString, QString>& components);
// Pieces without "=" are left out; of equal keys the last one counts. "+" stands for itself.
QMap<QString, QString> queryComponents(const QUrl& url); // only tests call it

// "scheme://command?key=value". A text, since a QUrl takes the command for a host and changes its case.
// Only tests call it.
QString URLWithScheme(const QString& scheme, const QString& command, const QVariantMap& arguments);
// The command of such a URL; empty without scheme or "?". Its arguments are the queryComponents.
QString commandOfURL(const QString& url); // only tests call it

} // namespace vela
