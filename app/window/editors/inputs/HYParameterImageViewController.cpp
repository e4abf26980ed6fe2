#include "app/window/editors/inputs/HYParameterImageViewController.h"

#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/core/document/DraggedSources.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/show/Show.h"
#include "app/core/sources/kinds/HYCompositionVideoSource.h"
#include "app/core/sources/kinds/HYNoneVideoSource.h"
#include "app/core/sources/repository/DocumentSources.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/sources/repository/SourceMenus.h"
#include "app/window/editors/HYImageParameterView.h"
#include "app/window/editors/inputs/HYParameterMediaControlsViewController.h"
#include "app/window/editors/inputs/StayAlive.h"
#include "platform/data/Bundle.h"
#include "platform/threads/Log.h"
#include "platform/ui/Button.h"
#include "platform/ui/Images.h"
#include "platform/ui/PopUpButton.h"

#include <QGridLayout>
#include <QMimeData>

namespace vela {

QWidget* HYParameterImageViewController::loadView() {
    parameterImageView_ = new HYImageParameterView;
    parameterImageView_->setFixedSize(Form::labelWidth, 58);
    parameterImageView_->processDragOperation = [weak = weakOf(this)](const DragInfo& drag, bool performActions) {
        const auto self = weak.lock();
        return self && self->processDragOperation(drag, performActions);
    };
    auto* title = new Label(label());
    addRemoteControlMenu(title);
    PopUpButton* popUp = makePopUp();
    popUp->setAccessibleName(label());
    popUp->setFixedHeight(FormRow::controlHeight);
    popUp->setMinimumWidth(FormRow::numberWidth); // a long name widens no column
    summary_ = new Label({}, Font::Note, Tone::Secondary);
    editButton_ = new Button("Edit…", "editSource:");
    editButton_->setFixedHeight(18);
    fileIcon_ = new QLabel;
    fileIcon_->setFixedSize(14, 14);

    auto* editor = new QWidget;
    auto* column = new QVBoxLayout(editor);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(Form::rowSpacing);
    auto* grid = new QGridLayout;
    column->addLayout(grid);
    grid->setHorizontalSpacing(FormRow::gap);
    grid->setVerticalSpacing(2);
    grid->addWidget(parameterImageView_, 0, 0, 3, 1);
    auto* head = new QHBoxLayout;
    head->addWidget(title, 1);
    head->addWidget(editButton_);
    grid->addLayout(head, 0, 1, 1, 2);
    grid->addWidget(popUp, 1, 1, 1, 2);
    grid->addWidget(summary_, 2, 1);
    grid->addWidget(fileIcon_, 2, 2);
    grid->setColumnStretch(1, 1);
    rendererDidChange();
    return editor;
}

void HYParameterImageViewController::rendererDidChange() {
    SourceParameterViewController::rendererDidChange();
    const Ref<HYSource> shown = source();
    parameterImageView_->updateSource(shown);
    const auto composed = std::dynamic_pointer_cast<HYCompositionVideoSource>(shown);
    editButton_->representedObject = toVariant(composed);
    editButton_->setVisible(composed && !composed->isMissing() && !composed->hideFromSourceRepository());
    summary_->clear();
    bindControl(summary_, "value", shown, "summaryLine");
    const QIcon icon = shown ? shown->fileTypeIcon() : imageNamed("NoneSourcePlaceholder");
    fileIcon_->setPixmap(icon.pixmap(fileIcon_->size(), fileIcon_->devicePixelRatioF()));
    updateMediaControls();
}

void HYParameterImageViewController::updateMediaControls() {
    const auto media = std::dynamic_pointer_cast<HYMediaControllable>(source());
    const bool isWanted = media && media->showMediaControls();
    if (isWanted && !mediaControls_) {
        mediaControls_ = make<HYParameterMediaControlsViewController>(input());
        parameterImageView_->parentWidget()->layout()->addWidget(mediaControls_->view());
    }
    if (!mediaControls_) return;
    mediaControls_->rendererDidChange();
    mediaControls_->view()->setVisible(isWanted);
}

void HYParameterImageViewController::detach() {
    if (mediaControls_) mediaControls_->detach();
    if (isViewLoaded()) parameterImageView_->updateSource(nullptr);
    SourceParameterViewController::detach();
}

SourceMenuOptions HYParameterImageViewController::menuOptions() const {
    return {.filter = [this](const HYSource& source) { return renderer()->acceptsSource(source, key()); },
            .includePlaceholders = true,
            .includeZoomSources = true};
}

void HYParameterImageViewController::addOtherItems(PopUpButton& popUp) const {
    if (const auto preset = std::dynamic_pointer_cast<HYSource>(renderer()->defaultSourceForInputKey(key())))
        popUp.addItem(Bundle::main().localizedString("UniqueSourceInputDefault"), toVariant(preset));
    popUp.addItem(QStringLiteral("None"), toVariant(HYNoneVideoSource::sharedNoneSource()), NoneTag);
}

// ---- Drops

bool HYParameterImageViewController::processDragOperation(const DragInfo& drag, bool performActions) {
    if (!renderer() || input().document.expired()) return false;
    if (hasDragType(*drag.data, HYSourcePasteboardType))
        return dropSource(DraggedSources(input().document.lock(), dragItems(*drag.data)), performActions);
    if (hasDragType(*drag.data, "file")) return dropFiles(drag, performActions);
    logMessage(QStringLiteral("Error: No matching paste board type was found in pastboard: Dragged Pastboard Types: %1")
                   .arg(drag.data->formats().join(", ")));
    return false;
}

bool HYParameterImageViewController::dropSource(const DraggedSources& dragged, bool performActions) {
    const auto source = dragged.sources().value(0);
    if (!source || !renderer()->acceptsSource(*source, key())) {
        logMessage(QStringLiteral("Error: Dragged source was not acceppted for input key %1: Dragged source: %2")
                       .arg(key(), source ? source->name() : QStringLiteral("(null)")));
        return false;
    }
    if (!performActions) return true;
    const auto taken = dragged.take().value(0);
    if (taken) setSource(taken);
    return taken != nullptr;
}

bool HYParameterImageViewController::dropFiles(const DragInfo& drag, bool performActions) {
    const QList<QUrl> urls = draggedFiles(*drag.data, SourceLoader::supportedUTITypes(), !performActions);
    if (urls.isEmpty()) {
        const QStringList paths = QVariant(dragValues(*drag.data, "file")).toStringList();
        logMessage(
            QStringLiteral("Error: No URLs were found to create a source from. Files array: %1").arg(paths.join(", ")));
        return false;
    }
    if (!performActions) return true;
    const Token alive = stayAlive(refOf(this));
    const auto sources =
        DocumentSources(*input().document.lock()).addMediaSources(urls, leavesFilesInPlace(drag.operations));
    if (sources.isEmpty())
        logMessage(QStringLiteral("Error: No source was created to be assigned to input key %1").arg(key()));
    else
        setSource(sources.first());
    return true;
}

} // namespace vela
