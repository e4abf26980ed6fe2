#include "app/kinds/writers/imagesequence/HYImageWriterSettings.h"
#include "app/kinds/writers/views/FileSettingsViewController.h"
#include "app/window/outputlist/OutputForm.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

class HYImageWriterSettingsViewController : public FileSettingsViewController {
public:
    using FileSettingsViewController::FileSettingsViewController;

private:
    QWidget* loadView() override {
        Form form(this);
        addFileRows(form).addButton("Show", "showRecordFolderInFinder:"); // no list has the pictures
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
