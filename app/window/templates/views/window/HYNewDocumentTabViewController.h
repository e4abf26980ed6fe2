#pragma once

#include "platform/ui/ViewController.h"

class QStackedWidget;

namespace vela {

class HYDocumentTemplatePickerViewController;
class SegmentedControl;

// The templates or the recent shows, whichever the user looked at last.
class HYNewDocumentTabViewController : public ViewController {
protected:
    QWidget* loadView() override;

private:
    void selectTab(int index);

    SegmentedControl* tabViewSegmentedControl_ = nullptr;
    QStackedWidget* tabView_ = nullptr;
    Ref<HYDocumentTemplatePickerViewController> templateViewController_;
    Token forcedTemplateSelectionDidChangeObserver_;
};

} // namespace vela
