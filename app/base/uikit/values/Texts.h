#pragma once

#include <QSizeF>
#include <QString>
#include <QUrl>

namespace vela {

// How many letters must be put in, taken out or exchanged to make one text the other, upper case or lower.
int levenshteinDistance(const QString& text, const QString& other); // only tests call it

// Without case and accents: "Café" is found by "cafe".
QString folded(const QString& text);
// Whether each word of the search begins one of the text, folded.
bool hasWords(const QString& text, const QString& search);

// "1920x1080", whole numbers without their fractions.
QString descriptionUsing(const QSizeF& size, const QString& separator);

// The URL or, when its file exists, the first free one of "Take 2.mov", "Take 3.mov" and so on. Tells whether it had to
// add a number.
QUrl hy_uniqueFileURL(const QUrl& url, bool* isNumbered = nullptr); // only tests call it

} // namespace vela
