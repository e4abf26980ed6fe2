#include "app/window/outputlist/HYOutputDestinationStackTableViewController.h"

#include "app/base/shell/help/HYHelpButton.h"
#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/base/uikit/controls/tables/HYTableView.h"
#include "app/core/layers/LayerPasteboard.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/outputs/UserStops.h"
#include "app/core/show/Show.h"
#include "app/window/outputlist/OutputRowViewController.h"
#include "app/window/outputlist/OutputTemplatePicker.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Button.h"
#include "platform/ui/Images.h"

#include <QVBoxLayout>

namespace vela {

namespace {

using Controller = HYOutputDestinationStackTableViewController;

const QString expandedKey = QStringLiteral("detailsViewExpanded");

} // namespace

Controller::HYOutputDestinationStackTableViewController(const Ref<Show>& show)
    : manager_(show->outputDestinationManager) {
    const auto withSelection = [this](MenuItem&) { return hasSelection(); };
    addAction(
        "renameSelectedOutputDestination:", [this](auto&) { renameSelectedOutputDestination(); }, withSelection);
    addAction(
        "duplicateSelectedOutputDestination:", [this](auto&) { duplicateSelectedOutputDestination(); }, withSelection);
    addAction(
        "minusButtonClicked:", [this](auto&) { minusButtonClicked(); }, withSelection);
    addAction("showOutputDestinationRepository:", [this](auto&) { showOutputDestinationRepository(); });
}

Controller::~HYOutputDestinationStackTableViewController() = default;

void Controller::cleanup() {
    tokens_.clear();
    picker_ = nullptr;
    manager_ = nullptr;
    if (list_) list_->reloadData();
    rows_.clear();
}

// ---- The view

QWidget* Controller::loadView() {
    list_ = new HYTableView;
    list_->setAllowsMultipleSelection(false);
    list_->setDrawsSelection(false);
    QPalette colors = list_->viewport()->palette();
    colors.setColor(QPalette::Window, HYTheme::sharedTheme().programViewBackgroundColor);
    list_->viewport()->setPalette(colors);
    list_->viewport()->setBackgroundRole(QPalette::Window);
    QObject::connect(list_, &OutlineView::selectionChanged, list_, [this] { selectionDidChange(); });

    emptyNote_ =
        emptyListNote("Click the '+' button in the title bar of this list to record, stream or show your program.",
                      HYHelpButton::createWithHelpTopic("HYHTOutputDestinations"));
    auto* inList = new QVBoxLayout(list_->viewport());
    inList->setContentsMargins(0, 0, 0, 0);
    inList->addWidget(emptyNote_);
    inList->addStretch();

    contextMenu_ = new Menu({}, list_);
    contextMenu_->addItem("Rename", "renameSelectedOutputDestination:")->setTarget(this);
    contextMenu_->addItem("Duplicate", "duplicateSelectedOutputDestination:")->setTarget(this);
    contextMenu_->addSeparator();
    contextMenu_->addItem("Delete", "minusButtonClicked:")->setTarget(this);

    auto* view = new QWidget;
    auto* column = new QVBoxLayout(view);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(makeHeader());
    column->addWidget(list_);
    QObject::connect(list_, &OutlineView::deletePressed, minusButton_, &Button::click);
    return view;
}

HeaderStrip* Controller::makeHeader() {
    auto* header = new HeaderStrip("Output Destinations");
    auto* sign = new QLabel;
    sign->setObjectName("attention");
    sign->setToolTip("An output needs your attention.");
    sign->setPixmap(imageNamed("Warning", {14, 14}, HYTheme::sharedTheme().liveStateLiveColor).pixmap(14));
    header->addBadge(attention_ = sign);
    minusButton_ = header->addButton("Minus", "minusButtonClicked:", "Remove the selected output");
    plusButton_ = header->addButton("Plus", "showOutputDestinationRepository:", "Add an output");
    return header;
}

void Controller::viewDidLoad() {
    if (!manager_) return;
    list_->setSource(this);
    tokens_.push_back(NotificationCenter::shared().observe(
        this, HYOutputDestinationManagerContentDidChangeNotification, manager_.get(),
        [this](Notification&) { contentDidChange(); }, dispatch_async_to_main_if_needed));
    tokens_.push_back(
        manager_->observe("outputDestinations.troubles.shown", Initial, [weak = weakOf(this)](const Change&) {
            dispatch_async_to_main_if_needed([weak] {
                if (const auto self = weak.lock(); self && self->list_)
                    self->attention_->setVisible(self->hasOutputDestinationsRequestingUserAttention());
            });
        }));
    contentDidChange();
}

void Controller::contentDidChange() {
    if (!list_) return;
    list_->updateChildren();
    std::erase_if(rows_, [this](const auto& row) { return list_->rowOf(row.first) < 0; });
    emptyNote_->setVisible(list_->rowCount() == 0);
    selectionDidChange();
}

void Controller::selectionDidChange() {
    const auto selected = selectedOutput();
    for (const auto& [output, row] : rows_) row->setSelected(output == selected);
    minusButton_->setEnabled(selected != nullptr);
}

// ---- Rows

OutputRowViewController& Controller::rowFor(const Ref<Object>& output) {
    auto& row = rows_[output];
    if (row) return *row;
    row = make<OutputRowViewController>(std::static_pointer_cast<HYOutputDestination>(output));
    row->onNeedsOtherHeight = [this, own = row.get(), item = Weak<Object>(output)] {
        performCoalesced(refOf(own), "height", [this, item] {
            if (list_) list_->heightChanged(item.lock());
        });
    };
    // A kind of its own, so that the list keeps it while it is out of sight.
    OutlineView::setKind(row->view(), row->instanceName());
    return *row;
}

QList<Ref<Object>> Controller::childrenOf(const Ref<Object>& item) {
    if (item || !manager_) return {};
    const auto outputs = manager_->toArray();
    return {outputs.begin(), outputs.end()};
}

QWidget* Controller::viewFor(const Ref<Object>& item, OutlineView& outline) {
    OutputRowViewController& row = rowFor(item);
    outline.reusableView(row.instanceName()); // no spare any more
    return row.view();
}

int Controller::heightOf(const Ref<Object>& item) {
    return rowFor(item).heightForWidth(list_->viewport()->width());
}

Menu* Controller::contextMenu(OutlineView& outline) {
    if (outline.clickedRow() < 0) return nullptr;
    outline.selectRows({outline.clickedRow()});
    return contextMenu_;
}

// ---- Dragging

QList<DragItem> Controller::dragItemsFor(const QList<Ref<Object>>& items) {
    QList<DragItem> parcel;
    for (const auto& item : items)
        parcel.append(DragItem{{HYOutputDestinationPasteboardType,
                                fromDocument(static_cast<HYOutputDestination&>(*item).pasteboardPropertyList(),
                                             *manager_->context()->document())}});
    return parcel;
}

Ref<HYOutputDestination> Controller::draggedOutput(const DragInfo& drag) const {
    if (!manager_ || !drag.data || drag.source != list_) return nullptr;
    const QVariantMap parcel = dragValues(*drag.data, HYOutputDestinationPasteboardType).value(0).toMap();
    return manager_->outputDestinationForUUID(
        parcel["outputDestinations"].toList().value(0).toMap()["uuid"].toString());
}

DragOperation Controller::validateDrop(const DragInfo& drag, DropPlace& place) {
    const auto output = draggedOutput(drag);
    if (!output) return DragNone;
    if (place.item) { // on another one: it takes that place
        const int row = list_->rowOf(place.item);
        place = {nullptr, row > list_->rowOf(output) ? row + 1 : row};
    }
    return DragMove;
}

bool Controller::acceptDrop(const DragInfo& drag, const DropPlace& place) {
    const auto output = draggedOutput(drag);
    if (output) manager_->moveOutputDestination(output, place.index - (place.index > list_->rowOf(output)));
    return output != nullptr;
}

// ---- Commands

Ref<HYOutputDestination> Controller::selectedOutput() const {
    if (!list_ || !manager_) return nullptr;
    return std::static_pointer_cast<HYOutputDestination>(list_->selectedItems().value(0));
}

bool Controller::hasSelection() const {
    return selectedOutput() != nullptr;
}

void Controller::select(const Ref<HYOutputDestination>& output) {
    list_->selectRows({list_->rowOf(output)});
    list_->scrollToRow(list_->rowOf(output));
}

void Controller::renameSelectedOutputDestination() {
    const auto output = selectedOutput();
    if (!output) return;
    select(output);
    rowFor(output).beginRenaming();
}

void Controller::duplicateSelectedOutputDestination() {
    if (const auto output = selectedOutput()) select(manager_->duplicateOutputDestination(output));
}

void Controller::minusButtonClicked() {
    const auto output = selectedOutput();
    if (!output) return;
    if (!output->isActive()) return manager_->removeOutputDestination(output);
    Alert alert(QStringLiteral("\"%1\" is running.").arg(output->title()), "Removing it stops it at once.",
                {"Cancel", "Stop and Remove"});
    alert.show([manager = Weak<HYOutputDestinationManager>(manager_), output](int answer) {
        const auto from = manager.lock();
        if (!from || answer != Alert::SecondButton) return;
        NotificationCenter::shared().post(UserWillStopNotification, output.get());
        from->removeOutputDestination(output);
    });
}

void Controller::showOutputDestinationRepository() {
    view();
    if (picker_ && picker_->isShown()) return picker_->close();
    const auto templates = make<OutputTemplatePicker>();
    templates->onChoose = [this](const HYOutputDestinationTemplate& kind) {
        picker_->close();
        if (manager_) select(manager_->addOutputDestination(kind));
    };
    picker_ = make<Popover>(templates);
    picker_->show(plusButton_, Popover::Edge::Left);
}

bool Controller::hasOutputDestinationsRequestingUserAttention() const {
    return manager_ && manager_->hasOutputDestinationsRequestingUserAttention();
}

// ---- What is remembered

QVariantMap Controller::volatileStateDictionaryRepresentation() const {
    QVariantMap expanded;
    if (manager_)
        for (const auto& output : manager_->toArray()) expanded[output->uuid()] = !output->detailsViewIsCollapsed();
    return {{expandedKey, expanded}};
}

void Controller::restoreVolatileStateFromDictionaryRepresentation(const QVariantMap& state) {
    if (!manager_) return;
    const QVariantMap expanded = state[expandedKey].toMap();
    for (const auto& output : manager_->toArray())
        if (expanded.contains(output->uuid())) output->detailsViewIsCollapsed = !expanded[output->uuid()].toBool();
}

} // namespace vela
