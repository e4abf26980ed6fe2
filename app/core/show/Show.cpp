#include "app/core/show/Show.h"

#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowSettings.h"
#include "app/core/show/ShowAttachment.h"
#include "app/core/undo/DocumentUndo.h"
#include "platform/object/NotificationCenter.h"

#include <QFileInfo>
#include <QRandomGenerator>
#include <algorithm>
#include <mutex>
#include <vector>

namespace vela {

Show::Show() : undo(make<DocumentUndo>()) {}

namespace {

// Those that were never saved are told apart by a number. The one that is free first is taken when a name is asked for.
class UntitledShows {
public:
    static UntitledShows& shared() {
        static auto& shared = *new UntitledShows; // shows may end after the statics
        return shared;
    }
    int numberOf(const Show* show) {
        const std::lock_guard lock(mutex_);
        const auto found = std::ranges::find(shows_, show);
        const auto place = found != shows_.end() ? found : std::ranges::find(shows_, none);
        if (place == shows_.end()) return shows_.push_back(show), int(shows_.size());
        *place = show;
        return int(place - shows_.begin()) + 1;
    }
    void remove(const Show* show) {
        const std::lock_guard lock(mutex_);
        std::ranges::replace(shows_, show, none);
    }

private:
    static constexpr const Show* none = nullptr;
    std::mutex mutex_;
    std::vector<const Show*> shows_;
};

} // namespace

Show::~Show() {
    UntitledShows::shared().remove(this);
}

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
    if (!name.isEmpty()) return UntitledShows::shared().remove(this), name;
    const int number = UntitledShows::shared().numberOf(this);
    return number == 1 ? QStringLiteral("Untitled") : QStringLiteral("Untitled %1").arg(number);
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
