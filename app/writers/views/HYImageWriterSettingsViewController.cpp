#include "ui/Views.h"
#include "views/FileSettingsViewController.h"
#include "views/OutputForm.h"
#include "writers/imagesequence/HYImageWriterSettings.h"

namespace vela {

namespace {

class HYImageWriterSettingsViewController : public FileSettingsViewController {
public:
    using FileSettingsViewController::FileSettingsViewController;

private:
    QWidget* loadView() override {
        Form form(this);
        addFileRows(form);
        addVideoChooser(form, *settings_);
        form.choice("Mode:", "recordMode", {"Single Shot", "Interval"});
        form.number("Interval:", "recordInterval", 0.1, 86400, "s", "0.##").enabledIf("recordIntervalEnabled");
        form.choice("Format:", "recordFormat", {"JPEG", "PNG"});
        form.number("Quality:", "recordFormatQuality", 0, 100, "%").enabledIf("formatQualityEnabled");
        addShowRow(form);
        form.help(helpButton("HYHTRecordSettings"));
        return form.view();
    }
};

const bool added = addView<HYImageWriterSettings, HYImageWriterSettingsViewController>();

} // namespace

} // namespace vela
