#pragma once

#include "platform/object/Property.h"

namespace vela {

// A list as its user sees it: filtered, in order, with a selection. Stacks, tables and menus show it and observe
// "arrangedObjects", "selectionIndexes" or what is selected ("selection.name"); whenever an observer is called, all of
// them fit together. Changed by one thread at a time, read from any.
class ListController : public Object {
public:
    using Objects = QList<Ref<Object>>;

    struct SortKey {
        QString keyPath;
        bool ascending = true;
        // Compares two values. Without it absent ones come first, numbers go by size and text by its characters.
        std::function<bool(const QVariant&, const QVariant&)> isLess = {};
    };
    static bool isLessIgnoringCase(const QVariant& a, const QVariant& b);

private:
    ListProperty<Ref<Object>> content_{this, "content"}, arranged_{this, "arrangedObjects"};

public:
    // All objects, and those that pass the filter, in order.
    const ListProperty<Ref<Object>>&content = content_, &arrangedObjects = arranged_;
    // The selected rows of the arranged objects, ascending. Rows that don't exist are left out.
    Property<QList<int>> selectionIndexes{this, "selectionIndexes", {}, &ListController::existingRows};
    // The first selected row, or -1.
    Computed<int> selectionIndex{
        this, "selectionIndex", {"selectionIndexes"}, [this] { return selectionIndexes().value(0, -1); }};
    Computed<Objects> selectedObjects{
        this, "selectedObjects", {"arrangedObjects", "selectionIndexes"}, [this] { return chosen(); }};
    // The last selected object, the one that editors show. May be null.
    Computed<Ref<Object>> selection{
        this, "selection", {"arrangedObjects", "selectionIndexes"}, [this] { return selected<Object>(); }};
    Computed<bool> canSelectNext{
        this, "canSelectNext", {"arrangedObjects", "selectionIndexes"}, [this] { return nextRow() < rows(); }};
    Computed<bool> canSelectPrevious{
        this, "canSelectPrevious", {"selectionIndexes"}, [this] { return selectionIndex() > 0; }};

    // The selection stays with its objects. When they are gone, a neighbour is selected.
    void setContent(const Objects& objects);
    // Inserts before the row, or at the end, and selects the object.
    void insertObject(const Ref<Object>& object, int row = -1) { insertObjects({object}, {row}); }
    // Inserts each object at the row of the same place in the list, one after the other, and selects them all.
    void insertObjects(const Objects& objects, const QList<int>& rows);
    void removeObjects(const Objects& objects);

    // Shows only the objects that pass. When no selected one does, the first row is selected.
    void setFilter(std::function<bool(const Ref<Object>&)> filter);
    void setSortKeys(const QList<SortKey>& keys);
    // Filters and sorts anew, after objects have changed.
    void rearrangeObjects();

    void setSelectionIndex(int row) { selectionIndexes = QList<int>{row}; }
    void setSelectedObjects(const Objects& objects);
    void selectNext();
    void selectPrevious();

    // The last selected object, when it is of that class.
    template <typename T> Ref<T> selected() const {
        const Objects objects = chosen();
        return objects.isEmpty() ? nullptr : std::dynamic_pointer_cast<T>(objects.last());
    }

private:
    void change(const Objects& content, const Objects& toSelect);
    void show(const Objects& content, const Objects& toSelect, Notices& notices);
    Objects arrange(Objects objects) const;
    Objects chosen() const;
    int rows() const { return arranged_.size(); }
    int nextRow() const { return selectionIndexes().value(selectionIndexes().size() - 1, -1) + 1; }
    QList<int> existingRows(QList<int> rows);

    std::function<bool(const Ref<Object>&)> filter_;
    QList<SortKey> sortKeys_;
};

} // namespace vela
