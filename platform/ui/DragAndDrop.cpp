#include "platform/ui/DragAndDrop.h"

#include "platform/data/FileTypes.h"
#include "platform/data/PropertyList.h"
#include "platform/ui/windows/Stacking.h"

#include <QDrag>
#include <QDropEvent>
#include <algorithm>

namespace vela {

namespace {

const QString parcelType = QStringLiteral("application/x-velacast-items");

// Stands for the view in which a drag began: the toolkit goes on asking for that when the view has gone.
struct DragOrigin : QObject {
    explicit DragOrigin(QWidget* view) : view(view) {}
    const QPointer<QWidget> view;
};

Qt::DropActions toActions(DragOperations operations) {
    Qt::DropActions actions;
    if (operations & (DragCopy | DragGeneric)) actions |= Qt::CopyAction;
    if (operations & DragLink) actions |= Qt::LinkAction;
    if (operations & DragMove) actions |= Qt::MoveAction;
    return actions;
}

} // namespace

QMimeData* makeDragData(const QList<DragItem>& items) {
    auto* data = new QMimeData;
    QList<QUrl> urls;
    QStringList texts;
    QVariantList parcel;
    for (const DragItem& item : items) {
        parcel.append(item);
        if (item.contains("file"))
            urls.append(QUrl::fromLocalFile(item["file"].toString()));
        else if (item.contains("url"))
            urls.append(QUrl(item["url"].toString()));
        if (item.contains("text")) texts.append(item["text"].toString());
    }
    if (auto bytes = writePropertyList(parcel)) data->setData(parcelType, *bytes);
    if (!urls.isEmpty()) data->setUrls(urls);
    if (!texts.isEmpty()) data->setText(texts.join('\n'));
    return data;
}

QList<DragItem> dragItems(const QMimeData& data) {
    QList<DragItem> items;
    if (data.hasFormat(parcelType)) {
        if (auto list = readPropertyList(data.data(parcelType)))
            for (const QVariant& item : list->root.toList())
                if (item.typeId() == QMetaType::QVariantMap) items.append(item.toMap());
        return items;
    }
    for (const QUrl& url : data.urls()) {
        if (url.isLocalFile())
            items.append({{"file", url.toLocalFile()}});
        else
            items.append({{"url", url.toString()}});
    }
    if (items.isEmpty() && data.hasText()) items.append({{"text", data.text()}});
    return items;
}

QVariantList dragValues(const QMimeData& data, const QString& type) {
    QVariantList values;
    for (const DragItem& item : dragItems(data))
        if (item.contains(type)) values.append(item[type]);
    return values;
}

QList<QUrl> draggedFiles(const QMimeData& data, const QStringList& types, bool isOneEnough) {
    QList<QUrl> files;
    for (const QVariant& path : dragValues(data, "file")) {
        if (isOneEnough && !files.isEmpty()) break;
        const auto conforms = [type = typeIdentifierOfFile(path.toString())](const QString& taken) {
            return typeConformsTo(type, taken);
        };
        if (std::ranges::any_of(types, conforms)) files.append(QUrl::fromLocalFile(path.toString()));
    }
    return files;
}

bool hasDragType(const QMimeData& data, const QString& type) {
    return !dragValues(data, type).isEmpty();
}

DragInfo dragInfo(const QDropEvent& event) {
    DragOperations operations = DragNone;
    if (event.possibleActions() & Qt::CopyAction) operations |= DragCopy;
    if (event.possibleActions() & Qt::LinkAction) operations |= DragLink;
    if (event.possibleActions() & Qt::MoveAction) operations |= DragMove;
    if (event.proposedAction() == Qt::LinkAction) operations = DragLink; // Ctrl and Shift are held
    const auto* origin = dynamic_cast<const DragOrigin*>(event.source());
    return {event.mimeData(), event.position().toPoint(), operations, origin ? origin->view.data() : nullptr};
}

void answerDrag(QDropEvent& event, DragOperation operation) {
    event.setDropAction(operation == DragMove   ? Qt::MoveAction
                        : operation == DragLink ? Qt::LinkAction
                                                : Qt::CopyAction);
    event.setAccepted(operation != DragNone);
}

bool leavesFilesInPlace(DragOperations allowed) {
    return allowed == DragLink || (allowed == DragCopy && qgetenv("XDG_SESSION_TYPE") != "wayland");
}

DragOperation operationForFiles(DragOperations allowed) {
    return allowed == DragLink ? DragLink : DragCopy;
}

DragOperation runDrag(QWidget* from, const QList<DragItem>& items, DragOperations operations, const QPixmap& picture,
                      const QPoint& hotSpot) {
    auto* origin = new DragOrigin(from);
    auto* drag = new QDrag(origin); // else it would go with the view, in the midst of the toolkit's loop
    drag->setParent(nullptr);
    origin->setParent(drag);
    drag->setMimeData(makeDragData(items));
    drag->setPixmap(picture);
    drag->setHotSpot(hotSpot);
    const QWidget* before = mainWindowOf(from);
    QPointer<QWidget> target; // the window, as the view may go with what it takes
    const QObject listener;
    QObject::connect(drag, &QDrag::targetChanged, &listener, [&target](QObject* view) {
        target = view && view->isWidgetType() ? static_cast<QWidget*>(view)->window() : nullptr;
    });
    const Qt::DropAction done = drag->exec(toActions(operations));
    // What was dropped in another show is selected there, and the next key is meant for it.
    if (done != Qt::IgnoreAction && target && mainWindowOf(target) != before) target->activateWindow();
    switch (done) {
    case Qt::CopyAction:
        return DragCopy;
    case Qt::LinkAction:
        return DragLink;
    case Qt::MoveAction:
        return DragMove;
    default:
        return DragNone;
    }
}

} // namespace vela
