#pragma once

#include "platform/object/ListController.h"
#include "platform/object/UndoManager.h"

// What the list of layers and the lists of variants have in common.

namespace vela {

// The controller holds only objects of that class.
template <typename T> QList<Ref<T>> objectsOf(const ListController& controller) {
    QList<Ref<T>> objects;
    for (const auto& object : controller.arrangedObjects()) objects.append(std::static_pointer_cast<T>(object));
    return objects;
}

// The entries at the given indexes, without the indexes that the list does not have.
template <typename T> QMap<int, T> entriesAt(const QList<T>& list, const QList<int>& indexes) {
    QMap<int, T> entries;
    for (const int index : indexes)
        if (index >= 0 && index < list.size()) entries.insert(index, list[index]);
    return entries;
}

// Answers where the new objects stand: those beyond the end are appended. Selects them, unless a phone or a script has
// brought them: what the operator edits stays open.
template <typename T> QList<int> insertAt(ListController& controller, const QMap<int, Ref<T>>& objectsByIndex) {
    ListController::Objects all = controller.arrangedObjects(), added;
    QList<int> rows;
    for (auto entry = objectsByIndex.begin(); entry != objectsByIndex.end(); ++entry) {
        rows.append(std::clamp(entry.key(), 0, int(all.size())));
        all.insert(rows.last(), *entry);
        added.append(*entry);
    }
    ChangesFromElsewhere::areHere() ? controller.setContent(all) : controller.insertObjects(added, rows);
    return rows;
}

// Moves an object to the place of a drop, which is counted before it is taken out, and selects it. Answers the move
// that takes this one back; none when nothing has changed.
inline std::optional<std::pair<int, int>> moveToDropPlace(ListController& controller, int from, int place) {
    ListController::Objects objects = controller.arrangedObjects();
    const int to = from < place ? place - 1 : place;
    if (from == to || std::min(from, to) < 0 || std::max(from, to) >= objects.size()) return std::nullopt;
    objects.move(from, to);
    controller.setContent(objects);
    controller.setSelectionIndex(to);
    return std::pair(to, to < from ? from + 1 : from);
}

} // namespace vela
