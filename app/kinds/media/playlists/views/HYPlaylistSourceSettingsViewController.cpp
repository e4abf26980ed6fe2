#include "app/kinds/media/playlists/views/HYPlaylistSourceSettingsViewController.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/base/uikit/controls/views/Fading.h"
#include "app/base/uikit/controls/views/NMDisclosureView.h"
#include "app/kinds/media/playlists/HYPlaylistSource.h"
#include "app/kinds/media/playlists/views/HYPlaylistSourceSettingsTableRowView.h"
#include "app/window/sourcelist/settings/GainRow.h"
#include "app/window/sourcelist/settings/HYFileReferenceSourceSettingsViewController.h"
#include "platform/data/Bundle.h"
#include "platform/ui/FilePanels.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

using Controller = HYPlaylistSourceSettingsViewController;
using RowView = HYPlaylistSourceSettingsTableRowView;

const bool added = addView<HYPlaylistSource, Controller>();

QList<QUrl> mediaFilesIn(const QMimeData& data, bool isOneEnough = false) {
    return draggedFiles(data, HYPlaylistSource::supportedUTITypesInPlaylist(), isOneEnough);
}

} // namespace

Controller::HYPlaylistSourceSettingsViewController() {
    addAction("activatePlaylistItem:",
              [this](const ActionSender& sender) { playlist()->movePlayheadToIndex(rowOfButton(sender)); });
    addAction("removePlaylistItem:",
              [this](const ActionSender& sender) { playlist()->removeItemsAtIndexes({rowOfButton(sender)}); });
    addAction("addFilesHandler:", [this](const ActionSender&) { addFiles(); });
    addAction("removeFilesHandler:",
              [this](const ActionSender&) { playlist()->removeItemsAtIndexes(playlistTableView_->selectedRows()); });
    addAction("changeFileReferenceMode:", [this](const ActionSender&) {
        playlist()->referenceMode = HYFileReferenceMode(fileReferenceModeView_->selectedObject().toInt());
    });
    addAction("metadataDisclosureHandler:", [this](const ActionSender&) {
        QWidget* area = metadataLabel_->parentWidget();
        area->setVisible(area->isHidden());
        if (!area->isHidden()) fadeIn(area, 750);
    });
}

Ref<HYPlaylistSource> Controller::playlist() const {
    return source<HYPlaylistSource>();
}

QWidget* Controller::loadView() {
    Form form(this, Form::Style::SourceCard);
    addTable(form);
    form.check("Non-Stop", "nonStopActive").toolTip("The end of an item starts the next");
    form.check("Loop", "loopActive").enabledIf("nonStopActive");
    form.check("Restart on Live", "restartOnLiveActive").enabledIf("nonStopActive");
    form.check("Random", "randomActive");
    form.check("Crossfade", "crossfadeActive").toolTip("Between items without pictures");
    form.number("Time:", "crossfadeTime", 0, HYPlaylistSource::crossfadeTimeMax, "s", "0.0").shownIf("crossfadeActive");
    form.gap();
    fileReferenceModeView_ = fileReferenceModePopUp();
    fileReferenceModeView_->setAction("changeFileReferenceMode:", this);
    form.row("Files:", fileReferenceModeView_);
    addGainRow(form, playlist()).shownIf("hasAudio");
    updateViewOnChange({"playlist", "referenceMode"});
    return form.view();
}

void Controller::addTable(Form& form) {
    constexpr int rowsInSight = 6;
    playlistTableView_ = new OutlineView;
    playlistTableView_->setAccessibleName("Playlist items");
    playlistTableView_->setFixedHeight(rowsInSight * RowView::rowHeight);
    playlistTableView_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    QPalette well = playlistTableView_->viewport()->palette();
    well.setColor(playlistTableView_->viewport()->backgroundRole(), HYTheme::sharedTheme().wellColor);
    playlistTableView_->viewport()->setPalette(well);
    playlistTableView_->viewport()->setAutoFillBackground(true);
    playlistTableView_->setSource(this);
    QObject::connect(playlistTableView_, &OutlineView::selectionChanged, [this] { selectionDidChange(); });
    QObject::connect(playlistTableView_, &OutlineView::activated,
                     [this](int row) { playlist()->movePlayheadToIndex(row); });
    form.wide(playlistTableView_);

    auto* disclosure = new NMDisclosureButton("Details");
    disclosure->setAction("metadataDisclosureHandler:", this);
    disclosure->setFont(themeFont(Font::Text));
    removeButton_ = symbolButton("Minus", "removeFilesHandler:", "Remove the selected items");
    QObject::connect(playlistTableView_, &OutlineView::deletePressed, removeButton_, &Button::click);
    form.wide(disclosure)
        .add(new Label)
        .add(removeButton_)
        .add(symbolButton("Plus", "addFilesHandler:", "Add films or sounds"));
    form.wide(metadataLabel_ = wrappingLabel()).hide();
}

void Controller::updateView() {
    playlistTableView_->updateChildren();
    fileReferenceModeView_->selectItemWithRepresentedObject(int(playlist()->referenceMode()));
    selectionDidChange();
}

void Controller::viewDidDisappear() {
    playlistTableView_->selectRows({});
}

void Controller::selectionDidChange() {
    const int row = playlistTableView_->selectedRows().value(0, -1);
    const auto item = playlist()->playlist().value(row);
    removeButton_->setEnabled(bool(item));
    metadataLabel_->setText(item ? item->summaryDisplayString() : QStringLiteral("No Selection"));
}

int Controller::rowOfButton(const ActionSender& sender) const {
    return playlistTableView_->rowOf(
        fromVariant<Ref<Object>>(sender.as<Button>()->representedObject).value_or(nullptr));
}

void Controller::addFiles() {
    OpenPanel panel;
    panel.allowsMultipleSelection = true;
    panel.allowedTypes = HYPlaylistSource::supportedUTITypesInPlaylist();
    panel.message = Bundle::main().localizedString("AddPlaylistItemsPanelMessage");
    panel.prompt = Bundle::main().localizedString("AddPlaylistItemsPanelDefaultButton");
    const QList<int> selected = playlistTableView_->selectedRows();
    const int row = selected.isEmpty() ? playlistTableView_->rowCount() : std::ranges::max(selected) + 1;
    panel.begin(view(), [playlist = playlist(), row](const QStringList& paths) {
        QList<QUrl> urls;
        for (const QString& path : paths) urls.append(QUrl::fromLocalFile(path));
        if (!playlist->isCleanedUp()) playlist->addFilesToPlaylist(urls, row);
    });
}

// ---- The table

QList<Ref<Object>> Controller::childrenOf(const Ref<Object>& item) {
    const PlaylistItems items = item ? PlaylistItems() : playlist()->playlist();
    return {items.begin(), items.end()};
}

QWidget* Controller::viewFor(const Ref<Object>& item, OutlineView& outline) {
    auto* row = static_cast<RowView*>(outline.reusableView("item"));
    if (!row) OutlineView::setKind(row = new RowView, "item");
    row->setItem(std::static_pointer_cast<HYPlaylistItem>(item));
    return row;
}

int Controller::heightOf(const Ref<Object>&) {
    return RowView::rowHeight;
}

QList<DragItem> Controller::dragItemsFor(const QList<Ref<Object>>& items) {
    dragged_ = QList<Weak<Object>>(items.begin(), items.end());
    return {{{HYPlaylistItemDragType, playlist()->identifier()}}};
}

DragOperation Controller::validateDrop(const DragInfo& info, DropPlace& place) {
    if (place.item || place.index < 0)
        place = {nullptr, place.item ? playlistTableView_->rowOf(place.item) : playlistTableView_->rowCount()};
    if (hasDragType(*info.data, HYPlaylistItemDragType)) return info.source == playlistTableView_ ? DragMove : DragNone;
    if (mediaFilesIn(*info.data, true).isEmpty()) return DragNone;
    const bool links = playlist()->referenceMode() == HYFileReferenceModeAbsolutePath && (info.operations & DragLink);
    return links ? DragLink : DragCopy;
}

bool Controller::acceptDrop(const DragInfo& info, const DropPlace& proposed) {
    DropPlace place = proposed;
    const DragOperation operation = validateDrop(info, place);
    if (operation == DragNone) return false;
    if (operation != DragMove) {
        playlist()->addFilesToPlaylist(mediaFilesIn(*info.data), place.index);
        return true;
    }
    PlaylistItems items;
    for (const auto& dragged : dragged_)
        if (const auto item = std::static_pointer_cast<HYPlaylistItem>(dragged.lock())) items.append(item);
    playlist()->movePlaylistItems(items, place.index);
    return !items.isEmpty();
}

} // namespace vela
