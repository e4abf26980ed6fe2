#include "app/kinds/writers/views/FileSettingsViewController.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/core/outputs/providers/HYVideoProvider.h"
#include "app/core/show/Show.h"
#include "app/kinds/writers/files/FileOutputSettings.h"
#include "app/window/outputlist/OutputForm.h"
#include "platform/data/Files.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/Alert.h"
#include "platform/ui/FilePanels.h"

#include <QAbstractButton>
#include <QDir>
#include <QLineEdit>

namespace vela {

FileSettingsViewController::FileSettingsViewController(const Ref<FileOutputSettings>& settings) : settings_(settings) {
    addAction("chooseRecordLocation:", [this](auto&) { chooseRecordLocation(); });
    addAction("showRecordFolderInFinder:", [this](auto&) { settings_->showRecordFolderInFinder(); });
}

FormRow& FileSettingsViewController::addFileRows(Form& form) {
    locationRow_ = &form.text("Location:", "recordLocation");
    recordLocationView_ = locationRow_->control<QLineEdit>();
    locationRow_->addButton("Choose…", "chooseRecordLocation:");
    filenameRow_ = &form.text("File name:", "recordFilename");
    recordFilenameView_ = filenameRow_->control<QLineEdit>();
    recordFilenameView_->setToolTip("These are filled in: %" + HYRecordFilenameTokenizer::tokens().join(", %"));
    form.gap();
    return *locationRow_;
}

void FileSettingsViewController::addShowRow(Form& form) {
    auto* start = addShowOptions(form).findChild<QAbstractButton*>("startOnShowStart");
    QObject::connect(start, &QAbstractButton::clicked, start, [this] { changeStartRecordOnShowStart(); });
}

void FileSettingsViewController::viewDidLoad() {
    HYSettingsWithAdvancedSectionViewController::viewDidLoad();
    for (QLineEdit* field : {recordLocationView_, recordFilenameView_})
        QObject::connect(field, &QLineEdit::textEdited, field, [this] { updateResolvedPathView(); });
    // Later, when the fields show the new values.
    const auto update = [weak = weakOf(this)](const auto&) {
        Queue::main().async([weak] {
            if (const auto self = weak.lock(); self && self->isViewLoaded()) self->updateResolvedPathView();
        });
    };
    for (const char* key : {"recordLocation", "recordFilename", "bytesAvailableOnVolume", "summary"})
        tokens_.push_back(settings_->observe(key, New, update));
    for (const QString& name : {HYVideoProviderSettingsChangedNotification, HYDocumentVideoSizeDidChangeNotification,
                                HYDocumentFrameRateDidChangeNotification})
        tokens_.push_back(NotificationCenter::shared().observe(name, update));
    updateResolvedPathView();
}

QString FileSettingsViewController::resolvedFilename() const {
    return settings_->filenameTokenizer.detokenizeFilename(recordFilenameView_->text());
}

QString FileSettingsViewController::capacityText() const {
    return HYMovieUtilities::sharedUtilities().displayValueForFileSize(settings_->bytesAvailableOnVolume) +
           " available";
}

void FileSettingsViewController::updateResolvedPathView() {
    const bool isMeasured = settings_->bytesAvailableOnVolume() >= 0;
    locationRow_->note(isMeasured ? capacityText() : QString());
    locationRow_->setError(isMeasured || !settings_->folderProblem() ? "" : "Invalid destination path.");
    if (const QString folder = pathWithoutTilde(recordLocationView_->text()); !folder.isEmpty())
        filenameRow_->note(QDir(folder).filePath(resolvedFilename()));
    updateAdvancedSettingsSummaryTitle();
}

void FileSettingsViewController::chooseRecordLocation() {
    OpenPanel panel;
    panel.title = "Choose a new location for recordings";
    panel.prompt = "Choose";
    panel.folder = settings_->folder();
    panel.canChooseFiles = false;
    panel.canChooseDirectories = true;
    panel.begin(view()->window(), [settings = settings_](const QStringList& chosen) {
        if (!chosen.isEmpty()) settings->recordLocation = pathWithTilde(chosen.first());
    });
}

void FileSettingsViewController::changeStartRecordOnShowStart() {
    const QString suppressKey = QStringLiteral("com.nemba.Marbeck.SupressStartRecordOnShowStartAlert");
    if (settings_->startOnShowStart() || UserDefaults::standard().boolValue(suppressKey)) return;
    Alert alert("Start recording on show start is recommended",
                "When recording on show start is disabled velaCast will not automatically start recording to disk.",
                {"Disable record on show start", "Keep record on show start"});
    alert.showsSuppressionButton = true;
    alert.beginSheet(view()->window(), [settings = settings_, suppressKey](int response, bool isSuppressed) {
        if (isSuppressed) UserDefaults::standard().setValue(suppressKey, true);
        if (response == Alert::SecondButton) settings->startOnShowStart = true;
    });
}

} // namespace vela
