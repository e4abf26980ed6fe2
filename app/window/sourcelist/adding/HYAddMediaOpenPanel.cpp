#include "app/window/sourcelist/adding/HYAddMediaOpenPanel.h"

#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/WarningRow.h"
#include "app/core/show/Show.h"
#include "app/core/sources/repository/DocumentSources.h"
#include "app/window/sourcelist/adding/HYAddMediaLargeFiles.h"
#include "app/window/sourcelist/settings/HYFileReferenceSourceSettingsViewController.h"
#include "platform/data/Bundle.h"
#include "platform/ui/PopUpButton.h"

#include <QPointer>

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

void HYAddMediaOpenPanel::begin(QWidget* window, std::function<void(const QList<QUrl>&, HYFileReferenceMode)> chosen) {
    panel_.accessoryView = makeAccessoryView();
    panel_.begin(window, [choice = choice_, chosen = std::move(chosen)](const QStringList& paths) {
        chosen(urlsOfPaths(paths), choice->mode);
    });
}

QWidget* HYAddMediaOpenPanel::makeAccessoryView() {
    PopUpButton* modes = fileReferenceModePopUp();
    modes->selectItemWithRepresentedObject(int(choice_->mode));
    auto* warning = new WarningRow;
    const auto updateLargeFileWarningVisibility = [choice = choice_, document = documentURL_, warning] {
        const auto show = [choice, files = choice->files, warning = QPointer(warning)](bool areLarge) {
            if (!warning || files != choice->files) return;
            if (!areLarge || choice->mode != HYFileReferenceModeCopiedIntoDocument) return warning->clear();
            warning->setMessage(WarningRow::Kind::Warning, "These files are larger than 1 GB.",
                                "Copying them into the document takes time and reduces free space on your volume.");
        };
        show(HYAddMediaLargeFiles::isCopyProblematicForFiles(choice->files, document, show));
    };
    QObject::connect(modes, &QComboBox::currentIndexChanged, warning, [=, choice = choice_] {
        choice->mode = HYFileReferenceMode(modes->selectedObject().toInt());
        updateLargeFileWarningVisibility();
    });
    panel_.selectionDidChange = [=, choice = choice_](const QStringList& paths) {
        choice->files = urlsOfPaths(paths);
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

void addMediaSourcesInGroupWithIdentifier(const Ref<Show>& document, const QString& groupIdentifier, QWidget* window,
                                          const QString& mainType, const AddedSourcesHandler& didAdd) {
    const auto add = [weak = Weak<Show>(document), groupIdentifier, didAdd](const QList<QUrl>& files,
                                                                            HYFileReferenceMode mode) {
        const auto show = weak.lock();
        if (!show || show->documentIsClosing() || files.isEmpty()) return;
        const auto added = DocumentSources(*show).addMediaSources(
            files, mode == HYFileReferenceModeAbsolutePath ? 1 : 0, groupIdentifier);
        if (didAdd && !added.isEmpty()) didAdd(added);
    };
    HYAddMediaOpenPanel(*document, mainType).begin(window, add);
}

} // namespace vela
