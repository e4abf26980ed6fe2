#include "HYLayerSetEditorViewController.h"

#include "HYLayerSetMemberCellView.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/base/uikit/controls/tables/HYTableView.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/layers/sets/HYLayerSetManager.h"
#include "app/core/show/Show.h"
#include "app/window/editors/controls/HYThemeSRRecorderControl.h"
#include "app/window/layerstack/ViewCommands.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Button.h"
#include "platform/ui/Popover.h"
#include "platform/ui/TextField.h"

#include <QVBoxLayout>

namespace vela {

using Self = HYLayerSetEditorViewController;

static HYLayerSetMemberCellViewModel viewModel(const Ref<HYLayerSet>& set, const Ref<Object>& layer) {
    return {set, std::static_pointer_cast<HYVideoLayer>(layer)};
}

HYLayerSetEditorViewController::HYLayerSetEditorViewController(const Ref<Show>& show, const Ref<HYLayerSet>& set)
    : layerSet(this, "layerSet", set), show_(show) {}

void HYLayerSetEditorViewController::setup() {
    addAction("updateLayerSetPressed:", [this](auto&) {
        const auto show = show_.lock();
        if (!show) return;
        layerSet->members = HYLayerSet::membersRepresentingCurrentStateOfLayerStack(*show->layers);
        nameUndoStep(show, "Update Layer Set");
    });
    addAction("detachPopoverButtonClicked:", [this](auto&) {
        if (const auto popover = popover_.lock()) popover->detach();
    });

    auto& center = NotificationCenter::shared();
    const auto show = show_.lock();
    tokens_.push_back(center.observe(this, HYLayerSetDidChange, nullptr, [this](Notification& notification) {
        const auto own = show_.lock(); // a copy of the show that is open too has sets of the same identifiers
        if (own && notification.sender == own->layerSetManager->layerSetForIdentifier(layerSet->identifier()))
            layerSet = std::static_pointer_cast<HYLayerSet>(notification.sender);
    }));
    tokens_.push_back(center.observe(this, HYDocumentWillCloseNotification, show.get(), [this](Notification&) {
        if (const auto popover = popover_.lock()) popover->close();
    }));
    tokens_.push_back(observeOnMain(*this, "layerSet.members", whileAlive(this, &Self::scheduleUpdate)));
    tokens_.push_back(
        observeOnMain(*show->layers->layersController, "arrangedObjects", whileAlive(this, &Self::scheduleUpdate)));
}

void HYLayerSetEditorViewController::setPopover(const Ref<Popover>& popover) {
    popover_ = popover;
    popover->setDetachable(true, "Layer Set");
    popover->onDetach = whileAlive(this, [](Self& self) { self.header_->hide(); });
}

QWidget* HYLayerSetEditorViewController::loadView() {
    auto* header = new HeaderStrip("Layer Set");
    header->addButton("VideoPopUpIcon", "detachPopoverButtonClicked:", "Open in a Window");
    header_ = header;

    tableView = new HYTableView;
    tableView->setAccessibleName("Layers of the set");
    tableView->setFocusPolicy(Qt::NoFocus);
    tableView->viewport()->setBackgroundRole(QPalette::Window);
    tableView->setSource(this);
    updateLayerSettingList();

    Form footer(this);
    footer.wide(new Button("Update from Layer Stack", "updateLayerSetPressed:"));

    auto* view = new QWidget;
    auto* column = new QVBoxLayout(view);
    column->setContentsMargins(0, 4, 0, 0);
    column->setSpacing(0);
    column->addWidget(header);
    column->addWidget(makeForm());
    column->addWidget(tableView, 1);
    column->addWidget(footer.view());
    view->setFocusProxy(view->findChild<TextField*>());
    setPreferredContentSize({400, std::min(530, 250 + 34 * tableView->rowCount())});
    return view;
}

// The controls write to the set first, since they were bound first; the step that this has made is then named.
QWidget* HYLayerSetEditorViewController::makeForm() {
    const auto naming = [show = show_](const char* name) { return [=] { nameUndoStep(show, name); }; };
    Form form(this);
    form.bindTo(refOf(this));
    QObject::connect(form.text("Name:", "layerSet.name").control<TextField>(), &TextField::valueCommitted,
                     naming("Rename Layer Set"));
    auto* recorder = new HYThemeSRRecorderControl;
    form.row("Hot key:", recorder, "layerSet.triggerHotKey");
    QObject::connect(recorder, &HYThemeSRRecorderControl::keyComboDidChange, [show = show_](const NMHotkey& hotkey) {
        nameUndoStep(show, hotkey.isEmpty() ? "Clear Layer Set Shortcut" : "Record Layer Set Shortcut");
    });
    for (const auto& [title, key] : {std::pair("Recall on show start", "layerSet.recallOnShowStart"),
                                     std::pair("Recall on show end", "layerSet.recallOnShowEnd")})
        QObject::connect(form.check(title, key).control<QAbstractButton>(), &QAbstractButton::clicked,
                         naming("Change Layer Set Trigger"));
    form.line();
    return form.view();
}

void HYLayerSetEditorViewController::scheduleUpdate() {
    performCoalesced(refOf(this), "rows", whileAlive(this, &Self::updateLayerSettingList));
}

void HYLayerSetEditorViewController::updateLayerSettingList() {
    if (!tableView) return;
    tableView->updateChildren();
    rowTokens_.clear();
    const Block update = whileAlive(this, &Self::scheduleUpdate);
    for (const auto& member : layerSet->members()) rowTokens_.push_back(observeOnMain(*member, "action", update));
    for (int row = 0; row < tableView->rowCount(); ++row) {
        const auto model = viewModel(layerSet, tableView->itemAt(row));
        for (const char* key : {"name", "settingsController.arrangedObjects.name"})
            rowTokens_.push_back(observeOnMain(*model.layer, key, update));
        if (auto* cell = static_cast<HYLayerSetMemberCellView*>(tableView->viewAt(row))) cell->setViewModel(model);
        if (tableView->rectOf(row).height() != heightOf(model.layer)) tableView->heightChanged(model.layer);
    }
}

QList<Ref<Object>> HYLayerSetEditorViewController::childrenOf(const Ref<Object>& item) {
    const auto show = show_.lock();
    return item || !show ? QList<Ref<Object>>() : show->layers->layersController->arrangedObjects();
}

QWidget* HYLayerSetEditorViewController::viewFor(const Ref<Object>& item, OutlineView& outline) {
    auto* cell = static_cast<HYLayerSetMemberCellView*>(outline.reusableView("member"));
    if (!cell) OutlineView::setKind(cell = new HYLayerSetMemberCellView, "member");
    cell->setViewModel(viewModel(layerSet, item));
    return cell;
}

int HYLayerSetEditorViewController::heightOf(const Ref<Object>& item) {
    return HYLayerSetMemberCellView::heightFor(viewModel(layerSet, item));
}

} // namespace vela
