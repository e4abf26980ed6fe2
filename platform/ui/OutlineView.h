#pragma once

#include "platform/object/Object.h"
#include "platform/ui/DragAndDrop.h"

#include <QAbstractScrollArea>
#include <QBasicTimer>
#include <QPointer>
#include <QVariantAnimation>
#include <map>
#include <optional>
#include <vector>

namespace vela {

class Menu;
class OutlineView;

// Where something is dropped: on an item (index -1) or between the children of one; a null item is the list itself.
struct DropPlace {
    Ref<Object> item;
    int index = -1;
};

// Gives an outline view its items and their rows. Items are told apart by identity. Screen readers call an item by its
// "name", "title" or "userName".
class OutlineSource {
public:
    OutlineSource() = default;
    OutlineSource(const OutlineSource&) = delete;
    OutlineSource& operator=(const OutlineSource&) = delete;
    // Views that are still there become empty.
    virtual ~OutlineSource();
    // The children of an item, or the top ones for null.
    virtual QList<Ref<Object>> childrenOf(const Ref<Object>& item) = 0;
    virtual bool isExpandable(const Ref<Object>&) { return false; }
    // The row's view: one from `outline.reusableView(kind)`, else a new one. It is given the item each time it is
    // shown.
    virtual QWidget* viewFor(const Ref<Object>& item, OutlineView& outline) = 0;
    // 0: as high as the view would like to be, which builds it.
    virtual int heightOf(const Ref<Object>&) { return 24; }
    virtual bool isSelectable(const Ref<Object>&) { return true; }

    virtual QList<DragItem> dragItemsFor(const QList<Ref<Object>>&) { return {}; }
    virtual DragOperations dragOperations() { return DragCopy | DragMove; }
    // Answers what a drop would do; may move it to another place.
    virtual DragOperation validateDrop(const DragInfo&, DropPlace&) { return DragNone; }
    virtual bool acceptDrop(const DragInfo&, const DropPlace&) { return false; }
    // Shown at a right click. `clickedItems` tells on what.
    virtual Menu* contextMenu(OutlineView&) { return nullptr; }

private:
    friend class OutlineView;
    std::vector<QPointer<OutlineView>> views_;
};

// Rows of views, nested or flat. Only the rows in sight have views, and those are used again, so long lists are cheap.
// Rows glide when others come, go and move.
class OutlineView : public QAbstractScrollArea {
    Q_OBJECT
public:
    explicit OutlineView(QWidget* parent = nullptr);
    ~OutlineView() override;

    void setSource(OutlineSource* source);
    // Reads everything anew; expanded items and the selection stay as far as they are still there.
    void reloadData();
    // Reads the children anew and animates what came, went or moved.
    void updateChildren();
    // Builds the item's view anew.
    void reloadItem(const Ref<Object>& item);
    void heightChanged(const Ref<Object>& item);

    int rowCount() const { return int(rows_.size()); }
    Ref<Object> itemAt(int row) const;
    int rowOf(const Ref<Object>& item) const; // -1 when not shown
    int levelOf(int row) const;
    Ref<Object> parentOf(const Ref<Object>& item) const;
    // The row's view when it is in sight; never builds one.
    QWidget* viewAt(int row) const;
    QRect rectOf(int row) const; // in the viewport
    int rowAtPlace(const QPoint& place) const;

    void expand(const Ref<Object>& item, bool expanded = true);
    bool isExpanded(const Ref<Object>& item) const;

    QList<int> selectedRows() const;
    QList<Ref<Object>> selectedItems() const;
    void selectRows(const QList<int>& rows);
    void setAllowsMultipleSelection(bool allows) { multiple_ = allows; }
    bool allowsMultipleSelection() const { return multiple_; }
    // What a context menu acts on: the selection when the clicked row is in it, else that row alone.
    QList<Ref<Object>> clickedItems() const;
    int clickedRow() const { return clickedRow_; } // follows its item, and is -1 when that has gone
    void scrollToRow(int row, bool animated = false);
    void setIndentation(int points) { indentation_ = points; }

    // Off for rows that show it themselves.
    void setDrawsSelection(bool draws) { drawsSelection_ = draws; }

    QWidget* reusableView(const QString& kind);
    // Marks a new view as one of that kind.
    static void setKind(QWidget* view, const QString& kind) { view->setProperty("velaKind", kind); }

Q_SIGNALS:
    void selectionChanged();
    void activated(int row); // double click or Return
    void deletePressed();
    void expansionChanged();

protected:
    // After the keyboard has moved the selection.
    virtual void showSelectedRow(int row) { scrollToRow(row); }
    // On which a context menu acts: the row below the pointer or, by the keyboard, the selected one.
    int rowForMenu(const QContextMenuEvent& event) const;
    void paintEvent(QPaintEvent*) override;
    void resizeEvent(QResizeEvent*) override;
    void scrollContentsBy(int dx, int dy) override;
    void mousePressEvent(QMouseEvent*) override;
    void mouseMoveEvent(QMouseEvent*) override;
    void mouseReleaseEvent(QMouseEvent*) override;
    void mouseDoubleClickEvent(QMouseEvent*) override;
    void contextMenuEvent(QContextMenuEvent*) override;
    void keyPressEvent(QKeyEvent*) override;
    void dragEnterEvent(QDragEnterEvent*) override;
    void dragMoveEvent(QDragMoveEvent*) override;
    void dragLeaveEvent(QDragLeaveEvent*) override;
    void dropEvent(QDropEvent*) override;
    void timerEvent(QTimerEvent*) override;
    void focusInEvent(QFocusEvent*) override;
    void focusOutEvent(QFocusEvent*) override { viewport()->update(); }

private:
    friend class OutlineSource;
    struct Row {
        Ref<Object> item, parent;
        int level = 0, top = 0, height = 0;
        double shownTop = 0; // on its way to `top`
        QPointer<QWidget> view;
    };

    void readRows(const Ref<Object>& parent, int level, std::vector<Row>& rows);
    void replaceRows(bool animated);
    void layOut();
    void placeViews();
    QWidget* buildView(Row& row);
    void recycle(QPointer<QWidget>& view);
    void setSelection(const QList<Ref<Object>>& items);
    void describeSelection();
    void moveSelection(int step, bool extend);
    DropPlace placeAt(const QPoint& place) const;
    void showDrop(std::optional<DropPlace> place);
    void scrollForDrag(const QPoint& place);
    void startDrag();

    OutlineSource* source_ = nullptr;
    std::vector<Row> rows_;
    QList<Ref<Object>> expanded_, selected_;
    std::multimap<QString, QPointer<QWidget>> spares_;
    QVariantAnimation glide_;
    int indentation_ = 16, clickedRow_ = -1, anchorRow_ = -1;
    bool multiple_ = true, drawsSelection_ = true;
    QPoint pressed_;
    bool mayDrag_ = false, selectOnRelease_ = false;
    std::optional<DropPlace> drop_;
    QBasicTimer dragTimer_;
    int dragScroll_ = 0; // up or down
};

} // namespace vela
