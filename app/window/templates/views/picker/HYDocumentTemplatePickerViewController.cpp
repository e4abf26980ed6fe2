#include "app/window/templates/views/picker/HYDocumentTemplatePickerViewController.h"

#include "app/base/shell/packages/NMRemoteResourcesController.h"
#include "app/base/uikit/controls/menus/HYContextMenuFactory.h"
#include "app/base/uikit/controls/tables/HYTableView.h"
#include "app/core/sources/templates/HYAnimationTemplateRepository.h"
#include "app/window/templates/HYDocumentTemplateManager.h"
#include "app/window/templates/HYUrlContentDownloader.h"
#include "app/window/templates/TemplateFiles.h"
#include "app/window/templates/views/picker/HYCreateNewDocumentFromTemplateViewController.h"
#include "app/window/templates/views/picker/HYDocumentTemplateCollectionViewItem.h"
#include "app/window/templates/views/picker/HYNewDocumentTemplateDragAndDrop.h"
#include "app/window/templates/views/picker/SectionViews.h"
#include "platform/data/Files.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Desktop.h"

#include <QApplication>
#include <QVBoxLayout>

namespace vela {

using Category = HYDocumentTemplateCategorie;
using Panel = HYCreateNewDocumentFromTemplateViewController;
using Item = HYDocumentTemplateCollectionViewItem;
using Resources = NMRemoteResourcesController;

struct HYDocumentTemplatePickerViewController::Row : Object {
    enum Kind { Header, Template, Footer };
    Row(Kind kind, Category category, const Ref<HYShowSettingsDocumentSegment>& segment = nullptr)
        : kind(kind), category(category), segment(segment) {}
    // The same before and after a download.
    QString templateKey() const {
        if (!segment) return {};
        return segment->package ? segment->package->identifier : segment->fileURL.toString();
    }
    const Kind kind;
    const Category category;
    const Ref<HYShowSettingsDocumentSegment> segment;
    Property<QString> name{this, "name", segment ? segment->title() : QString()};
};

HYDocumentTemplatePickerViewController::HYDocumentTemplatePickerViewController() {
    newDocumentAnimator_.animationSettings.animationShowDuration = 0.6;
    newDocumentAnimator_.animationSettings.animationHideDuration = 0.2;
}

HYDocumentTemplatePickerViewController::~HYDocumentTemplatePickerViewController() = default;

QWidget* HYDocumentTemplatePickerViewController::loadView() {
    addAction("downloadButtonPressed:",
              [this](const ActionSender& sender) { downloadButtonPressed(sender.representedObject.toString()); });
    addAction("cancelDownloadButtonPressed:",
              [this](const ActionSender& sender) { cancelDownloadButtonPressed(sender.representedObject.toString()); });

    auto* view = new HYNewDocumentTemplateDragAndDrop([this](const QUrl& url) { userDraggedNewTemplate(url); });
    auto* column = new QVBoxLayout(view);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(list_ = makeShowList(this));
    QObject::connect(list_, &OutlineView::selectionChanged, view, [this] { selectionDidChange(); });
    QObject::connect(list_, &OutlineView::activated, view, [this] {
        if (panel_) panel_->createNewDocument();
    });
    templatesDidChangeObserver_ = NotificationCenter::shared().observe(
        this, HYTemplateRepositoryTemplatesChangedNotification, nullptr,
        [this](Notification&) {
            if (isVisible()) reloadTemplates();
        },
        Queue::main());
    return view;
}

void HYDocumentTemplatePickerViewController::viewWillAppear() {
    const bool isLoading = Resources::shared().isLoading(); // before they are read: it may end meanwhile
    reloadTemplates();
    if (isLoading)
        Resources::shared().waitForResourceIndexToBeLoaded([self = refOf(this)] { self->addDownloadableTemplates(); });
}

void HYDocumentTemplatePickerViewController::viewDidAppear() {
    list_->setFocus();
    for (int index = 0; const auto row = rowAt(index); ++index)
        if (row->segment && row->category == Category::quickstart) return list_->selectRows({index});
}

// ---- The list

void HYDocumentTemplatePickerViewController::readRows() {
    templateViewModel_.updateTemplates();
    rows_.clear();
    for (const auto& [category, segments] : templateViewModel_.sectionsAttributes()) {
        rows_ += make<Row>(Row::Header, category);
        for (const auto& segment : segments) rows_ += make<Row>(Row::Template, category, segment);
        if (segments.isEmpty()) rows_ += make<Row>(Row::Footer, category);
    }
}

void HYDocumentTemplatePickerViewController::reloadTemplates() {
    const auto selected = rowAt(list_->selectedRows().value(0, -1));
    readRows();
    QList<int> again;
    for (int index = 0; selected && index < rows_.size(); ++index)
        if (static_cast<const Row&>(*rows_[index]).templateKey() == selected->templateKey()) again = {index};
    {
        const QSignalBlocker quiet(list_); // the panel stays
        list_->reloadData();
    }
    again.isEmpty() ? selectionDidChange() : list_->selectRows(again);
}

void HYDocumentTemplatePickerViewController::addDownloadableTemplates() {
    const auto selected = rowAt(list_->selectedRows().value(0, -1));
    readRows();
    for (Ref<Object>& item : rows_) {
        const auto& segment = static_cast<const Row&>(*item).segment;
        if (selected && segment && segment->fileURL == selected->segment->fileURL) item = selected;
    }
    list_->reloadData();
}

Ref<HYDocumentTemplatePickerViewController::Row> HYDocumentTemplatePickerViewController::rowAt(int index) const {
    return std::static_pointer_cast<Row>(list_->itemAt(index));
}

QList<Ref<Object>> HYDocumentTemplatePickerViewController::childrenOf(const Ref<Object>& item) {
    return item ? QList<Ref<Object>>() : rows_;
}

QWidget* HYDocumentTemplatePickerViewController::viewFor(const Ref<Object>& item, OutlineView& outline) {
    const auto& row = static_cast<const Row&>(*item);
    if (row.kind == Row::Header)
        return new HYDocumentTemplateSectionHeaderView(HYDocumentTemplateViewModel::sectionTitle(row.category));
    if (row.kind == Row::Footer) return new HYDocumentTemplateSectionFooterView;
    auto* view = new Item(*row.segment);
    view->setSelected(outline.selectedItems().contains(item));
    return view;
}

int HYDocumentTemplatePickerViewController::heightOf(const Ref<Object>& item) {
    const Row::Kind kind = static_cast<const Row&>(*item).kind;
    if (kind == Row::Header) return HYDocumentTemplateSectionHeaderView::rowHeight;
    return kind == Row::Footer ? HYDocumentTemplateSectionFooterView::rowHeight : Item::rowHeight;
}

bool HYDocumentTemplatePickerViewController::isSelectable(const Ref<Object>& item) {
    return static_cast<const Row&>(*item).kind == Row::Template;
}

// ---- The panel

void HYDocumentTemplatePickerViewController::selectionDidChange() {
    const int index = list_->selectedRows().value(0, -1);
    const auto row = rowAt(index);
    if (!row) return dismissPanel();
    const bool isNew = !panel_;
    if (isNew) panel_ = make<Panel>();
    panel_->reloadData(row->segment, row->category);
    if (isNew)
        presentPanel();
    else
        list_->scrollToRow(index, true);
}

// The click that brings it may be the first of two: for so long the row stays under the pointer, and takes clicks.
void HYDocumentTemplatePickerViewController::presentPanel() {
    panel_->view()->setAttribute(Qt::WA_TransparentForMouseEvents);
    newDocumentAnimator_.animatePresentation(*panel_, *this);
    const auto makeRoom = [this] {
        panel_->view()->setAttribute(Qt::WA_TransparentForMouseEvents, false);
        view()->layout()->setContentsMargins(0, 0, 0, Panel::panelHeight);
        view()->layout()->activate();
        list_->scrollToRow(list_->selectedRows().value(0, -1), true);
    };
    performCoalesced(refOf(this), "makeRoom", makeRoom, {}, Seconds(QApplication::doubleClickInterval() / 1000.0));
}

void HYDocumentTemplatePickerViewController::dismissPanel() {
    if (!panel_) return;
    cancelDelayed(this, "makeRoom");
    view()->layout()->setContentsMargins(0, 0, 0, 0);
    panel_->view()->setEnabled(false);
    newDocumentAnimator_.animateDismissal(*panel_, *this);
    Queue::main().after(Seconds(newDocumentAnimator_.animationSettings.animationHideDuration),
                        [leaving = std::exchange(panel_, nullptr)] {});
}

// ---- Downloads

void HYDocumentTemplatePickerViewController::downloadButtonPressed(const QString& identifier) {
    const auto package = Resources::getPackage(identifier);
    if (!package) return;
    if (Resources::shared().isInstalled(*package)) {
        if (Resources::shared().uninstall(*package)) reloadTemplates();
        return;
    }
    Resources::shared().downloadAndInstall(package, [self = refOf(this)](const Error& error) {
        HYAnimationTemplateRepository::sharedAnimationTemplateRepository().updateRemoteTemplates();
        self->reloadTemplates();
        if (error && !error.is(UrlErrorDomain, UrlErrorCancelled))
            Alert("The template could not be downloaded.", error.localizedDescription())
                .beginSheet(nullptr, [](int, bool) {});
    });
    list_->reloadData(); // its row shows the progress
}

void HYDocumentTemplatePickerViewController::cancelDownloadButtonPressed(const QString& identifier) {
    for (const auto& job : Resources::shared().jobs())
        if (job->package->identifier == identifier) job->cancel(); // whose end reloads
}

// ---- Files

Menu* HYDocumentTemplatePickerViewController::contextMenu(OutlineView& outline) {
    const auto row = rowAt(outline.clickedRow());
    if (!row || !row->segment || row->segment->package) return nullptr;
    const int actions = row->category == Category::userDefined ? 3 : 1; // those of the application are only revealed
    menu_ = makeFileMenu(actions, [this, row](HYFileAction action) { handleFileAction(action, row); });
    return menu_.get();
}

void HYDocumentTemplatePickerViewController::handleFileAction(HYFileAction action, const Ref<Row>& row) {
    const QUrl url = row->segment->fileURL;
    if (action == HYFileAction::revealInFinder) {
        revealFiles({url.toLocalFile()});
    } else if (action == HYFileAction::moveToTrash) {
        fileActionDidEnd(moveToTrash(url.toLocalFile()).error(), "The template could not be moved to the trash.");
    } else if (auto* item = dynamic_cast<Item*>(list_->viewAt(list_->rowOf(row)))) {
        item->beginRenaming([self = refOf(this), url](const QString& name) {
            self->list_->setFocus();
            if (name != templateName(url))
                self->fileActionDidEnd(renameTemplate(url, name).error(), "The template could not be renamed.");
        });
    }
}

void HYDocumentTemplatePickerViewController::userDraggedNewTemplate(const QUrl& url) {
    const auto import = [self = refOf(this), url](const Result<void>& available) {
        if (!available) return self->fileActionDidEnd(available.error());
        HYDocumentTemplateManager::importTemplate(url, HYDocumentTemplateManager::NameTaken::Refuse,
                                                  [self](const auto& copy) { self->fileActionDidEnd(copy.error()); });
    };
    if (HYUrlContentDownloader::isUbiquitousItem(url))
        HYUrlContentDownloader::downloadUbiquitiousItem(url, import);
    else
        import({});
}

void HYDocumentTemplatePickerViewController::fileActionDidEnd(const Error& error, const QString& failure) {
    if (error)
        Alert(failure, error.localizedDescription()).beginSheet(view()->window(), [](int, bool) {});
    else
        reloadTemplates();
}

} // namespace vela
