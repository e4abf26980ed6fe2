#include "app/window/sourcelist/settings/HYFileReferenceSourceSettingsViewController.h"

#include "app/base/files/HYFileRepository.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/core/show/Show.h"
#include "app/core/sources/kinds/HYImageVideoSource.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Button.h"
#include "platform/ui/FilePanels.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Views.h"

namespace vela {

static const bool added = addView<HYImageVideoSource, HYFileReferenceSourceSettingsViewController>();

static const QString silentDisk = QStringLiteral("The disk of the file doesn't answer.");

PopUpButton* fileReferenceModePopUp() {
    auto* popUp = new PopUpButton;
    popUp->setObjectName("fileReferenceMode");
    popUp->addItem("Absolute Path", int(HYFileReferenceModeAbsolutePath));
    popUp->addItem("Copied into Document", int(HYFileReferenceModeCopiedIntoDocument));
    return popUp;
}

HYFileReferenceSourceSettingsViewController::HYFileReferenceSourceSettingsViewController() {
    const auto hasFile = [this](MenuItem&) { return bool(source<HYFileReferenceSource>()->fileReference()); };
    const auto isUsers = [this](MenuItem&) {
        const auto file = source<HYFileReferenceSource>()->fileReference();
        return !source()->isApplicationProvided() && (!file || file->isOfShow());
    };
    const auto reload = [this](const ActionSender&) {
        source<HYFileReferenceSource>()->fileReference()->checkFileStatus(); // it may be back
        source<HYFileReferenceSource>()->fileReferenceDidChange();
    };
    const auto reveal = [this](const ActionSender&) { revealInFinder(); };
    const auto relocate = [this](const ActionSender&) { chooseNewOriginalFile(); };
    addAction("changeFileReferenceMode:", [this](const ActionSender&) { changeFileReferenceMode(); });
    addAction("showFileActionMenu:", [this](const ActionSender& sender) { showFileActionMenu(sender.as<QWidget>()); });
    addAction("reloadFile:", reload, hasFile);
    addAction("revealInFinder:", reveal, hasFile);
    addAction("relocateFile:", relocate, isUsers);
}

QWidget* HYFileReferenceSourceSettingsViewController::loadView() {
    Form form(this, Form::Style::SourceCard);
    addFileRow(form);
    return form.view();
}

FormRow& HYFileReferenceSourceSettingsViewController::addFileRow(Form& form) {
    fileReferenceModeView_ = fileReferenceModePopUp();
    fileReferenceModeView_->setAction("changeFileReferenceMode:", this);
    Button* actions =
        symbolButton("Gear", "showFileActionMenu:", "Reload, show or relocate the file", FormRow::controlHeight);
    actions->setBordered(true);
    fileRow_ = &form.row("File:", fileReferenceModeView_).add(actions);
    updateViewOnChange({"fileReference.referenceMode", "fileReference.fileStatus"});
    return *fileRow_;
}

void HYFileReferenceSourceSettingsViewController::updateView() {
    const auto file = source<HYFileReferenceSource>()->fileReference();
    fileReferenceModeView_->setEnabled(file && !source()->isApplicationProvided());
    fileReferenceModeView_->setVisible(!file || file->isOfShow());
    if (file) fileReferenceModeView_->selectItemWithRepresentedObject(int(file->referenceMode()));
    fileRow_->setError({});
    if (!file) return;
    // Where it lies, and how large it is.
    Queue::global().async(
        [row = QPointer(fileRow_), edited = Weak<HYFileReferenceSource>(source<HYFileReferenceSource>()), file] {
            const auto self = edited.lock();
            const QString size = self ? self->fileSizeDescriptionString() : QString();
            const QString told = file->fileURL().toLocalFile() + (size.isEmpty() ? size : '\n' + size);
            Queue::main().async([row, told] {
                if (row) row->setToolTip(told);
            });
        });
}

void HYFileReferenceSourceSettingsViewController::changeFileReferenceMode() {
    const auto file = source<HYFileReferenceSource>()->fileReference();
    const auto mode = HYFileReferenceMode(fileReferenceModeView_->selectedObject().toInt());
    if (!file || mode == file->referenceMode()) return;
    if (file->canOpenOriginalURL()) {
        file->referenceMode = mode;
        return;
    }
    updateView();
    fileRow_->setError(isSilentFile(file->originalURL().toLocalFile()) ? silentDisk
                                                                       : "The original file can't be found.");
}

void HYFileReferenceSourceSettingsViewController::showFileActionMenu(QWidget* button) {
    const auto self = refOf(this);
    Menu menu;
    menu.addItem("Reload", "reloadFile:")->setTarget(this);
    menu.addItem("Show in Files", "revealInFinder:")->setTarget(this);
    menu.addItem("Relocate…", "relocateFile:")->setTarget(this);
    menu.popUp(button, QPoint(0, FormRow::controlHeight));
}

void HYFileReferenceSourceSettingsViewController::revealInFinder() {
    const auto file = source<HYFileReferenceSource>()->fileReference();
    if (file && file->revealInFinder()) return;
    Alert alert("Can't reveal file reference in Files", "There is no original file reference specified.");
    if (file && !file->originalURL().isEmpty()) {
        const QString path = file->originalURL().toLocalFile();
        alert.informativeText =
            isSilentFile(path)
                ? silentDisk
                : QStringLiteral("The original file at %1 can't be found anymore. Consider to relocate the file.")
                      .arg(path);
        alert.buttons.append("Relocate...");
    }
    alert.show([weak = weakOf(this)](int answer) {
        const auto self = weak.lock();
        if (self && answer == Alert::SecondButton) self->chooseNewOriginalFile();
    });
}

void HYFileReferenceSourceSettingsViewController::chooseNewOriginalFile() {
    const auto edited = source<HYFileReferenceSource>();
    OpenPanel panel;
    panel.title = "Relocate File";
    panel.allowedTypes = edited->fileTypes();
    panel.begin(view(), [edited, row = QPointer(fileRow_)](const QStringList& paths) {
        const auto show = edited->show();
        if (paths.isEmpty() || !show || edited->isCleanedUp()) return;
        const auto before = edited->fileReference();
        const auto chosen = show->fileRepository->addFileReferenceWithFileURL(
            QUrl::fromLocalFile(paths.first()),
            before ? before->referenceMode() : HYFileReferenceModeCopiedIntoDocument);
        if (edited->canShowFile(chosen))
            edited->fileReference = chosen;
        else if (row)
            row->setError("The chosen file can't be shown.");
    });
}

} // namespace vela
