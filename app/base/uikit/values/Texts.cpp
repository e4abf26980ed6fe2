#include "app/base/uikit/values/Texts.h"

#include "libs/foundation/Paths.h"

#include <algorithm>
#include <numeric>
#include <vector>

namespace vela {

int levenshteinDistance(const QString& text, const QString& other) {
    const QString one = text.toLower(), two = other.toLower();
    std::vector<int> row(size_t(two.size()) + 1); // distances from the letters of `one` so far to each start of `two`
    std::iota(row.begin(), row.end(), 0);
    for (qsizetype i = 0; i < one.size(); ++i) {
        int diagonal = std::exchange(row[0], int(i) + 1);
        for (size_t j = 0; j < size_t(two.size()); ++j) {
            const int exchanged = diagonal + (one[i] != two[qsizetype(j)]);
            diagonal = row[j + 1];
            row[j + 1] = std::min({row[j] + 1, diagonal + 1, exchanged});
        }
    }
    return row.back();
}

QString folded(const QString& text) {
    QString result;
    for (const QChar c : text.normalized(QString::NormalizationForm_KD))
        if (!c.isMark()) result.append(c);
    return result.toCaseFolded();
}

bool hasWords(const QString& text, const QString& search) {
    const QString within = folded(text);
    const auto beginsOne = [&](const QString& word) {
        for (qsizetype at = within.indexOf(word); at >= 0; at = within.indexOf(word, at + 1))
            if (at == 0 || !within[at - 1].isLetterOrNumber()) return true;
        return false;
    };
    return std::ranges::all_of(folded(search).split(u' ', Qt::SkipEmptyParts), beginsOne);
}

QString descriptionUsing(const QSizeF& size, const QString& separator) {
    return QString::number(qint64(size.width())) + separator + QString::number(qint64(size.height()));
}

QUrl hy_uniqueFileURL(const QUrl& url, bool* isNumbered) {
    const QString path = url.toLocalFile(), unique = uniquePath(path, QStringLiteral(" "), 2);
    if (isNumbered) *isNumbered = unique != path;
    return unique == path ? url : QUrl::fromLocalFile(unique);
}

} // namespace vela
