#pragma once

#include "platform/object/Result.h"

#include <QList>
#include <QLocale>
#include <QSet>
#include <algorithm>
#include <vector>

namespace vela {

// Only tests call what is in here.

// True for lists of one entry or none, too.
template <typename T> bool containsOnlyIdenticalObjects(const QList<T>& list) {
    return list.isEmpty() || list.count(list.last()) == list.size();
}

template <typename T> bool containsAtLeastOneDuplicateObject(const QList<T>& list) {
    return QSet<T>(list.begin(), list.end()).size() < list.size();
}

template <typename T> bool containsEqualObjects(const QList<T>& list, const QList<T>& other) {
    return QSet<T>(list.begin(), list.end()).intersects(QSet<T>(other.begin(), other.end()));
}

// How one list becomes another, for animated updates: remove the rows at `removed`, then insert those at `added`.
struct ListDifference {
    QList<int> common, removed; // indexes in the old list, ascending
    QList<int> added;           // indexes in the new list, ascending
};

// Keeps the longest common subsequence; of equally long ones the one that gives up earlier entries of the old list.
// Needs memory for the product of both lengths, and throws an NSMallocException when there is not enough.
template <typename T> ListDifference indexesOfCommonElementsWithArray(const QList<T>& list, const QList<T>& other) {
    const size_t count = size_t(list.size()), otherCount = size_t(other.size()), width = otherCount + 1;
    std::vector<int> lengths; // of the subsequences that begin at an entry of each list
    const size_t cells = (count + 1) * width;
    try {
        lengths.resize(cells);
    } catch (const std::exception&) {
        throw Exception(
            QStringLiteral("NSMallocException"),
            QStringLiteral("Unable to allocate %1.")
                .arg(QLocale().formattedDataSize(qint64(cells * sizeof(int)), 2, QLocale::DataSizeSIFormat)));
    }
    for (size_t i = count; i-- > 0;)
        for (size_t j = otherCount; j-- > 0;)
            lengths[i * width + j] = list[i] == other[j]
                                         ? lengths[(i + 1) * width + j + 1] + 1
                                         : std::max(lengths[(i + 1) * width + j], lengths[i * width + j + 1]);

    ListDifference result;
    size_t i = 0, j = 0;
    while (i < count || j < otherCount) {
        const bool both = i < count && j < otherCount;
        if (both && list[i] == other[j]) {
            result.common.append(int(i++));
            ++j;
        } else if (j == otherCount || (both && lengths[(i + 1) * width + j] >= lengths[i * width + j + 1])) {
            result.removed.append(int(i++));
        } else {
            result.added.append(int(j++));
        }
    }
    return result;
}

} // namespace vela
