#include "app/kinds/writers/views/HYRecordingsViewController.h"

#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/core/show/RecordingNotification.h"
#include "app/kinds/writers/recording/HYRecordingManager.h"
#include "app/kinds/writers/views/HYRecordingCellView.h"
#include "app/kinds/writers/views/RecordingPreview.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/InstalledApplication.h"
#include "platform/ui/Menu.h"

#include <QBoxLayout>
#include <QKeyEvent>

namespace vela {

namespace {

struct Entry : Object {
    explicit Entry(const QUrl& url) : url(url) {}
    const QUrl url;
    Property<QString> name{this, "name", url.fileName()};
};

const QUrl& urlOf(const Ref<Object>& entry) {
    return static_cast<const Entry&>(*entry).url;
}

QStringList pathsOf(const QUrl& recording) {
    QStringList paths;
    for (const QUrl& file : HYRecordingManager::sharedManager().filesOf(recording)) paths.append(file.toLocalFile());
    return paths;
}

class RecordingsList : public OutlineView {
    void keyPressEvent(QKeyEvent* event) override {
        if (event->key() == Qt::Key_Space) {
            const QString preview = "showOrHideQuickLookPanel:";
            Actions::send(preview, {}, Actions::target(preview, this));
            return;
        }
        const bool deletes = event->key() == Qt::Key_Delete || event->key() == Qt::Key_Backspace;
        if (!deletes || !(event->modifiers() & Qt::ControlModifier)) return OutlineView::keyPressEvent(event);
        const QString action = event->modifiers() & Qt::ShiftModifier ? "deleteAll:" : "delete:";
        Actions::send(action, {}, Actions::target(action, this));
    }
};

// Tells of the first that can't be moved; its entry stays.
void moveToTrash(const QList<QUrl>& urls) {
    Error failure;
    for (const QUrl& url : urls)
        if (const auto moved = HYRecordingManager::sharedManager().moveRecordingToTrash(url); !moved && !failure)
            failure = moved.error();
    if (failure) Alert::forError(failure).show();
}

void deleteOne(const QUrl& url) {
    Alert alert(
        QStringLiteral("Do you want to move the file '%1' to the trash or only remove its entry from this list?")
            .arg(url.fileName()),
        {}, {"Remove Entry", "Move to Trash", "Cancel"});
    alert.show([url](int answer) {
        if (answer == Alert::FirstButton) HYRecordingManager::sharedManager().removeEntry(url);
        if (answer == Alert::SecondButton) moveToTrash({url});
    });
}

void deleteAll() {
    const QList<QUrl> urls = HYRecordingManager::sharedManager().arrangedObjects;
    if (urls.isEmpty()) return;
    Alert alert("Do you want to move ALL files to the trash or just clear this list?", {},
                {"Clear List", "Move All to Trash", "Cancel"});
    alert.show([urls](int answer) {
        if (answer == Alert::FirstButton) HYRecordingManager::sharedManager().removeAllEntries();
        if (answer == Alert::SecondButton) moveToTrash(urls);
    });
}

void listApplications(Menu& menu, const QUrl& recording) {
    menu.clear();
    for (const InstalledApplication& application : InstalledApplication::thoseThatOpen(recording.toLocalFile())) {
        MenuItem* item = menu.addItem(application.name);
        item->setIcon(application.icon());
        item->setHandler([application, recording](MenuItem&) {
            if (!application.open(pathsOf(recording))) beep();
        });
    }
    if (menu.isEmpty()) menu.addItem("No Applications")->setEnabled(false);
}

} // namespace

HYRecordingsViewController::HYRecordingsViewController() {
    addFileAction("open:", [this](const QUrl& url) {
        // The desktop would start a player for each file, and all would play at the same time.
        if (pathsOf(url).size() > 1) return showPreview(url);
        if (!openFile(url.toLocalFile())) beep();
    });
    addFileAction("showInFinder:", [](const QUrl& url) {
        if (!revealFiles(pathsOf(url))) beep();
    });
    addFileAction("delete:", deleteOne);
    addAction(
        "showOrHideQuickLookPanel:", [this](auto&) { isPreviewing() ? hidePreview() : showPreview(selectedURL()); },
        [this](MenuItem& item) {
            item.setTitle(isPreviewing() ? "Close Preview" : "Preview");
            return isPreviewing() || !selectedURL().isEmpty();
        });
    addAction(
        "deleteAll:", [](auto&) { deleteAll(); }, [this](MenuItem&) { return !entries_.isEmpty(); });
}

void HYRecordingsViewController::addFileAction(const QString& action, std::function<void(const QUrl&)> run) {
    addAction(
        action,
        [this, run](const ActionSender& sender) {
            const QUrl url = sender.representedObject.isValid() ? sender.representedObject.toUrl() : selectedURL();
            if (!url.isEmpty()) run(url);
        },
        [this](MenuItem&) { return !selectedURL().isEmpty(); });
}

QUrl HYRecordingsViewController::selectedURL() const {
    const auto entry = recordingsView_ ? recordingsView_->selectedItems().value(0) : nullptr;
    return entry ? urlOf(entry) : QUrl();
}

QWidget* HYRecordingsViewController::loadView() {
    recordingsView_ = new RecordingsList;
    recordingsView_->setAllowsMultipleSelection(false);
    recordingsView_->setMinimumSize(320, 140);
    QObject::connect(recordingsView_, &OutlineView::activated, recordingsView_, [this] { perform("open:", {}); });
    QObject::connect(recordingsView_, &OutlineView::selectionChanged, recordingsView_, [this] {
        if (isPreviewing()) showPreview(selectedURL());
    });
    auto* above = new QVBoxLayout(recordingsView_->viewport());
    above->addWidget(emptyNote_ = emptyListNote("What you record is listed here."));
    above->addStretch();

    contextMenu_ = new Menu({}, recordingsView_);
    contextMenu_->addItem("Open", "open:")->setTarget(this);
    contextMenu_->addSubmenu("Open With")->setNeedsUpdate([this](Menu& menu) {
        listApplications(menu, selectedURL());
    });
    contextMenu_->addItem("Preview", "showOrHideQuickLookPanel:")->setTarget(this);
    contextMenu_->addItem("Show in Files", "showInFinder:")->setTarget(this);
    contextMenu_->addSeparator();
    contextMenu_->addItem("Remove…", "delete:")->setTarget(this);
    contextMenu_->addItem("Remove All…", "deleteAll:")->setTarget(this);
    return recordingsView_;
}

void HYRecordingsViewController::viewDidLoad() {
    recordingsView_->setSource(this);
    token_ = HYRecordingManager::sharedManager().arrangedObjects.observe(
        this, [this](const Change&) { listDidChange(); }, New | Initial);
    // What is still being written tells no length yet.
    closing_ = NotificationCenter::shared().observe(
        this, HYFileWriterOutputDestinationDidStopNotification, nullptr,
        [this](Notification& told) {
            const QUrl url = told.userInfo.value(HYFileWriterOutputDestinationDidStopNotificationURLKey).toUrl();
            const auto entry = std::ranges::find(entries_, url, urlOf);
            if (entry != entries_.end() && recordingsView_) recordingsView_->reloadItem(*entry);
        },
        dispatch_async_to_main_if_needed);
}

void HYRecordingsViewController::listDidChange() {
    QList<Ref<Object>> before = std::exchange(entries_, {});
    for (const QUrl& url : HYRecordingManager::sharedManager().arrangedObjects()) {
        const auto known = std::ranges::find(before, url, urlOf);
        entries_.append(known == before.end() ? make<Entry>(url) : before.takeAt(known - before.begin()));
    }
    if (recordingsView_) recordingsView_->updateChildren();
    if (emptyNote_) emptyNote_->setVisible(entries_.isEmpty());
}

void HYRecordingsViewController::showPreview(const QUrl& recording) {
    if (recording.isEmpty()) return hidePreview();
    if (!previewWindow_) {
        preview_ = make<RecordingPreview>();
        previewWindow_ = make<WindowController>();
        previewWindow_->setContentController(preview_);
        previewWindow_->window()->setWindowFlags(Qt::Tool);
        previewWindow_->window()->setAttribute(Qt::WA_QuitOnClose, false);
        previewWindow_->window()->setAttribute(Qt::WA_ShowWithoutActivating);
        previewWindow_->setFrameAutosaveName("RecordingPreviewPosition");
    }
    previewWindow_->window()->setWindowTitle(recording.fileName());
    previewWindow_->window()->show();
    preview_->show(pathsOf(recording));
}

void HYRecordingsViewController::hidePreview() {
    if (previewWindow_) previewWindow_->window()->hide();
}

QList<Ref<Object>> HYRecordingsViewController::childrenOf(const Ref<Object>& item) {
    return item ? QList<Ref<Object>>() : entries_;
}

QWidget* HYRecordingsViewController::viewFor(const Ref<Object>& item, OutlineView&) {
    return new HYRecordingCellView(HYRecordingManager::sharedManager().filesOf(urlOf(item)));
}

QList<DragItem> HYRecordingsViewController::dragItemsFor(const QList<Ref<Object>>& items) {
    QList<DragItem> parcel;
    for (const auto& entry : items)
        for (const QString& path : pathsOf(urlOf(entry))) parcel.append(DragItem{{"file", path}});
    return parcel;
}

Menu* HYRecordingsViewController::contextMenu(OutlineView& outline) {
    outline.selectRows({outline.clickedRow()});
    return contextMenu_;
}

} // namespace vela
