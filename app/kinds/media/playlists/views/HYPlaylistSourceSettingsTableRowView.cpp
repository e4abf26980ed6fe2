#include "app/kinds/media/playlists/views/HYPlaylistSourceSettingsTableRowView.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/kinds/media/playlists/HYPlaylistItem.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Button.h"
#include "platform/ui/Images.h"

#include <QHBoxLayout>
#include <QPainter>

namespace vela {

HYPlaylistSourceSettingsTableRowView::HYPlaylistSourceSettingsTableRowView()
    : trackIndex_(new Label({}, Font::Note)),
      title_(new Label),
      duration_(new Label({}, Font::Note)),
      activateButton_(symbolButton("TransportPlay", "activatePlaylistItem:", "Play this item", rowHeight)),
      minusButton_(symbolButton("Minus", "removePlaylistItem:", "Remove this item", rowHeight)) {
    for (Label* label : {trackIndex_, title_, duration_})
        label->setForegroundRole(
            QPalette::WindowText); // or it changes, and loses its tone, when the table takes the row
    trackIndex_->setFixedWidth(rowHeight);
    trackIndex_->setAlignment(Qt::AlignCenter);
    title_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 4, 0);
    row->setSpacing(2);
    row->addWidget(trackIndex_);
    row->addWidget(activateButton_);
    row->addWidget(title_, 1);
    row->addWidget(duration_);
    row->addWidget(minusButton_);
    for (Button* button : {activateButton_, minusButton_}) button->setFocusPolicy(Qt::NoFocus); // the table has keys
}

void HYPlaylistSourceSettingsTableRowView::setItem(const Ref<HYPlaylistItem>& item) {
    item_ = item;
    activateButton_->representedObject = minusButton_->representedObject = toVariant(item);
    observers_.clear();
    for (const char* key : {"index", "title", "duration", "notAvailable", "activeInCurrentPlaylist"})
        observers_.push_back(item->observe(key, New, [row = QPointer(this)](const Change&) {
            Queue::main().async([row] { // never at once: playback holds its lock
                if (row) row->updateView();
            });
        }));
    updateView();
}

void HYPlaylistSourceSettingsTableRowView::updateView() {
    const bool isActive = item_->activeInCurrentPlaylist(), isMissing = item_->notAvailable();
    const bool offersPlay = underMouse() && !isActive;
    trackIndex_->setText(isActive ? QString() : item_->indexDisplayString().trimmed());
    title_->setText(item_->artistTitleDisplayString());
    duration_->setText(item_->durationDisplayString());
    for (Label* label : {trackIndex_, title_, duration_}) setTone(label, isMissing ? Tone::Error : Tone::Primary);
    const auto file = item_->fileReference();
    const bool isSilent = file && file->fileStatus() == HYFileStatusSilent;
    duration_->setToolTip(!isMissing ? QString()
                          : isSilent ? "The disk of the file doesn't answer."
                                     : "The file is missing or can't be read.");
    trackIndex_->setVisible(!offersPlay);
    activateButton_->setVisible(offersPlay);
    minusButton_->setVisible(underMouse());
    update();
}

void HYPlaylistSourceSettingsTableRowView::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    const HYTheme& theme = themeFor(this);
    painter.fillRect(0, height() - 1, width(), 1, theme.sourceRepositoryBackgroundColor);
    if (item_->activeInCurrentPlaylist())
        drawImage(painter, {5, 5, 12, 12}, imageNamed("SpeakerActive", {}, textColor(Tone::Primary)));
}

} // namespace vela
