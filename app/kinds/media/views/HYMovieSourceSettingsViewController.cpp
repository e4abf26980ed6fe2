#include "app/kinds/media/views/HYMovieSourceSettingsViewController.h"

#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/kinds/media/movies/HYMoviePlayerSource.h"
#include "app/window/sourcelist/settings/GainRow.h"
#include "platform/threads/Log.h"
#include "platform/ui/Button.h"
#include "platform/ui/Views.h"

namespace vela {

static const bool added = addView<HYMoviePlayerSource, HYMovieSourceSettingsViewController>();

HYMovieSourceSettingsViewController::HYMovieSourceSettingsViewController() {
    addAction("showMovieSourceAdvancedSettings:", [this](const ActionSender&) { showMovieSourceAdvancedSettings(); });
    addAction("showMissingFileAlert:", [this](const ActionSender&) { revealInFinder(); });
}

QWidget* HYMovieSourceSettingsViewController::loadView() {
    Form form(this, Form::Style::SourceCard);
    addFileRow(form).shownIf("fileReference");
    missingFileRow_ = &form.button("Find File…", "showMissingFileAlert:");
    advancedButton_ =
        symbolButton("Gear", "showMovieSourceAdvancedSettings:", "Advanced settings", FormRow::controlHeight);
    advancedButton_->setBordered(true);
    form.choice("Play:", "playbackMode", {"Once", "Loop", "Hold Last Frame", "Resume"}).add(advancedButton_);
    advancedButton_->setVisible(hasViewFor(source(), MovieAdvancedSettingsRole));
    addGainRow(form, source<AudibleSource>()).shownIf("hasAudio");
    return form.view();
}

bool HYMovieSourceSettingsViewController::canOpenAdvancedSettings() const {
    const auto file = source<HYMoviePlayerSource>()->fileReference();
    return file && file->canBeOpened();
}

void HYMovieSourceSettingsViewController::updateView() {
    HYFileReferenceSourceSettingsViewController::updateView();
    advancedButton_->setEnabled(canOpenAdvancedSettings());
    missingFileRow_->setVisible(source<HYMoviePlayerSource>()->fileReference() && !canOpenAdvancedSettings());
}

void HYMovieSourceSettingsViewController::showMovieSourceAdvancedSettings() {
    if (closeCurrentPopover()) return;
    // The disk may have fallen silent since the file was last looked at.
    if (const auto file = source<HYMoviePlayerSource>()->fileReference()) file->checkFileStatus();
    if (!canOpenAdvancedSettings())
        return logMessage("Can't open HYMovieSourceAdvancedSettingsViewController, media file has no file URL.");
    if (const auto content = viewFor(source(), MovieAdvancedSettingsRole)) presentPopup(content, advancedButton_);
}

void HYMovieSourceSettingsViewController::popoverWillClose() {
    source()->willChangeValueForKey("summaryLine");
    source()->didChangeValueForKey("summaryLine");
}

} // namespace vela
