#pragma once

#include <QList>
#include <QMimeData>
#include <QPixmap>
#include <QPoint>
#include <QPointer>
#include <QUrl>
#include <QVariant>
#include <QWidget>

class QDropEvent;

namespace vela {

// One thing that is dragged or copied: for each type a text or a property list. Standard types are "text", "url" and
// "file"; all others are the system's own, like "com.nemba.marbeck.source".
using DragItem = QVariantMap;

enum DragOperation { DragNone = 0, DragCopy = 1, DragLink = 2, DragGeneric = 4, DragMove = 16 };
using DragOperations = unsigned;

// Several items in one parcel, for the clipboard and for drags. Other applications see texts, URLs and files.
QMimeData* makeDragData(const QList<DragItem>& items);
QList<DragItem> dragItems(const QMimeData& data);
// The values of one type, in order, from the items that have it.
QVariantList dragValues(const QMimeData& data, const QString& type);
bool hasDragType(const QMimeData& data, const QString& type);
// The files of these types. Each is looked at: while thousands are held above a view, at each move of the mouse, one is
// enough.
QList<QUrl> draggedFiles(const QMimeData& data, const QStringList& types, bool isOneEnough = false);

// What a view learns of a drag above it.
struct DragInfo {
    const QMimeData* data = nullptr;
    QPoint place;                  // in the view
    DragOperations operations = 0; // what the source allows; only a link while the user asks for one
    QPointer<QObject> source;      // the view in which it began; null when it comes from elsewhere
};

DragInfo dragInfo(const QDropEvent& event);
// What a drop here would do, which the pointer shows, or what it has done, which the source learns.
void answerDrag(QDropEvent& event, DragOperation operation);

// Whether dragged files are to be referred to where they lie, instead of being copied: the drag leaves no choice. That
// it may only copy tells nothing under Wayland, whose desktops pass on no more of what a file manager allows.
bool leavesFilesInPlace(DragOperations allowed);
// What to answer for files that are of use. Only what the drag offers can be answered.
DragOperation operationForFiles(DragOperations allowed);

// Lets the user drag the items from the view and answers what was done. Returns when the drag ends.
DragOperation runDrag(QWidget* from, const QList<DragItem>& items, DragOperations operations = DragCopy | DragMove,
                      const QPixmap& picture = {}, const QPoint& hotSpot = {});

} // namespace vela
