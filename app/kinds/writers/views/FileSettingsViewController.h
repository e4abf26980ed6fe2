#pragma once

#include "app/base/uikit/controls/panes/HYHeightCollapsibleViewController.h"

class QLineEdit;

namespace vela {

class FileOutputSettings;
class Form;
class FormRow;

// The base of the settings panes of outputs that write files.
class FileSettingsViewController : public HYSettingsWithAdvancedSectionViewController {
public:
    explicit FileSettingsViewController(const Ref<FileOutputSettings>& settings);

protected:
    void viewDidLoad() override;
    // The folder with the room in it, and the name with the path that it gives. The first row is answered.
    FormRow& addFileRows(Form& form);
    // Warns who turns the start with the show off.
    void addShowRow(Form& form);
    virtual QString capacityText() const;
    // Of what stands in the field now.
    QString resolvedFilename() const;

    const Ref<FileOutputSettings> settings_;

private:
    void updateResolvedPathView();
    void chooseRecordLocation();
    void changeStartRecordOnShowStart();

    FormRow *locationRow_ = nullptr, *filenameRow_ = nullptr;
    QLineEdit *recordLocationView_ = nullptr, *recordFilenameView_ = nullptr;
    std::vector<Token> tokens_;
};

} // namespace vela
