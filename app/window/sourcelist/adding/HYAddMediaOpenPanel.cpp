#include "app/window/sourcelist/adding/HYAddMediaOpenPanel.h"

#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/WarningRow.h"
#include "app/core/show/Show.h"
#include "app/core/sources/repository/DocumentSources.h"
#include "app/window/sourcelist/adding/HYAddMediaLargeFiles.h"
#include "app/window/sourcelist/settings/HYFileReferenceSourceSettingsViewController.h"
#include "platform/data/Bundle.h"
#include "platform/ui/PopUpButton.h"

namespace vela {

namespace {

QList<QUrl> urlsOfPaths(const QStringList& paths) {
    QList<QUrl> urls;
    for (const QString& path : paths) urls.append(QUrl::fromLocalFile(path));
    return urls;
}

} // namespace

HYAddMediaOpenPanel::HYAddMediaOpenPanel(const Show& document, const QString& mainType)
    : documentURL_(HYAddMediaLargeFiles::destinationOfCopies(document)) {
    panel_.title = "Add Media";
    panel_.allowsMultipleSelection = true;
    panel_.allowedTypes = SourceLoader::supportedUTITypes();
    panel_.mainType = mainType;
    panel_.message = Bundle::main().localizedString("AddMediaSourcePanelMessage");
    panel_.prompt = Bundle::main().localizedString("AddMediaSourcePanelDefaultButton");
}

bool HYAddMediaOpenPanel::runModal(QWidget* window) {
    panel_.accessoryView = makeAccessoryView();
    urls_ = urlsOfPaths(panel_.runModal(window));
    delete panel_.accessoryView; // if no panel has taken it along
    return !urls_.isEmpty();
}

QWidget* HYAddMediaOpenPanel::makeAccessoryView() {
    PopUpButton* modes = fileReferenceModePopUp();
    modes->selectItemWithRepresentedObject(int(mode_));
    auto* warning = new WarningRow;
    const auto updateLargeFileWarningVisibility = [this, warning] {
        const bool warns = mode_ == HYFileReferenceModeCopiedIntoDocument &&
                           HYAddMediaLargeFiles::isCopyProblematicForFiles(urls_, documentURL_);
        if (!warns) return warning->clear();
        warning->setMessage(WarningRow::Kind::Warning, "These files are larger than 1 GB.",
                            "Copying them into the document takes time and reduces free space on your volume.");
    };
    QObject::connect(modes, &QComboBox::currentIndexChanged, warning, [=, this] {
        mode_ = HYFileReferenceMode(modes->selectedObject().toInt());
        updateLargeFileWarningVisibility();
    });
    panel_.selectionDidChange = [=, this](const QStringList& paths) {
        urls_ = urlsOfPaths(paths);
        updateLargeFileWarningVisibility();
    };

    auto* view = new QWidget;
    auto* column = new QVBoxLayout(view);
    auto* row = new QHBoxLayout;
    row->addWidget(new Label("File reference:"));
    row->addWidget(modes);
    row->addStretch();
    column->setContentsMargins(0, 0, 0, 0);
    column->addLayout(row);
    column->addWidget(warning);
    warning->clear();
    return view;
}

std::optional<QList<Ref<HYSource>>> addMediaSourcesInGroupWithIdentifier(const Ref<Show>& document,
                                                                         const QString& groupIdentifier,
                                                                         QWidget* window, const QString& mainType) {
    HYAddMediaOpenPanel panel(*document, mainType);
    if (!panel.runModal(window) || document->documentIsClosing()) return std::nullopt;
    const bool staysInPlace = panel.selectedReferenceMode() == HYFileReferenceModeAbsolutePath;
    return DocumentSources(*document).addMediaSources(panel.URLs(), staysInPlace ? 1 : 0, groupIdentifier);
}

} // namespace vela
