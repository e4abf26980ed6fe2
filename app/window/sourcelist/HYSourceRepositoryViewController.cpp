#include "app/window/sourcelist/HYSourceRepositoryViewController.h"

#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/window/sourcelist/adding/HYAddMediaOpenPanel.h"
#include "app/window/sourcelist/panel/HYSourceRepositoryOutlineView.h"
#include "app/window/sourcelist/panel/SourceCommands.h"
#include "app/window/sourcelist/panel/SourceOutline.h"
#include "platform/data/Values.h"
#include "platform/ui/Button.h"

namespace vela {

namespace {
const QString selectionKey = QStringLiteral("selectionIndexes");
}

HYSourceRepositoryViewController::HYSourceRepositoryViewController(const Ref<Show>& document) : document_(document) {}

HYSourceRepositoryViewController::~HYSourceRepositoryViewController() {
    cleanup();
    delete column_;
}

// The views are made at once: the commands work on their selection, also while the column is closed.
void HYSourceRepositoryViewController::setup() {
    ViewController::setup();
    auto* header = new HeaderStrip("Sources");
    Button* remove = header->addButton("Minus", "removeSelectedSourceItems:", "Delete the selected sources");
    Button* add = header->addButton("Plus", "showSourceTemplates:", "Add a source");
    auto* list = new HYSourceRepositoryOutlineView;
    column_ = new QWidget;
    auto* layout = new QVBoxLayout(column_);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(header);
    layout->addWidget(list, 1);

    outline_ = make<SourceOutline>(document_.lock(), list);
    commands_ = make<SourceCommands>(document_.lock(), outline_, add);
    outline_->cellDelegate = commands_;
    outline_->menu = makeContextMenu(list);
    outline_->start();
    for (const auto& [action, run, validate] : commands_->commands()) {
        const auto runInShow = [this, run = run](const ActionSender&) {
            const auto self = refOf(this); // the window may close while an alert is up
            if (const auto show = document_.lock()) run();
        };
        addAction(action, runInShow, validate);
    }
    addAction("addMedia:", [this](const ActionSender& sender) {
        if (const auto show = document_.lock())
            addMediaSourcesInGroupWithIdentifier(show, {}, sourcesView(), {},
                                                 sender.representedObject.value<AddedSourcesHandler>());
    });

    remove->setEnabled(false);
    QObject::connect(list, &OutlineView::selectionChanged, remove,
                     [=] { remove->setEnabled(!list->selectedRows().isEmpty()); });
    QObject::connect(list, &OutlineView::deletePressed, remove, &Button::click);
    QObject::connect(list, &OutlineView::activated, list, [this] { perform("toggleSourceExpanded:", {}); });
}

QWidget* HYSourceRepositoryViewController::loadView() {
    return std::exchange(column_, nullptr);
}

Menu* HYSourceRepositoryViewController::makeContextMenu(QWidget* parent) {
    const std::vector<std::vector<std::pair<const char*, const char*>>> sections{
        {{"Add Source…", "showSourceTemplates:"}, {"Add Filter…", "addFilterToSource:"}},
        {{"Expand", "toggleSourceExpanded:"},
         {"Rename", "renameSource:"},
         {"Duplicate", "contextMenuDuplicateSource:"},
         {"Delete", "contextMenuRemoveSource:"}},
        {{"New Group", "newGroup:"}, {"Rename Group", "renameGroup:"}, {"Delete Group", "contextMenuRemoveGroup:"}},
        {{"Show in Files", "revealSourceInFinder:"},
         {"Copy Source's API Endpoint", "copySourcesAPIEndpointToClipboard:"}}};
    auto* menu = new Menu({}, parent);
    for (const auto& section : sections) {
        if (!menu->isEmpty()) menu->addSeparator();
        for (const auto& [title, action] : section) menu->addItem(title, action)->setTarget(this);
    }
    return menu;
}

void HYSourceRepositoryViewController::cleanup() {
    if (!outline_) return;
    commands_->closePopover();
    outline_->cleanup();
}

HYSourceRepositoryOutlineView* HYSourceRepositoryViewController::sourcesView() const {
    return outline_->view;
}

bool HYSourceRepositoryViewController::hasSelectedSources() const {
    return !outline_->sourcesFromItems(sourcesView()->selectedItems()).isEmpty();
}

QVariantMap HYSourceRepositoryViewController::dictionaryRepresentationOfVolatileState() const {
    const QList<int> rows = sourcesView()->selectedRows();
    return {{selectionKey, QVariantList(rows.begin(), rows.end())}};
}

void HYSourceRepositoryViewController::restoreVolatileStateFromDictionaryRepresentation(const QVariantMap& state) {
    const auto stored = listValue(state.value(selectionKey));
    if (!stored) return;
    QList<int> rows;
    for (const QVariant& row : *stored) {
        if (!isNumber(row)) return;
        rows.append(row.toInt());
    }
    sourcesView()->selectRows(rows);
}

} // namespace vela
