#include "platform/object/ListController.h"

#include <algorithm>

namespace vela {

namespace {

QList<int> rowsOf(const ListController::Objects& objects, const ListController::Objects& list) {
    QList<int> rows;
    for (const auto& object : objects)
        if (const int row = int(list.indexOf(object)); row >= 0) rows.append(row);
    return rows;
}

// Where the entry stands now that was nearest to the row before; those below it come first.
int neighbour(int row, const ListController::Objects& before, const ListController::Objects& now) {
    for (int i = row; i < before.size(); ++i)
        if (const int found = int(now.indexOf(before[i])); found >= 0) return found;
    for (int i = std::min(row, int(before.size())) - 1; i >= 0; --i)
        if (const int found = int(now.indexOf(before[i])); found >= 0) return found;
    return 0;
}

bool isLess(const QVariant& a, const QVariant& b) {
    if (a.isValid() != b.isValid()) return b.isValid();
    return QVariant::compare(a, b) == QPartialOrdering::Less;
}

} // namespace

bool ListController::isLessIgnoringCase(const QVariant& a, const QVariant& b) {
    return QString::compare(a.toString(), b.toString(), Qt::CaseInsensitive) < 0;
}

// ---- Content

void ListController::setContent(const Objects& objects) {
    change(objects, chosen());
}

void ListController::insertObjects(const Objects& objects, const QList<int>& rows) {
    Objects content = content_(), shown = arranged_();
    for (int i = 0; i < objects.size(); ++i) {
        const int row = rows.value(i, -1);
        const bool atEnd = row < 0 || row >= shown.size();
        content.insert(atEnd ? content.size() : content.indexOf(shown[row]), objects[i]);
        shown.insert(atEnd ? shown.size() : row, objects[i]);
    }
    const bool areHidden = arrange(objects).isEmpty();
    change(content, areHidden ? chosen() : objects);
}

void ListController::removeObjects(const Objects& objects) {
    Objects content = content_();
    content.removeIf([&](const Ref<Object>& object) { return objects.contains(object); });
    change(content, chosen());
}

void ListController::change(const Objects& content, const Objects& toSelect) {
    Notices notices;
    content_.set(content, notices);
    show(content, toSelect, notices);
    notices.deliver();
}

// ---- Arrangement

void ListController::setFilter(std::function<bool(const Ref<Object>&)> filter) {
    filter_ = std::move(filter);
    rearrangeObjects();
}

void ListController::setSortKeys(const QList<SortKey>& keys) {
    sortKeys_ = keys;
    rearrangeObjects();
}

void ListController::rearrangeObjects() {
    Notices notices;
    show(content_(), chosen(), notices);
    notices.deliver();
}

void ListController::show(const Objects& content, const Objects& toSelect, Notices& notices) {
    const Objects before = arranged_(), now = arrange(content);
    QList<int> rows = rowsOf(toSelect, now);
    if (rows.isEmpty() && !now.isEmpty()) {
        const bool isGone = !toSelect.isEmpty() && !content.contains(toSelect.first());
        rows = {isGone ? neighbour(selectionIndex(), before, now) : 0};
    }
    arranged_.set(now, notices);
    if (rows != selectionIndexes()) selectionIndexes.set(rows, notices);
}

ListController::Objects ListController::arrange(Objects objects) const {
    if (filter_) objects.removeIf([this](const Ref<Object>& object) { return !filter_(object); });
    if (sortKeys_.isEmpty()) return objects;

    // Each value is asked for once; an object may have to compute it.
    struct Row {
        Ref<Object> object;
        QVariantList values;
    };
    std::vector<Row> rows;
    for (const auto& object : objects) {
        rows.push_back({object, {}});
        for (const SortKey& key : sortKeys_) rows.back().values.append(object->valueForKeyPath(key.keyPath));
    }
    std::stable_sort(rows.begin(), rows.end(), [this](const Row& a, const Row& b) {
        for (int i = 0; i < sortKeys_.size(); ++i) {
            const auto& less = sortKeys_[i].isLess ? sortKeys_[i].isLess : isLess;
            if (less(a.values[i], b.values[i])) return sortKeys_[i].ascending;
            if (less(b.values[i], a.values[i])) return !sortKeys_[i].ascending;
        }
        return false;
    });
    std::transform(rows.begin(), rows.end(), objects.begin(), [](const Row& row) { return row.object; });
    return objects;
}

// ---- Selection

ListController::Objects ListController::chosen() const {
    const Objects objects = arranged_();
    Objects result;
    for (int row : selectionIndexes())
        if (row < objects.size()) result.append(objects[row]);
    return result;
}

QList<int> ListController::existingRows(QList<int> rows) {
    const int count = arranged_.size();
    rows.removeIf([count](int row) { return row < 0 || row >= count; });
    std::sort(rows.begin(), rows.end());
    rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
    if (!rows.isEmpty() || count == 0) return rows;
    const QList<int> present = selectionIndexes();
    return present.isEmpty() ? QList<int>{0} : present;
}

void ListController::setSelectedObjects(const Objects& objects) {
    selectionIndexes = rowsOf(objects, arranged_());
}

void ListController::selectNext() {
    if (canSelectNext()) setSelectionIndex(nextRow());
}

void ListController::selectPrevious() {
    if (canSelectPrevious()) setSelectionIndex(selectionIndex() - 1);
}

} // namespace vela
