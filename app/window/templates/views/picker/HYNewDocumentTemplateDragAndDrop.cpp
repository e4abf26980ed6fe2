#include "app/window/templates/views/picker/HYNewDocumentTemplateDragAndDrop.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/window/templates/TemplateFiles.h"
#include "platform/ui/DragAndDrop.h"

#include <QDragEnterEvent>

namespace vela {

namespace {

// Only the first file counts. Empty when that is no template.
QUrl draggedTemplate(const QDropEvent& event) {
    const QUrl url = event.mimeData()->urls().value(0).adjusted(QUrl::StripTrailingSlash);
    return url.isLocalFile() && url.path().endsWith('.' + TemplateExtension) ? url : QUrl();
}

} // namespace

HYNewDocumentTemplateDragAndDrop::HYNewDocumentTemplateDragAndDrop(std::function<void(const QUrl&)> dragged)
    : HYThemeView(HYTheme::sharedTheme().windowContentBackgroundColor),
      userDraggedNewTemplate_(std::move(dragged)),
      frame_(new HYThemeView(HYTheme::sharedTheme().selectionColor, this)) {
    setAcceptDrops(true);
    frame_->hide();
}

void HYNewDocumentTemplateDragAndDrop::dragEnterEvent(QDragEnterEvent* event) {
    constexpr QMargins line(4, 4, 4, 4);
    frame_->setGeometry(rect());
    frame_->setMask(QRegion(rect()) - QRegion(rect() - line));
    frame_->raise();
    frame_->show();
    event->accept(); // else nothing more is heard of it, not even that it has left
}

void HYNewDocumentTemplateDragAndDrop::dragMoveEvent(QDragMoveEvent* event) {
    answerDrag(*event, draggedTemplate(*event).isEmpty() ? DragNone : DragCopy);
}

void HYNewDocumentTemplateDragAndDrop::dropEvent(QDropEvent* event) {
    frame_->hide();
    const QUrl url = draggedTemplate(*event);
    answerDrag(*event, url.isEmpty() ? DragNone : DragCopy);
    if (!url.isEmpty()) userDraggedNewTemplate_(url);
}

} // namespace vela
