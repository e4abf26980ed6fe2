#include "app/core/show/Show.h"

#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowSettings.h"
#include "app/core/show/ShowAttachment.h"
#include "app/core/undo/DocumentUndo.h"
#include "platform/object/NotificationCenter.h"

#include <QFileInfo>
#include <QRandomGenerator>

namespace vela {

Show::Show() : undo(make<DocumentUndo>()) {}

Show::~Show() = default;

void Show::setup() {
    showController = make<HYShowController>(refOf(this));
    fileToken_ = observe(this, "fileURL", New | Old, [this](const Change& change) {
        const QUrl url = change.value<QUrl>();
        if (url.isEmpty() || url != change.old<QUrl>())
            NotificationCenter::shared().post(HYDocumentDidChangeFileURLNotification, this);
    });
}

int Show::newUniqueIdentifier() {
    return QRandomGenerator::global()->bounded(0x7FFFFFFF);
}

QString Show::nameOfFile() const {
    const QString name = QFileInfo(fileURL().adjusted(QUrl::StripTrailingSlash).toLocalFile()).completeBaseName();
    return name.isEmpty() ? QStringLiteral("Untitled") : name;
}

QSize Show::videoSize() const {
    return showController->showSettings->videoDimensions();
}

MediaTime Show::frameRate() const {
    return showController->showSettings->frameRate();
}

int Show::roundedFPS() const {
    return int(std::lround(1 / frameRate().seconds()));
}

Ref<HYUndoManager> Show::undoManager() const {
    return undo->undoManager();
}

void Show::startShow() {
    showController->start([] {},
                          [weak = weakOf(this)] {
                              if (const auto self = weak.lock()) self->stopShow();
                          });
}

void Show::stopShow() {
    showController->stopWithWillStopBlock({}, [] {});
}

void Show::makeAttachments() {
    for (const QString& name : ShowAttachments::shared().names())
        attachments_.append(ShowAttachments::shared().make(name, refOf(this)));
}

} // namespace vela
